// What the checks of a step's result say to people. Each is kept with its values, to be said in another language.

import { type I18nMsg, i18nMsg } from '../../../base/texts/messages.ts';
import { i18nKey } from '../../../base/texts/translate.ts';

export const LONG_TASK_NOTE_KEYS = {
  tooShort: i18nKey('产出只有 {n} 个字，这一步要求交付物，内容明显不够'),
  refusal: i18nKey('产出是在说做不了 / 要人提供材料，但没有走「等人补充」，这一步没有真正交付'),
  missingFiles: i18nKey('声称写出的文件不存在：{files}'),
  autoHeal: i18nKey('「{p0}」质检发现硬性交付缺口（{p1}），正在自动原地补做一次…'),
  sep: i18nKey('；'),
} as const;

export const SEPARATOR: I18nMsg = i18nMsg(LONG_TASK_NOTE_KEYS.sep);

/** A text that somebody wrote: it stays as it is in every language. */
export const asWritten = (text: string): I18nMsg => i18nMsg('{p0}', { p0: text });

/** The parts with a separator between them. */
export const joined = (parts: readonly I18nMsg[], separator: I18nMsg = SEPARATOR): I18nMsg[] =>
  parts.flatMap((part, place) => (place === 0 ? [part] : [separator, part]));

/** For a place that takes a single message. */
export const inOne = ([first = asWritten(''), ...others]: readonly I18nMsg[]): I18nMsg =>
  others.reduce((before, part) => i18nMsg('{p0}{p1}', { p0: before, p1: part }), first);

/** Names in a row. */
export const listed = (names: readonly string[]): I18nMsg => inOne(joined(names.map(asWritten), i18nMsg('、')));
