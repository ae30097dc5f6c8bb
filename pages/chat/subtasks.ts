// Helpers that work on parts of a turn at the same time, such as the readers of a long document.

import type { RuntimeEvent } from '../bridge.ts';

export interface Subtask {
  readonly id: string;
  readonly goal: string;
  /** What all of them do. */
  readonly stepName: string;
  readonly state: 'running' | 'ok' | 'error' | 'skipped';
  readonly problem: string;
  /** How many there will be. */
  readonly count: number;
}

export function withSubtask(
  known: readonly Subtask[],
  event: Extract<RuntimeEvent, { kind: 'subagent' }>,
): readonly Subtask[] {
  const { errorMessage: problem = '', goal = '', phase, stepName = '', taskCount: count = 0, taskIndex } = event;
  const id = event.subagentId ?? String(taskIndex);
  const isSame = (one: Subtask) => one.id === id;
  if (phase === 'start') {
    return [...known.filter((one) => !isSame(one)), { id, goal, stepName, state: 'running', problem, count }];
  }
  if (phase !== 'complete') return known;
  return known.map((one) => (isSame(one) ? { ...one, state: event.status ?? 'ok', problem } : one));
}
