// The runs whose results a run goes on with.

import type { WorkflowRun } from '../../workflow/engine/run.ts';
import type { TaskRunPersister } from './snapshots.ts';

const MAX_RUNS = 20;

/** The run itself, the one that it did again, and so on; empty when nothing is known of it. */
export async function taskRunSourceIds(
  snapshots: Pick<TaskRunPersister, 'loadById'>,
  runId: string,
): Promise<readonly string[]> {
  const runs: WorkflowRun[] = [];
  let next: string | undefined = runId;
  while (next && runs.length < MAX_RUNS && !runs.some(({ id }) => id === next)) {
    const run: WorkflowRun | undefined = await snapshots.loadById(next);
    if (!run || (runs[0] && run.workflowId !== runs[0].workflowId)) break;
    runs.push(run);
    next = run.rerunOf?.runId;
  }
  return runs.map(({ id }) => id);
}
