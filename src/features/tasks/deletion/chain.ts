// Deletes a chain: all tasks that follow each other, and the scheduled jobs that were planned with them.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { headOf } from '../../../base/texts/clip.ts';
import type { DeletedChain, FailedJob } from '../../../bridge/requests/taskCommands.ts';
import type { ChainJob, TaskLocation, TaskWorkspace } from '../store/task.ts';
import { tasksIn } from '../store/tree.ts';
import { type CascadeNeeds, deleteTasksWithCascade } from './cascade.ts';

/**
 * Longest error text, in the sense of `headOf`, that is handed on for one failed job.
 */
const ERROR_MAX = 200;

export interface CollectedChain {
  /** In their order. */
  readonly tasks: readonly TaskLocation[];
  /**
   * The name is the id where the job was planned without one.
   */
  readonly jobs: readonly { readonly id: string; readonly name: string }[];
}

/**
 * Only reads. It has to run while the tasks are still in the store, since the jobs are known from
 * them alone.
 */
export function collectTaskChain(workspaces: readonly TaskWorkspace[], chainId: string): CollectedChain {
  const wanted = chainId.trim();
  // A blank id would otherwise match tasks whose chain has an empty id.
  if (!wanted) return { tasks: [], jobs: [] };
  const tasks: TaskLocation[] = [];
  const jobs = new Map<string, string>();
  const note = ({ name, chain }: Pick<ChainJob, 'name' | 'chain'>) => {
    const id = chain.cronJobId?.trim();
    // The same job can be noted by several tasks; the first one seen gives the name. Jobs of
    // another chain, or without an id, are passed over.
    if (chain.id === wanted && id && !jobs.has(id)) jobs.set(id, name || id);
  };
  for (const location of tasksIn(workspaces)) {
    const { chain, chainCronMembers = [], name } = location.task;
    // Noted before the check of the task's own chain, so a task that is in no chain, or in
    // another, can still tell of jobs that belong to this one.
    for (const job of chainCronMembers) note(job);
    if (chain?.id !== wanted) continue;
    tasks.push(location);
    // Chains of older versions have tasks in place of jobs.
    if (chain.kind === 'cron') note({ name, chain });
  }
  // Tasks without an index count as 0, and equal indexes keep the order of the tree, as the sort
  // is stable.
  const indexOf = ({ task }: TaskLocation) => task.chain?.index ?? 0;
  return {
    tasks: tasks.toSorted((one, other) => indexOf(one) - indexOf(other)),
    jobs: [...jobs].map(([id, name]) => ({ id, name })),
  };
}

export async function deleteTaskChain(
  needs: CascadeNeeds & { readonly tasks: { listWorkspaces(): readonly TaskWorkspace[] } },
  chainId: string,
): Promise<DeletedChain> {
  const { log } = needs;
  const chain = collectTaskChain(needs.tasks.listWorkspaces(), chainId);
  const ids = chain.tasks.map(({ task }) => task.id);
  // First: only the tasks tell of the jobs, which would go on by themselves if the application ended in between.
  const { deleted, failed } = ids.length > 0 ? await removeJobs(needs, chain.jobs) : { deleted: [], failed: [] };
  const { removed, ...gone } = await deleteTasksWithCascade(needs, ids);
  // `ok` depends on the tasks alone: it stays true when jobs failed, which `failedCronJobs` tells.
  // The deleted jobs come from two places, those planned with the chain and those bound to one of
  // its tasks.
  const answer: DeletedChain = {
    ...gone,
    ok: removed.length > 0,
    deletedTaskIds: removed,
    deletedCronJobs: [...deleted, ...gone.deletedCronJobs],
    failedCronJobs: failed,
  };
  if (failed.length > 0) log.warn('workspace', '任务链已删除，但方案里的定时任务没删干净', { chainId, failed });
  if (answer.ok) log.info('workspace', '任务链已删除', { chainId, ...answer });
  return answer;
}

/** Jobs that the scheduler no longer knows are neither. */
async function removeJobs({ schedule }: CascadeNeeds, jobs: CollectedChain['jobs']) {
  const deleted: string[] = [];
  const failed: FailedJob[] = [];
  // Without a scheduler the jobs are reported neither as deleted nor as failed.
  if (!schedule || jobs.length === 0) return { deleted, failed };
  const failure = (job: (typeof jobs)[number], error: unknown): FailedJob => ({
    ...job,
    error: headOf(messageOf(error), ERROR_MAX),
  });
  let known: ReadonlySet<string>;
  try {
    known = new Set((await schedule.list()).map(({ id }) => id));
  } catch (error) {
    // If the list can't be had, no removal is tried and each job counts as failed; the tasks are
    // deleted all the same.
    return { deleted, failed: jobs.map((job) => failure(job, error)) };
  }
  // One after the other, each with its own `try`, so a job that can't be removed doesn't hold up
  // those after it.
  for (const job of jobs.filter(({ id }) => known.has(id))) {
    try {
      await schedule.remove(job.id);
      deleted.push(job.id);
    } catch (error) {
      failed.push(failure(job, error));
    }
  }
  return { deleted, failed };
}
