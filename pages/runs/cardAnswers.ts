// What a person can answer to a card of a run, in words.

import { i18nKey } from '../../src/base/texts/translate.ts';
import type { StepSummary } from '../../src/bridge/requests/tasks.ts';
import { GOVERNANCE_OPTION_APPROVES, type GovernanceOption } from '../../src/bridge/vocabulary/longTaskCards.ts';
import { stepOfCard } from '../tasks/runState.ts';

const OPTIONS: Readonly<Record<GovernanceOption, string>> = {
  accept: i18nKey('就用这个结果'),
  revise: i18nKey('按我的意见再改'),
  retry_node: i18nKey('撤回改动，重做这一步'),
  stop: i18nKey('停止任务'),
  grant: i18nKey('再给一份'),
  instruct: i18nKey('按我说的继续'),
  finish: i18nKey('用已有的结果收尾'),
  stop_node: i18nKey('停止这一步'),
  stop_run: i18nKey('停止任务'),
  skip: i18nKey('这一步也跳过'),
  run: i18nKey('照常做这一步'),
};
/** They follow what the person writes. */
const NEEDS_WORDS: ReadonlySet<string> = new Set<GovernanceOption>(['revise', 'instruct']);

export interface Answer {
  readonly option: string;
  /** A source text of the system's own, or the employee's words. */
  readonly label: string;
  readonly isOwn: boolean;
  readonly approved: boolean;
  readonly needsWords: boolean;
}

export const answersOf = (options: readonly string[] = []): readonly Answer[] =>
  options.map((option) => {
    const isOwn = Object.hasOwn(OPTIONS, option);
    return {
      option,
      isOwn,
      label: isOwn ? OPTIONS[option as GovernanceOption] : option,
      approved: !isOwn || GOVERNANCE_OPTION_APPROVES[option as GovernanceOption],
      needsWords: NEEDS_WORDS.has(option),
    };
  });

const NOT_REDONE: ReadonlySet<string> = new Set(['start', 'end', 'human_confirm', 'branch']);

/** The steps before that of the card which can be done again, in their order. */
export function stepsBefore(steps: readonly StepSummary[], cardId: string): readonly StepSummary[] {
  const found = new Set([stepOfCard(cardId)]);
  for (const id of found) for (const step of steps) if (step.next.includes(id)) found.add(step.id);
  const [own] = found;
  return steps.filter(({ id, type }) => id !== own && found.has(id) && !NOT_REDONE.has(type));
}
