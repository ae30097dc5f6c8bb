// The engine that does the runs of tasks. It has its own runs and its own place to keep them.

import type { Log } from '../../base/log/log.ts';
import type { RunTraceRecorder } from '../../core/telemetry/traces/recorder.ts';
import type { ParkedChoices } from '../tasks/parkedChoice.ts';
import type { TaskRunPersister } from '../tasks/resuming/snapshots.ts';
import type { TaskStore } from '../tasks/store/taskStore.ts';
import { tasksIn } from '../tasks/store/tree.ts';
import { WorkflowEngine } from '../workflow/engine/engine.ts';
import type { SideEffectLedger } from '../workflow/engine/executors.ts';
import type { WorkflowRun } from '../workflow/engine/run.ts';

export interface RunEngineNeeds {
  readonly tasks: Pick<TaskStore, 'listWorkspaces'>;
  readonly runSnapshots: TaskRunPersister;
  readonly parkedChoices: Pick<ParkedChoices, 'parkedChoiceAsRun'>;
  readonly sideEffects: SideEffectLedger;
  readonly runTraces: () => RunTraceRecorder;
  /** How many employees may work on one run at once. */
  readonly seatCap: () => number;
  readonly log: Log;
}

export function taskRunEngine(needs: RunEngineNeeds): WorkflowEngine {
  const { log, parkedChoices, runSnapshots, runTraces, seatCap, sideEffects } = needs;
  return new WorkflowEngine({
    persister: {
      save: (run) => runSnapshots.save(run),
      loadAll: () => runSnapshots.loadAll(),
      loadById: async (runId) =>
        parkedChoices.parkedChoiceAsRun(runId) ?? asItEnded(needs, await runSnapshots.loadById(runId)),
    },
    sideEffectLedger: sideEffects,
    getSeatCap: seatCap,
    onSeatEvent: (runId, event) => runTraces().seatEvent(runId, { ...event }),
    log,
  });
}

/** The end of the application broke it off: nobody may take it for a live one. */
function asItEnded({ tasks }: RunEngineNeeds, run: WorkflowRun | undefined): WorkflowRun | undefined {
  if (run?.status !== 'running' && run?.status !== 'waiting_human') return run;
  const records = tasksIn(tasks.listWorkspaces()).flatMap(({ task }) => task.runs);
  const isInterrupted = records.some(({ runId, interrupted }) => runId === run.id && interrupted === true);
  return isInterrupted ? { ...run, status: 'cancelled', interrupted: true } : run;
}
