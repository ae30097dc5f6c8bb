// A step that many do: its work is cut into shards, helpers of its employee do them side by side, and the employee merges
// what they found. Wherever that isn't possible or wanted, the employee does the step alone.

import { t } from '../../../base/texts/translate.ts';
import { untilAborted } from '../../../base/untilAborted.ts';
import { isDataContractNode } from '../contract/contract.ts';
import type { Scalable } from '../document/definition.ts';
import type { Step } from '../steps/stepContext.ts';
import { confirmCost } from './cost.ts';
import { forgetTeam, memoryOf, openMemory, remember } from './memory.ts';
import { mergeResults } from './merge.ts';
import { withNotes } from './mergePrompt.ts';
import { planWork } from './plan.ts';
import { shareWork } from './rounds.ts';
import { TeamLine } from './steering.ts';
import { type AskEmployee, gatherTeam } from './team.ts';

/** How a model cuts a step that doesn't say itself how. */
export const DECOMPOSE_SCALABLE: Scalable = Object.freeze({
  enabled: true,
  minShards: 2,
  shardBy: { source: '', by: 'decompose' },
});

/** How the step's work is shared; nothing when its employee does it alone. */
export function sharingOf({ live, node }: Step): Scalable | undefined {
  const { dynamicRun, scaleOutEnabled } = live.executors;
  const { agentMode = 'single' } = live.workflow;
  if (!dynamicRun || scaleOutEnabled?.() === false || agentMode === 'single') return undefined;
  const { scalable, multiAgent, autoScaleOut, sideEffect } = node.config ?? {};
  if (scalable?.enabled === true) return scalable;
  const isWanted = multiAgent !== false && (agentMode === 'multi' || autoScaleOut?.enabled === true);
  // Several would write the same thing outside; and with a single seat helpers would only queue.
  const isFit = !isDataContractNode(node.config) && !sideEffect && live.seatCap > 1;
  return isWanted && isFit ? DECOMPOSE_SCALABLE : undefined;
}

/** `prompt` is the step's task. The step has one seat, and keeps it. Gives the step's answer. */
export async function runScaleOutNode(
  step: Step,
  prompt: string,
  ask: AskEmployee,
  scalable: Scalable,
): Promise<string> {
  const { live, node } = step;
  openMemory(step);
  const keepNotes = (notes: readonly string[]) => void remember({ step, line }, { notes });
  const line = new TeamLine(live.signal, memoryOf(step).notes ?? [], keepNotes);
  live.teams.set(node.id, line);
  let answer: string | undefined;
  try {
    answer = await untilAborted(workTogether(step, prompt, ask, scalable, line), line.signal);
  } finally {
    live.teams.delete(node.id);
    void line.dropBoard();
  }
  // Alone: what people say from here on reaches the employee's own turn.
  answer ??= await ask(withNotes(prompt, line.notes), live.signal);
  forgetTeam(step);
  return answer;
}

/** Nothing when the employee is to do the step alone. */
async function workTogether(
  step: Step,
  prompt: string,
  ask: AskEmployee,
  scalable: Scalable,
  line: TeamLine,
): Promise<string | undefined> {
  const team = await gatherTeam(step, ask, scalable, line);
  const plan = await planWork(team, prompt);
  const isRefused = 'reason' in plan;
  if (!isRefused && (await confirmCost(team, plan))) return await mergeResults(team, plan, await shareWork(team, plan));
  team.report.tell('skipped', { reason: isRefused ? plan.reason : t('成本确认时选择了一个人做') });
  return undefined;
}
