// Has an employee judge which way a run goes on.

import { jsonIn, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { extractFirstJsonObject } from '../../../core/models/replyJson/extract.ts';
import { BRANCH_JUDGE_END, type BranchQuestion } from '../engine/executors.ts';

export interface BranchJudgement {
  /** Nothing for a step that has none. */
  readonly nameOf: (nodeId: string) => string | undefined;
  /** Gives the employee's reply. */
  readonly ask: (question: string) => Promise<string>;
}

/** Whoever says nothing clear ends this path where that is possible, or takes the first way. */
export async function judgeBranch(
  { criteria, nextIds }: Pick<BranchQuestion, 'criteria' | 'nextIds'>,
  { ask, nameOf }: BranchJudgement,
): Promise<string> {
  const ids = nextIds.filter((id) => id !== '');
  const choice = choiceIn(await ask(questionOf(ids, criteria, nameOf)), ids);
  return choice ?? (ids.includes(BRANCH_JUDGE_END) ? BRANCH_JUDGE_END : (ids[0] ?? ''));
}

function questionOf(ids: readonly string[], criteria: string, nameOf: BranchJudgement['nameOf']): string {
  const ways = ids.flatMap((id) => {
    const name = nameOf(id);
    return name ? [`${id}: ${name}`] : [];
  });
  const question = t('———\n请在以下分支节点 id 中选恰好一个并只输出该 id（不要解释）：{p0}\n判定依据：{criteria}', {
    p0: ids.join(' | '),
    criteria,
  });
  const end = ids.includes(BRANCH_JUDGE_END)
    ? t('其中 {p0} 表示以上分支都不满足判定依据、这一路到此结束', { p0: BRANCH_JUDGE_END })
    : '';
  return [question, end, ...ways].filter((line) => line !== '').join('\n');
}

/** Of ids that begin alike the longer one is meant. */
export function choiceIn(reply: string, ids: readonly string[]): string | undefined {
  const { next } = record(jsonIn(extractFirstJsonObject(reply) ?? ''));
  const named = text(next) || ids.toSorted((one, other) => other.length - one.length).find((id) => reply.includes(id));
  return ids.find((id) => id === named);
}
