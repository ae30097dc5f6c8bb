// Tells the application's own addresses from all others. Its pages never leave them; web links open in the system's
// browser instead.

import type { Log } from '../../base/log/log.ts';
import { type Host, MEDIA_SCHEME, OWN_ORIGIN, type Window } from '../../host/index.ts';

const MAX_LOGGED_LENGTH = 200;

export function isAppOwnUrl(address: string): boolean {
  const url = URL.parse(address);
  return url !== null && (url.origin === OWN_ORIGIN || [MEDIA_SCHEME, 'devtools:'].includes(url.protocol));
}

/** What a script or a frame wants to open goes nowhere; a link that the user follows opens outside. */
export function openLinksOutside(window: Window, { system }: Pick<Host, 'system'>, log: Pick<Log, 'warn'>): void {
  window.on('blocked', (address) => {
    if (!isAppOwnUrl(address)) log.warn('window', '拦截主窗口跳转到外部地址', { address: shown(address) });
  });
  window.on('followed', async (address) => {
    if (isAppOwnUrl(address)) return;
    log.warn('window', '拦截主窗口跳转到外部地址（已改为用系统浏览器打开）', { address: shown(address) });
    if (/^(?:https?|mailto):/i.test(address)) await system.openAddress(address);
  });
}

const shown = (address: string) => address.slice(0, MAX_LOGGED_LENGTH);
