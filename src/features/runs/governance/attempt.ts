// One attempt at a step, from its first turn until its result is handed on. The employee may go on in several turns.

import type { ToolCallRecord } from '../../../bridge/requests/transcripts.ts';
import type { WorkflowNode } from '../../workflow/document/definition.ts';
import type { PreSnapshot } from './snapshot.ts';
import type { MeterRecord } from './state.ts';

export interface NodeAttempt {
  readonly node: WorkflowNode;
  /** Counted from 1. */
  readonly attempt: number;
  readonly meter: MeterRecord;
  /** Aborts when the run ends early. */
  readonly signal: AbortSignal;
  /** What the step must not lose sight of. */
  readonly anchor: string | undefined;
  /** The run's folder as it was before. */
  readonly before: PreSnapshot | undefined;
  /** Another step worked meanwhile: it isn't certain who changed a file. */
  overlapped: boolean;
  /** Of all its turns. */
  toolCalls: readonly ToolCallRecord[];
  /** What earlier turns said. */
  priorText: string;
  /** Files that the employee says are its results. */
  declared: readonly string[];
  /** Plain gaps were pointed out to the employee: once is enough. */
  hasMendedGaps: boolean;
}
