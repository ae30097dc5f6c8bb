// A chain of tasks is done in rounds: each begins with its first stage, and only runs since then count.

import type { TaskRunRecord } from '../runs/runRecord.ts';
import type { WorkspaceTask } from '../store/task.ts';

const DONE_RUN_STATES: ReadonlySet<string> = new Set(['done', 'success', 'succeeded', 'completed', 'complete']);
const FAILED_NODE_STATES: ReadonlySet<string> = new Set(['failed', 'error', 'errored']);

export const chainRoundRuns = ({ runs, chain }: WorkspaceTask): readonly TaskRunRecord[] =>
  runs.filter(({ startedAt }) => startedAt >= (chain?.roundAt ?? 0));

export const latestTaskRun = (runs: readonly TaskRunRecord[]): TaskRunRecord | undefined =>
  runs.reduce<TaskRunRecord | undefined>(
    (latest, run) => (latest && latest.startedAt > run.startedAt ? latest : run),
    undefined,
  );

/** Its latest run of this round succeeded, with every step: the next stages may begin. */
export function chainTaskDone(task: WorkspaceTask): boolean {
  const run = latestTaskRun(chainRoundRuns(task));
  if (!run || !DONE_RUN_STATES.has(run.status)) return false;
  const nodes = task.workflowDef?.nodes ?? [];
  return nodes.every(({ id }) => !FAILED_NODE_STATES.has((run.nodeStates[id] ?? '').toLowerCase()));
}
