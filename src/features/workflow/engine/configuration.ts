// What a host hands to the engine: where runs are kept, how many may run, how many employees may work at once.

import type { Log } from '../../../base/log/log.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import type { SideEffectLedger } from './executors.ts';
import type { RunVariables, WorkflowRun, WorkflowRunId } from './run.ts';
import type { SeatEvent } from './seats.ts';

export interface EngineConfiguration extends ScaleOutSettings {
  /** Absent: no limit. */
  readonly maxConcurrentRuns?: number;
  /** Without it runs are gone when the process ends. */
  readonly persister?: RunPersister;
  /** A failed save never fails the run. */
  readonly onPersistError?: (error: unknown, run: WorkflowRun) => void;
  /** Without it writes to outside systems may happen twice after a failure. */
  readonly sideEffectLedger?: SideEffectLedger;
  /** May refuse by throwing. What it gives is called when the run ends. */
  readonly admitRun?: (
    runId: WorkflowRunId,
    isNewRun: boolean,
    input: RunVariables,
    workflow: WorkflowDefinition,
  ) => (() => void) | undefined;
  /** How many employees of one run may work at once. */
  readonly getSeatCap?: () => number;
  readonly onSeatEvent?: (runId: WorkflowRunId, event: SeatEvent) => void;
  /** The account's own limit on seats. */
  readonly accountSeats?: number | (() => number | undefined);
  readonly log?: Log;
}

export interface RunPersister {
  /** The run is on disk, and would survive a power cut, before this ends. */
  save(run: WorkflowRun): Promise<void> | void;
  /** May give the runs without their checkpoints. */
  loadAll(): Promise<readonly WorkflowRun[]> | readonly WorkflowRun[];
  loadById?(runId: string): Promise<WorkflowRun | undefined> | WorkflowRun | undefined;
}

/** How a step is spread over helpers of its employee. Switches are on unless they are false. */
export interface ScaleOutSettings {
  /** Above either a person is asked first. */
  readonly scaleOutCostGate?: { readonly maxTokens?: number; readonly maxHelpers?: number };
  readonly scaleOutVerifyEach?: boolean;
  readonly scaleOutTeamBoard?: boolean;
  readonly scaleOutLeadWatch?: boolean;
  readonly scaleOutReview?: boolean;
  readonly scaleOutReviewRounds?: number;
  readonly scaleOutNested?: boolean;
  readonly scaleOutMaxDepth?: number;
  readonly scaleOutVerify?: boolean;
}
