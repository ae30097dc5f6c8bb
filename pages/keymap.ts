// Which keys stand for what people can do in the window. They choose them in the settings; until those are read, the usual
// keys hold.

import { shallowRef } from 'vue';
import { t } from '../src/base/texts/translate.ts';
import type { KeyBinding } from '../src/bridge/requests/keymap.ts';
import { KEYMAP_ACTIONS, type KeyActionName, MOD_ORDER } from '../src/bridge/vocabulary/keys.ts';
import { quorvane } from './bridge.ts';

const isMac = /Mac/.test(navigator.platform);
export const primaryModifier = isMac ? 'Cmd' : 'Ctrl';

export const keyBindings = shallowRef<readonly KeyBinding[]>([]);

export async function readKeymap(): Promise<void> {
  keyBindings.value = (await quorvane.ops.getKeymap()).bindings;
}

/** Fails with the reason why the action can't have them. */
export async function changeKeys(action: KeyActionName, keys: string): Promise<void> {
  keyBindings.value = (await quorvane.ops.setKeymap([{ action, keys }])).bindings;
}

/** Such as "Ctrl+N"; empty when no key stands for it. */
export const keysOf = (action: KeyActionName): string =>
  keyBindings.value.find((binding) => binding.action === action)?.keys ??
  KEYMAP_ACTIONS[action].keys.replace('Mod', primaryModifier);

/** What a button does, with the keys that do the same. */
export function withKeys(name: string, action: KeyActionName): string {
  const keys = keysOf(action);
  return keys ? t('{name}（{keys}）', { name, keys }) : name;
}

export function isPressed(event: KeyboardEvent, action: KeyActionName): boolean {
  const keys = keysOf(action);
  return keys !== '' && keys === keysIn(event);
}

const SIGNS: Readonly<Record<string, string>> = {
  Comma: ',',
  Period: '.',
  Slash: '/',
  Semicolon: ';',
  Quote: "'",
  BracketLeft: '[',
  BracketRight: ']',
  Backslash: '\\',
  Minus: '-',
  Equal: '=',
  Backquote: '`',
};

/** As bindings are written; empty while only modifiers are pressed. */
export function keysIn({ key, code, metaKey, ctrlKey, altKey, shiftKey }: KeyboardEvent): string {
  if (['Meta', 'Control', 'Alt', 'Shift', 'Dead', 'Process', 'Unidentified'].includes(key)) return '';
  const pressed = { Cmd: metaKey, Ctrl: ctrlKey, Alt: altKey, Shift: shiftKey };
  return [...MOD_ORDER.filter((modifier) => pressed[modifier]), mainKey(key, code)].join('+');
}

/** Where letters aren't Latin, or a modifier makes other signs of them, the place of the key counts. */
function mainKey(key: string, code: string): string {
  if (/^[a-z]$/i.test(key)) return key.toUpperCase();
  const [, place] = /^(?:Key|Digit)(\w)$/.exec(code) ?? [];
  if (place) return place;
  if (key === '+') return 'Plus';
  return SIGNS[code] ?? (key === ' ' ? 'Space' : key.replace(/^Arrow/, ''));
}
