// The runs that are kept. Lists read no checkpoints, which hold all that steps have made.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { number, present } from '../../../base/loose.ts';
import type { OwnRunSummary } from '../../../bridge/requests/ownWorkflows.ts';
import { isOver, type RunStatus, type WorkflowRun } from '../engine/run.ts';
import { WORKFLOW_RUN_SCOPE } from '../engine/runStore.ts';
import type { OwnWorkflowsNeeds } from './needs.ts';

const RUN_STORE_KEEP = 500;
const USUAL_LIMIT = 100;
/**
 * OwnWorkflows.remove also passes this to find the runs it cancels, so a lower value makes it
 * reach fewer of them.
 */
export const MAX_LIMIT = 500;

/** The oldest go. One that waits for a person stays, however old. Never fails. */
export async function pruneRuns(
  { log, memoryRepository }: Pick<OwnWorkflowsNeeds, 'log' | 'memoryRepository'>,
  keep: number = RUN_STORE_KEEP,
): Promise<void> {
  try {
    const stored = await memoryRepository.listSummaries(WORKFLOW_RUN_SCOPE);
    const startedAt = ({ metadata }: (typeof stored)[number]) => number(metadata?.startedAt);
    // The newest `keep` runs are cut off first, and only then are unfinished ones spared. With 503
    // stored and one of the three oldest still waiting, two go and 501 stay.
    const tooMany = stored
      .toSorted((one, other) => startedAt(other) - startedAt(one))
      .slice(keep)
      .filter(({ metadata }) => isOver({ status: metadata?.status as RunStatus }));
    // A failed delete is passed over, so that the remaining ones still get their turn.
    for (const { key } of tooMany) await memoryRepository.delete(WORKFLOW_RUN_SCOPE, key).catch(() => {});
    if (tooMany.length === 0) return;
    log.info('workflow', 'run 存储已修剪（防无界累积）', { before: stored.length, deleted: tooMany.length });
  } catch (error) {
    log.warn('workflow', 'run 存储修剪失败', { error: messageOf(error) });
  }
}

export interface RunQuery {
  readonly workflowId?: string;
  /**
   * Held between 1 and 500 by pickRuns: 0 gives one run, 900 gives 500, and without a value it is
   * 100.
   */
  readonly limit?: number;
}

/** Newest first. */
export const pickRuns = (
  runs: readonly WorkflowRun[],
  { limit = USUAL_LIMIT, workflowId }: RunQuery,
): readonly OwnRunSummary[] =>
  runs
    .filter((run) => !workflowId || run.workflowId === workflowId)
    .toSorted((one, other) => other.startedAt - one.startedAt)
    .slice(0, Math.min(Math.max(limit, 1), MAX_LIMIT))
    .map(summaryOf);

/**
 * Fields are picked by name, so a new field of a run reaches neither the lists nor viewOf, which
 * spreads this result, until it is added here.
 */
export const summaryOf = ({
  completedAt,
  id,
  interrupted,
  startedAt,
  status,
  workflowId,
}: WorkflowRun): OwnRunSummary => present({ id, workflowId, status, startedAt, completedAt, interrupted });
