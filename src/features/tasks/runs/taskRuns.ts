// The runs of tasks, and the only way to change their records. Whoever drives a run hands in its record after each step.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import type { TaskLocation, WorkspaceTask } from '../store/task.ts';
import type { TaskStore } from '../store/taskStore.ts';
import { mapped, tasksIn } from '../store/tree.ts';
import { isFinished, mergedRun, type RunPatch, type TaskRunRecord } from './runRecord.ts';
import { settledAtStart, settledUnlessLive, staysBrokenOff } from './settle.ts';

export interface TaskRunsNeeds {
  readonly tasks: TaskStore;
  readonly log: Pick<Log, 'warn'>;
  readonly now?: () => number;
  /** A scheduled job may have started it. */
  readonly onRunOver?: (run: TaskRunRecord) => void;
}

/** A run that was settled, for the windows that show it. */
export interface ReconciledRun
  extends Omit<TaskLocation, 'task'>,
    Pick<TaskRunRecord, 'runId' | 'status' | 'interrupted' | 'nodeStates'> {
  readonly taskId: string;
}

export class TaskRuns {
  readonly #needs: TaskRunsNeeds;
  readonly #now: () => number;

  constructor(needs: TaskRunsNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
  }

  /** Adds the run, or lays these fields over its record. A field that is there without a value is removed. */
  appendRunRecord(workspaceId: string, departmentId: string, taskId: string, record: TaskRunRecord): void {
    const { tasks, log, onRunOver } = this.#needs;
    const task = tasks.taskAt(workspaceId, departmentId, taskId);
    const stored = task.runs.find(({ runId }) => runId === record.runId);
    const merged = mergedRun(stored, record);
    if (stored) tasks.change(task, { runs: mapped(task.runs, (run) => (run === stored ? merged : run)) });
    else {
      const runs = [...task.runs.map(staysBrokenOff), merged];
      tasks.change(task, tasks.archive.archiveOverflowRuns({ ...task, runs }));
    }
    if (!isFinished(record)) return;
    try {
      onRunOver?.(record);
    } catch (error) {
      log.warn('workspaceStore', '更新定时执行记录失败:', { error: messageOf(error) });
    }
  }

  /** False when the run isn't among those of the task. */
  patchTaskRun(taskId: string, runId: string, patch: RunPatch): boolean {
    const { tasks } = this.#needs;
    const task = tasks.findTaskLocation(taskId)?.task;
    const stored = task?.runs.find((run) => run.runId === runId);
    if (!task || !stored) return false;
    const merged = mergedRun(stored, { ...stored, ...patch });
    tasks.change(task, { runs: mapped(task.runs, (run) => (run === stored ? merged : run)) });
    return true;
  }

  /** Also when it lies in the archive. */
  findTaskRun(task: WorkspaceTask, runId: string): TaskRunRecord | undefined {
    const isWanted = (run: TaskRunRecord) => run.runId === runId;
    return task.runs.find(isWanted) ?? this.#needs.tasks.archive.readArchivedRuns(task.id).find(isWanted);
  }

  /** For the start, before anything drives a run. The number of records that changed. */
  reconcileOrphanRuns(reason = 'app-restart'): number {
    return this.#settle(settledAtStart(reason, this.#now())).length;
  }

  /** For later, when the runs with these ids are still driven: after the computer slept, and before a task starts. */
  reconcileStaleRunningRuns(liveRunIds: Iterable<string>): readonly ReconciledRun[] {
    return this.#settle(settledUnlessLive(new Set(liveRunIds), this.#now()));
  }

  #settle(settled: ReturnType<typeof settledAtStart>): readonly ReconciledRun[] {
    const { tasks } = this.#needs;
    const changes = new Map<WorkspaceTask, readonly TaskRunRecord[]>();
    const reconciled = [...tasksIn(tasks.listWorkspaces())].flatMap(({ workspaceId, departmentId, task }) => {
      const runs = mapped(task.runs, (run) => settled(run, task));
      if (runs === task.runs) return [];
      changes.set(task, runs);
      return runs
        .filter((run, index) => run !== task.runs[index])
        .map(({ runId, status, interrupted, nodeStates }) => {
          const place = { workspaceId, departmentId, taskId: task.id };
          return { ...place, runId, status, interrupted, nodeStates };
        });
    });
    const updatedAt = this.#now();
    if (changes.size > 0) {
      tasks.changeTasks((task) => {
        const runs = changes.get(task);
        return runs ? { ...task, runs, updatedAt } : task;
      });
    }
    return reconciled;
  }
}
