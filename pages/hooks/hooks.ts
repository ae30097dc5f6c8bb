// The hooks as pages show them, and what the form makes of one.

import { i18nKey } from '../../src/base/texts/translate.ts';
import type { HookDef, HookEvent, HookOutcome, ListedHook } from '../../src/bridge/requests/hooks.ts';
import { quoted, wordsOf } from '../connectors/connectors.ts';

/**
 * The type asks for a text for every event, so a new `HookEvent` doesn't compile until it has one
 * here.
 */
export const MOMENTS: Readonly<Record<HookEvent, string>> = {
  'pre-tool-use': i18nKey('使用工具之前'),
  'post-tool-use': i18nKey('使用工具之后'),
  'permission-request': i18nKey('需要批准的时候'),
  'subagent-start': i18nKey('子任务开始的时候'),
  'subagent-stop': i18nKey('子任务结束的时候'),
  'session-start': i18nKey('对话开始的时候'),
  'user-prompt-submit': i18nKey('发送消息的时候'),
  'turn-end': i18nKey('一轮回复结束的时候'),
  'pre-compact': i18nKey('压缩上下文之前'),
  'post-compact': i18nKey('压缩上下文之后'),
  interrupt: i18nKey('停止回复的时候'),
  'session-end': i18nKey('对话删除的时候'),
};

export const OUTCOMES: Readonly<Record<HookOutcome, string>> = {
  allow: i18nKey('没有意见'),
  context: i18nKey('补充了说明'),
  modified: i18nKey('修改了调用'),
  deny: i18nKey('已拦下'),
  changed: i18nKey('内容变了，没有运行'),
  failed: i18nKey('运行失败'),
  timeout: i18nKey('超时'),
};

/**
 * False for `deny`, `changed`, `failed` and `timeout`.
 */
export const wentWell = (outcome: HookOutcome): boolean => ['allow', 'context', 'modified'].includes(outcome);

/** Where a hook may mean some tools only. */
export const isAboutTools = (event: HookEvent): boolean =>
  event === 'pre-tool-use' || event === 'post-tool-use' || event === 'permission-request';

/**
 * Quotes each word so that `hookOf` can take the line apart again; otherwise an argument with a
 * blank would come back as two.
 */
export const lineOf = ({ args = [], command }: Pick<HookDef, 'command' | 'args'>): string =>
  [command, ...args].map(quoted).join(' ');

/**
 * What the form edits: plain text and seconds instead of lists and milliseconds. `entryOf` fills
 * it from a hook, `hookOf` turns it back.
 */
export interface HookEntry {
  name: string;
  event: HookEvent;
  /** As it is typed: words with blanks stand in quotes. */
  line: string;
  /** Names of tools with commas between them. */
  tools: string;
  seconds: number;
  isStrict: boolean;
}

/**
 * Without a hook it gives a blank form, set to `pre-tool-use`, 30 seconds and not strict.
 */
export const entryOf = (hook?: ListedHook): HookEntry => ({
  name: hook?.name ?? '',
  event: hook?.event ?? 'pre-tool-use',
  line: hook ? lineOf(hook) : '',
  tools: (hook?.toolMatcher ?? []).join(', '),
  seconds: (hook?.timeoutMs ?? 30_000) / 1000,
  isStrict: hook?.onFailure === 'abort',
});

/**
 * Given the hook from before, the result keeps its id and whether it is enabled; for a new hook
 * both are absent.
 */
export function hookOf(
  { event, isStrict, line, name, seconds, tools }: HookEntry,
  before?: ListedHook,
): Partial<HookDef> {
  // The first word is the command, the others are its arguments. Without a word the command is
  // empty.
  const [command = '', ...args] = wordsOf(line);
  // Tools are dropped for an event that isn't about them. Otherwise `a, b，c` gives three names,
  // and doubled separators leave no empty ones.
  return {
    ...(before && { id: before.id, enabled: before.enabled }),
    ...{ name, event, command, args },
    toolMatcher: isAboutTools(event) ? tools.split(/[,，、\s]+/).filter(Boolean) : [],
    timeoutMs: seconds * 1000,
    onFailure: isStrict ? 'abort' : 'continue',
  };
}
