// The one listener for keys of the whole window. Shortcuts work from everywhere; Escape closes what lies on top; what else
// means nothing where the focus is goes to whoever takes stray keys, such as the message box.

import { onScopeDispose } from 'vue';
import { NEW_CHAT } from '../src/bridge/vocabulary/places.ts';
import { user } from './account/account.ts';
import { openPlace } from './place.ts';

const isMac = /Mac/.test(navigator.platform);

/** By key, pressed with Ctrl, or with Cmd on a Mac. */
const shortcuts: Readonly<Record<string, () => void>> = {
  n: () => openPlace(NEW_CHAT),
  l: () => document.querySelector<HTMLElement>('[name=message]')?.focus(),
};
/** Here the browser that draws the window would show itself: new tabs, printing, saving, bookmarks, history, sources. */
const browserKeys = 'tpsodhju';

type TakeKey = (event: KeyboardEvent) => void;
const strayKeys = new Set<TakeKey>();
/** The last one lies on top. */
const layers: (() => boolean)[] = [];

export function listenForKeys(): void {
  addEventListener('keydown', (event) => {
    if (event.defaultPrevented || event.isComposing) return;
    const isShortcut = (isMac ? event.metaKey : event.ctrlKey) && !event.altKey && !event.shiftKey;
    const key = event.key.toLowerCase();
    if (isShortcut && (shortcuts[key] || browserKeys.includes(key))) {
      event.preventDefault();
      if (user.value && !document.querySelector('dialog:modal')) shortcuts[key]?.();
      return;
    }
    // The browser itself closes menus and dialogs.
    const isOpen = document.querySelector('dialog:modal, :popover-open');
    if (event.key === 'Escape' && !isOpen && layers.findLast((close) => close())) return;
    for (const take of strayKeys) take(event);
  });
}

/** As long as the calling component stands. */
export function onStrayKey(take: TakeKey): void {
  strayKeys.add(take);
  onScopeDispose(() => strayKeys.delete(take));
}

/** `close` says whether there was anything to close. It holds as long as the calling component stands. */
export function onEscape(close: () => boolean): void {
  layers.push(close);
  onScopeDispose(() => layers.splice(layers.indexOf(close), 1));
}
