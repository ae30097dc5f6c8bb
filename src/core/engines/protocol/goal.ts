// The goal that an agent works towards over several turns, as the runtime reports it.

import { finiteNumber, type Loose, list, present, record, text } from '../../../base/loose.ts';
import type { Goal } from '../../../bridge/requests/chatCommands.ts';
import { GOAL_STATUSES, MAX_PAUSED_REASON_CHARS, MAX_SUBGOALS } from './frames.ts';

export type { Goal };

/** Takes the runtime's own record as well as one that was read before; nothing without an objective. */
export function mapGoalPayload(reported: unknown): Goal | undefined {
  const goal = record(reported);
  const objective = text(goal.objective).trim();
  if (!objective) return undefined;
  const pausedReason = text(goal.paused_reason ?? goal.pausedReason).trim();
  return present({
    objective,
    status: GOAL_STATUSES.find((status) => status === goal.status) ?? 'active',
    subgoals: subgoalsOf(goal),
    turnsUsed: finiteNumber(goal.turns_used ?? goal.turnsUsed) ?? 0,
    maxTurns: finiteNumber(goal.max_turns ?? goal.maxTurns),
    tokensUsed: finiteNumber(goal.tokens_used ?? goal.tokensUsed) ?? 0,
    tokenBudget: finiteNumber(goal.token_budget ?? goal.tokenBudget),
    timeUsedSeconds: finiteNumber(goal.time_used_seconds ?? goal.timeUsedSeconds) ?? 0,
    updatedAt: finiteNumber(goal.updated_at ?? goal.updatedAt) ?? 0,
    pausedReason: pausedReason.slice(0, MAX_PAUSED_REASON_CHARS) || undefined,
  });
}

const subgoalsOf = ({ subgoals }: Loose): Goal['subgoals'] =>
  list(subgoals)
    .map(record)
    .filter((subgoal) => typeof subgoal.text === 'string')
    .slice(0, MAX_SUBGOALS)
    .map((subgoal) => ({ text: text(subgoal.text), done: subgoal.done === true }));
