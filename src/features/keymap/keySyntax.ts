// Reads keys as people and files write them, and tells which an action can have.

import { CodedError } from '../../base/codedError.ts';
import { text as textOf } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import {
  KEYMAP_ACTIONS,
  type KeyAction,
  type KeyActionName,
  MOD_ORDER,
  type Modifier,
} from '../../bridge/vocabulary/keys.ts';

const MAX_LENGTH = 64;

/**
 * Aliases are in lower case, as parseKeys looks them up that way. "Mod" is a placeholder that
 * parseKeys replaces by Cmd or Ctrl, so it never gets into ParsedKeys.
 */
const MODIFIERS: ReadonlyMap<string, Modifier | 'Mod'> = new Map([
  ...['cmd', 'command', 'meta', 'super'].map((alias) => [alias, 'Cmd'] as const),
  ...['ctrl', 'control', 'ctl'].map((alias) => [alias, 'Ctrl'] as const),
  ...['alt', 'option', 'opt'].map((alias) => [alias, 'Alt'] as const),
  ['shift', 'Shift'],
  ...['mod', 'cmdorctrl', 'commandorcontrol'].map((alias) => [alias, 'Mod'] as const),
]);

/**
 * Plus needs a name because "+" itself separates the parts.
 */
const NAMED_KEYS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    Enter: 'enter return',
    Escape: 'escape esc',
    Tab: 'tab',
    Space: 'space',
    Backspace: 'backspace',
    Delete: 'delete del',
    Insert: 'insert',
    Up: 'up arrowup',
    Down: 'down arrowdown',
    Left: 'left arrowleft',
    Right: 'right arrowright',
    Home: 'home',
    End: 'end',
    PageUp: 'pageup',
    PageDown: 'pagedown',
    Plus: 'plus',
  }).flatMap(([name, aliases]) => aliases.split(' ').map((alias) => [alias, name] as const)),
);
const SIGNS = `,./;'[]\\-=\``;
const FUNCTION_KEY = /^F(?:[1-9]|1\d|2[0-4])$/;
/**
 * Keys that don't write a character and so can do without a modifier, but only for actions in the
 * message box; validateBinding checks that.
 */
const STANDALONE_OK: ReadonlySet<string> = new Set(['Enter', 'Escape', 'Tab', 'Up', 'Down', 'PageUp', 'PageDown']);

/** Of the system, and of editing. */
const RESERVED = {
  mac: new Set(
    `Cmd+Q Cmd+W Cmd+H Cmd+M Cmd+Tab Cmd+Space Cmd+Alt+Escape Cmd+C Cmd+V Cmd+X Cmd+A Cmd+Z Cmd+Shift+Z Cmd+Shift+3
    Cmd+Shift+4 Cmd+Shift+5`.split(/\s+/),
  ),
  others: new Set(
    `Alt+F4 Alt+Tab Ctrl+Alt+Delete Ctrl+Shift+Escape Ctrl+C Ctrl+V Ctrl+X Ctrl+A Ctrl+Z Ctrl+Y`.split(/\s+/),
  ),
};

export interface ParsedKeys {
  /** Always written the same way. */
  readonly keys: string;
  /**
   * "Mod" is already resolved here, for the platform that was given.
   */
  readonly mods: ReadonlySet<Modifier>;
  readonly key: string;
}

/**
 * Tries names first, then letters, digits and F1 to F24, then signs. "return" gives "Enter" and
 * "f5" gives "F5", while "F25" and "+" give nothing.
 */
export function normalizeMainKey(key: string): string | undefined {
  const named = NAMED_KEYS.get(key.toLowerCase());
  if (named) return named;
  const upper = key.toUpperCase();
  if (/^[A-Z\d]$/.test(upper) || FUNCTION_KEY.test(upper)) return upper;
  return key.length === 1 && SIGNS.includes(key) ? key : undefined;
}

