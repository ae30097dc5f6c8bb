// The one listener for keys of the whole window. Shortcuts work from everywhere, by the keys that people chose; Escape closes
// what lies on top; what else means nothing where the focus is goes to whoever takes stray keys, such as the message box.

import { onScopeDispose, watch } from 'vue';
import { KEY_ACTION_NAMES, type KeyActionName } from '../src/bridge/vocabulary/keys.ts';
import { NEW_CHAT } from '../src/bridge/vocabulary/places.ts';
import { user } from './account/account.ts';
import { isPressed, keysIn, primaryModifier, readKeymap } from './keymap.ts';
import { succeeds } from './notices.ts';
import { openPlace } from './place.ts';
import { openSearch } from './search/search.ts';

type Act = () => unknown;

/** The last one that was added counts. */
const acts = new Map<KeyActionName, readonly Act[]>([
  ['newConversation', [() => openPlace(NEW_CHAT)]],
  ['commandPalette', [openSearch]],
  ['focusInput', [() => document.querySelector<HTMLElement>('[name=message], [name=first-message]')?.focus()]],
]);

/** Here the browser that draws the window would show itself: new tabs, printing, saving, bookmarks, history, sources. */
const browserKeys = new Set([
  'F1',
  ...[...'TNPSODHJUKL'].map((key) => `${primaryModifier}+${key}`),
  ...[...'TNBOPSDMACE'].map((key) => `${primaryModifier}+Shift+${key}`),
]);

type TakeKey = (event: KeyboardEvent) => void;
const strayKeys = new Set<TakeKey>();
/** The last one lies on top. */
const layers: (() => boolean)[] = [];

export function listenForKeys(): void {
  // They belong to the account.
  watch(user, (person) => person && succeeds(readKeymap()), { immediate: true });
  addEventListener('keydown', (event) => {
    if (event.defaultPrevented || event.isComposing) return;
    const action = KEY_ACTION_NAMES.find((name) => acts.has(name) && isPressed(event, name));
    if (action || browserKeys.has(keysIn(event))) {
      event.preventDefault();
      if (action && user.value && !document.querySelector('dialog:modal')) acts.get(action)?.at(-1)?.();
      return;
    }
    // The browser itself closes menus and dialogs.
    const isOpen = document.querySelector('dialog:modal, :popover-open');
    if (event.key === 'Escape' && !isOpen && layers.findLast((close) => close())) return;
    for (const take of strayKeys) take(event);
  });
}

/** What the keys of this action do, as long as the calling component stands. */
export function onKeyAction(action: KeyActionName, act: Act): void {
  acts.set(action, [...(acts.get(action) ?? []), act]);
  onScopeDispose(() => {
    const left = (acts.get(action) ?? []).filter((other) => other !== act);
    if (left.length > 0) acts.set(action, left);
    else acts.delete(action);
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
