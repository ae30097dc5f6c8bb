// Keeps runs in the account's shared memory. Lists of runs read no checkpoints.

import { finiteNumber, present, text } from '../../../base/loose.ts';
import type { MemoryRepository, MemorySummary } from '../../../core/accounts/sharedMemory/memoryEntry.ts';
import type { RunPersister } from './configuration.ts';
import type { RunStatus, WorkflowRun, WorkflowRunId } from './run.ts';

/** A run's id is its key. */
export const WORKFLOW_RUN_SCOPE = { type: 'local', namespace: 'workflow-runs' };

/**
 * Gives the engine a persister on top of shared memory. Each run is one entry: the value is the
 * whole run with its checkpoint, and the metadata repeats the few fields that a list needs.
 */
export function workflowPersister(memory: Pick<MemoryRepository, 'read' | 'write' | 'listSummaries'>): RunPersister {
  return {
    async save(run) {
      const { workflowId, status, currentNodeId, startedAt, completedAt, error, interrupted } = run;
      // What a list shall show must be in the metadata here and be read back in
      // `runWithoutCheckpoint`, which doesn't get the value.
      await memory.write({
        scope: WORKFLOW_RUN_SCOPE.type,
        namespace: WORKFLOW_RUN_SCOPE.namespace,
        key: run.id,
        value: run,
        metadata: present({ workflowId, status, currentNodeId, startedAt, completedAt, error, interrupted }),
      });
    },
    // Runs from here have no checkpoint, so `RunSaver` fetches it through `loadById` before it
    // saves such a run again.
    loadAll: async () => (await memory.listSummaries(WORKFLOW_RUN_SCOPE)).map(runWithoutCheckpoint),
    loadById: async (runId) => (await memory.read(WORKFLOW_RUN_SCOPE, runId))?.value as WorkflowRun | undefined,
  };
}

/**
 * The idempotency key isn't in the metadata and is put together anew: workflow "wf" started at
 * 1000 gives "wf_1000". A run whose status is missing counts as failed.
 */
function runWithoutCheckpoint({ key, metadata = {}, updatedAt }: MemorySummary): WorkflowRun {
  const startedAt = finiteNumber(metadata.startedAt) ?? updatedAt;
  const workflowId = text(metadata.workflowId);
  return {
    id: key as WorkflowRunId,
    workflowId,
    status: text(metadata.status, 'failed') as RunStatus,
    startedAt,
    completedAt: finiteNumber(metadata.completedAt),
    error: text(metadata.error) || undefined,
    currentNodeId: text(metadata.currentNodeId) || undefined,
    interrupted: metadata.interrupted === true || undefined,
    idempotencyKey: `${workflowId}_${startedAt}`,
  };
}
