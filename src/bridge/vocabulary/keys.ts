// What people can do in the window by key, and the usual keys, the same on every system: "Mod" is Cmd on a Mac and Ctrl
// elsewhere.

import { i18nKey } from '../../base/texts/translate.ts';

export interface KeyAction {
  /** Source text of what it does. */
  readonly name: string;
  readonly keys: string;
  /** It acts only in the message box, so a key alone may stand for it. */
  readonly inMessageBox?: true;
  /** The window can't do it yet, so nobody is shown its keys. */
  readonly isPlanned?: true;
}

export const KEYMAP_ACTIONS = {
  send: { name: i18nKey('发送'), keys: 'Enter', inMessageBox: true },
  newline: { name: i18nKey('换行'), keys: 'Shift+Enter', inMessageBox: true },
  stop: { name: i18nKey('停止'), keys: 'Escape', inMessageBox: true },
  steer: { name: i18nKey('补充给正在进行的回复'), keys: 'Mod+Enter' },
  historyPrev: { name: i18nKey('上一条发过的消息'), keys: 'Up', inMessageBox: true },
  historyNext: { name: i18nKey('下一条发过的消息'), keys: 'Down', inMessageBox: true },
  newConversation: { name: i18nKey('新对话'), keys: 'Mod+N' },
  commandPalette: { name: i18nKey('搜索'), keys: 'Mod+K' },
  openTranscript: { name: i18nKey('全文记录'), keys: 'Mod+Shift+T', isPlanned: true },
  focusInput: { name: i18nKey('回到输入框'), keys: 'Mod+L' },
  rewindLastTurn: { name: i18nKey('撤回上一轮'), keys: 'Mod+Shift+Backspace', isPlanned: true },
  cycleMode: { name: i18nKey('切换权限模式'), keys: 'Mod+Shift+M' },
  cycleThinking: { name: i18nKey('切换思考深度'), keys: 'Mod+Shift+E' },
  copyLastReply: { name: i18nKey('复制最后一条回复'), keys: 'Mod+Shift+C' },
} as const satisfies Readonly<Record<string, KeyAction>>;

export type KeyActionName = keyof typeof KEYMAP_ACTIONS;
/** In the order in which they are listed. */
export const KEY_ACTION_NAMES = Object.keys(KEYMAP_ACTIONS) as readonly KeyActionName[];

/** What the window can do by key now. */
export const KEY_ACTIONS_IN_USE = KEY_ACTION_NAMES.filter((name) => !('isPlanned' in KEYMAP_ACTIONS[name]));

export const isKeyAction = (name: unknown): name is KeyActionName =>
  typeof name === 'string' && Object.hasOwn(KEYMAP_ACTIONS, name);

/** Keys are written as these, in this order, then the main key: "Ctrl+Shift+T". */
export const MOD_ORDER = ['Cmd', 'Ctrl', 'Alt', 'Shift'] as const;
export type Modifier = (typeof MOD_ORDER)[number];
