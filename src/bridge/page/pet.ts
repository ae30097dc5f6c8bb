// The script of the desktop pet's window: gives its page the object `desktopPet`. These channels belong to this window
// alone; the main process answers nobody else on them.

import type { Link } from '../../host/index.ts';
import { exposeInMainWorld } from './expose.ts';
import { createListener } from './listen.ts';

declare const link: Link;

exposeInMainWorld('desktopPet', {
  getState: () => link.invoke('desktop-pet:win-get-state'),
  setIgnoreMouse: (ignore: unknown) => link.send('desktop-pet:win-set-ignore-mouse', Boolean(ignore)),
  startDrag: () => link.send('desktop-pet:win-drag-start'),
  dragMove: () => link.send('desktop-pet:win-drag-move'),
  endDrag: () => link.send('desktop-pet:win-drag-end'),
  openMenu: () => link.send('desktop-pet:win-open-menu'),
  wakeMain: () => link.send('desktop-pet:win-wake-main'),
  openSession: (key: unknown) => link.send('desktop-pet:win-open-session', String(key || '')),
  /** Where the session bubbles stand, so that clicks pass through the rest of the window. */
  setHudRects: (rects: unknown) => link.send('desktop-pet:win-hud-rects', rects),
  onEvent: createListener(link, 'desktop-pet:win-event'),
});
