// The script of the assistant beside an open Office document: gives its page the object `officeOverlay`. A failed request
// rejects with a sentence for the user and nothing else.

import type { Link } from '../../host/index.ts';
import { registerBridgeTexts } from './dictionaries.ts';
import { localizeIpcErrorForLocale } from './errorText.ts';
import { exposeInMainWorld } from './expose.ts';
import { createListener } from './listen.ts';
import { pageLocale } from './pageLocale.ts';

declare const link: Link;

registerBridgeTexts();

async function invoke(channel: string, ...args: unknown[]): Promise<unknown> {
  try {
    return await link.invoke(channel, ...args);
  } catch (error) {
    throw new Error(localizeIpcErrorForLocale(error, pageLocale(link.args)));
  }
}

exposeInMainWorld('officeOverlay', {
  state: () => invoke('office-overlay:state'),
  requestPermission: (permission: unknown) => invoke('office-overlay:permission', { permission }),
  permissionLater: () => invoke('office-overlay:permission-later'),
  selection: (clipboardOnly: unknown) => invoke('office-overlay:selection', { clipboardOnly }),
  generate: (action: unknown, source: unknown) => invoke('office-overlay:generate', { action, source }),
  copy: (text: unknown) => invoke('office-overlay:copy', { text }),
  apply: (text: unknown) => invoke('office-overlay:apply', { text }),
  close: () => invoke('office-overlay:close'),
  /** For the page's lifetime: there is no way to end it. */
  onFileChanged(callback: (state: unknown) => void): void {
    createListener(link, 'office-overlay:file-changed')(callback);
  },
});