/** Nothing for an empty text: no key. Fails with a sentence for people. */
export function parseKeys(given: unknown, platform: NodeJS.Platform): ParsedKeys | undefined {
  const written = textOf(given).trim();
  if (written === '') return undefined;
  if (written.length > MAX_LENGTH) throw malformed(t('键位过长'));
  const parts = written.split('+').map((part) => part.trim());
  // "Ctrl++" splits into "Ctrl" and two empty parts and is refused here; that key has to be
  // written "Ctrl+Plus".
  if (parts.includes('')) throw malformed(t('键位格式不正确：{p0}', { p0: written }));
  // The last part is the key, so modifiers may come in whatever order but must stand before it.
  const main = parts.pop() ?? '';
  const mods = new Set<Modifier>();
  for (const part of parts) {
    const known = MODIFIERS.get(part.toLowerCase());
    if (!known) throw malformed(t('无法识别的修饰键：{p0}', { p0: part }));
    // Resolved before the check for duplicates: "Mod+Ctrl+K" repeats Ctrl on Linux, but is Cmd and
    // Ctrl together on a Mac.
    const modifier = known === 'Mod' ? primaryModifier(platform) : known;
    if (mods.has(modifier)) throw malformed(t('修饰键重复：{p0}', { p0: written }));
    mods.add(modifier);
  }
  const key = normalizeMainKey(main);
  if (!key) throw malformed(t('无法识别的按键：{p0}', { p0: main }));
  if (mods.has('Cmd') && platform !== 'darwin') {
    throw malformed(t('当前系统的 Windows 徽标键组合由系统占用，请改用 Ctrl 或 Alt'));
  }
  // Modifiers are put in the order of MOD_ORDER, so "Shift+Control+T" becomes "Ctrl+Shift+T". The
  // reserved sets, the keymap's comparisons and its search for conflicts compare this text and
  // rely on one spelling for each combination.
  return { keys: [...MOD_ORDER.filter((modifier) => mods.has(modifier)), key].join('+'), mods, key };
}

/** Why the action can't have these keys, if it can't. */
export function validateBinding(
  action: KeyActionName,
  parsed: ParsedKeys | undefined,
  platform: NodeJS.Platform,
): string | undefined {
  // No key at all is a valid choice.
  if (!parsed) return undefined;
  const { keys, mods, key } = parsed;
  if (RESERVED[platform === 'darwin' ? 'mac' : 'others'].has(keys))
    return t('{p0} 已被系统或编辑操作占用', { p0: keys });
  // Shift is missing here on purpose: with a letter it still types, so "Shift+A" goes on to the
  // checks below and is refused there.
  if (mods.has('Cmd') || mods.has('Ctrl') || mods.has('Alt') || FUNCTION_KEY.test(key)) return undefined;
  if (!STANDALONE_OK.has(key)) return t('{p0} 会影响正常打字，请加上 Ctrl、Alt 或 Cmd', { p0: keys });
  // "Enter" passes for an action of the message box and is refused for one that works everywhere.
  const { inMessageBox }: KeyAction = KEYMAP_ACTIONS[action];
  return inMessageBox ? undefined : t('该动作在全局生效，{p0} 需要搭配 Ctrl、Alt 或 Cmd', { p0: keys });
}

/** As it can be read on any system. */
export const portable = (keys: string, platform: NodeJS.Platform): string =>
  keys.replace(new RegExp(`^${primaryModifier(platform)}(?=\\+)`), 'Mod');

/**
 * What portable() turns into "Mod" and parseKeys() turns back: "Cmd+J" chosen on a Mac is stored
 * as "Mod+J" and read on Linux as "Ctrl+J".
 */
const primaryModifier = (platform: NodeJS.Platform): Modifier => (platform === 'darwin' ? 'Cmd' : 'Ctrl');
const malformed = (sentence: string) => new CodedError('INVALID_KEYS', sentence);
