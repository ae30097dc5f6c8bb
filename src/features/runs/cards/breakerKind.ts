// Which of its limits ended a step's turn. Nothing when it ended by itself, or failed for another reason.

import type { FailureKind } from '../../../../agent/contract.ts';
import type { NodeLimits } from '../../../bridge/requests/taskRuns.ts';
import type { TurnOutcome } from '../../../core/engines/protocol/turnEnd.ts';

export type BreakerKind = 'steps' | 'tools' | 'time';

/** With these the turn failed, whatever it had used. */
const REAL_FAILURE_KINDS: ReadonlySet<FailureKind | undefined> = new Set<FailureKind>([
  ...(['policy_blocked', 'context_limit', 'quota_exhausted'] as const),
  ...(['server_overloaded', 'model_not_found', 'unauthorized'] as const),
]);

export function breakerKindOf(
  outcome: Partial<TurnOutcome> | undefined,
  meter: NodeLimits,
  limits: NodeLimits,
): BreakerKind | undefined {
  if (!outcome) return undefined;
  const { completed, exitReason = '', failure } = outcome;
  if (exitReason.startsWith('max_iterations_reached')) return 'steps';
  if (exitReason.startsWith('tool_budget_exhausted')) return 'tools';
  const wasStopped = /interrupt|cancel/i.test(exitReason) || !REAL_FAILURE_KINDS.has(failure?.kind);
  if (completed !== false || !wasStopped) return undefined;
  if (meter.tools >= limits.tools) return 'tools';
  if (meter.machineMs >= limits.machineMs) return 'time';
  return meter.steps >= limits.steps ? 'steps' : undefined;
}
