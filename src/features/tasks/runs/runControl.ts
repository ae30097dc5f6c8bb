// What the rest of the application asks of whoever drives the runs of tasks.

import type { StartedRun } from '../../../bridge/requests/taskCommands.ts';
import type { TaskStart } from '../../../core/telemetry/tasks/lifecycle.ts';
import type { HumanDecision } from '../../workflow/engine/executors.ts';
import type { ParkedChoice } from '../parkedChoice.ts';
import type { TaskRunRecord } from './runRecord.ts';

export interface StartTaskRunRequest {
  readonly workspaceId: string;
  readonly departmentId: string;
  readonly taskId: string;
  readonly triggerMessage: string;
  /** The user's own words, where that holds more. */
  readonly said?: string | undefined;
  /** The same one never starts two runs. */
  readonly requestId?: string;
  /** The results of that run count up to this step. */
  readonly rerunFrom?: {
    readonly runId: string;
    readonly nodeId: string;
    /** It goes on where that run was broken off. */
    readonly continueInterrupted?: true;
  };
  /** A run that waited for a person beyond the end of the application goes on with the answer, under its old id. */
  readonly resume?: { readonly parked: ParkedChoice; readonly decision: HumanDecision };
  /** How often in a row the run went on by itself. */
  readonly autoResumes?: number;
  /** How it began, when no person started it. */
  readonly telemetryInput?: Pick<TaskStart, 'runType' | 'owner' | 'scheduleId' | 'scheduledFor' | 'triggeredAt'>;
}

export interface TaskRunControl {
  /** Fails when the run can't start. */
  startTaskRun(request: StartTaskRunRequest): Promise<StartedRun>;
  /** Whether the run left results that another one can use. */
  hasRerunSource(runId: string): Promise<boolean>;
  getActiveRunIdForTask(taskId: string): string | undefined;
  /** For a run that goes on; 0 is no limit. */
  changeSpendLimit(runId: string, limitOrvel: number): void;
  /** `ok` is false when there was nothing to stop. */
  cancel(runId: string): Promise<{ readonly ok: boolean }>;
}

/** What it knows of runs that may have been broken off. */
export interface TaskRunSigns {
  /** Of those that it drives, also while they wait for a person. */
  activeRunIds(): Iterable<string>;
  /** Whether the step that was at work may have changed something outside. */
  interruptedAfterExternal(run: TaskRunRecord): Promise<boolean>;
}
