// What people add while a run goes on: every later step follows it.

import { list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Interjection } from './events.ts';
import { type RunVariables, VARIABLE } from './run.ts';

/** The steps that took it on the spot. */
type Delivery = Pick<Interjection, 'runId' | 'nodeIds'>;

/** Nothing when it is blank or was said before. */
export function recordInterjection(
  variables: RunVariables,
  words: string,
  delivered: Delivery = {},
): Interjection | undefined {
  const before = list(variables[VARIABLE.interjections]);
  const said = words.trim();
  if (said === '' || before.some((one) => record(one).text === said)) return undefined;
  const entry = { text: said, at: Date.now(), ...delivered };
  variables[VARIABLE.interjections] = [...before, entry];
  return entry;
}

export function applyInterjectionsToText(prompt: string, variables: RunVariables): string {
  const said = list(variables[VARIABLE.interjections]).map((one) => text(record(one).text));
  if (said.length === 0) return prompt;
  return [
    prompt,
    '',
    '———',
    t('【用户在运行中途的补充要求｜必须优先执行】'),
    ...said.map((words, at) => `${at + 1}. ${words}`),
    t(
      '这些是对原需求的修正与追加：明确要求改动（删去、改成、不要…）的地方必须照办，其余照原需求；补充之间有冲突时以后说的为准。',
    ),
  ].join('\n');
}
