// Whether the step at which a run was broken off had changed something outside: then nobody knows how far it came, and a person
// has to look before it is done again.

import { list, record } from '../../base/loose.ts';
import type { MemoryRepository } from '../../core/accounts/sharedMemory/memoryEntry.ts';
import type { TaskRunPersister } from '../tasks/resuming/snapshots.ts';
import type { TaskRunRecord } from '../tasks/runs/runRecord.ts';
import { GOV_STATE_KEY } from '../workflow/governanceState.ts';
import { SIDE_EFFECT_SCOPE } from '../workflow/turns/sideEffectStore.ts';

export interface ExternalTraces {
  readonly memoryRepository: Pick<MemoryRepository, 'listSummaries'>;
  readonly runSnapshots: Pick<TaskRunPersister, 'loadById'>;
}

export async function interruptedAfterExternal(
  { memoryRepository, runSnapshots }: ExternalTraces,
  { nodeStates, resumeNodeId, runId }: TaskRunRecord,
): Promise<boolean> {
  const writes = await memoryRepository.listSummaries(SIDE_EFFECT_SCOPE, 0);
  if (writes.some(({ metadata }) => metadata?.runId === runId && metadata.status === 'started')) return true;
  const isUnfinished = (nodeId: unknown) =>
    nodeId === resumeNodeId || ['running', 'cancelled', 'failed'].includes(nodeStates[String(nodeId)] ?? '');
  const governance = record((await runSnapshots.loadById(runId))?.checkpoint?.variables[GOV_STATE_KEY]);
  return list(governance.flags)
    .map(record)
    .some(({ code, nodeId }) => code === 'external_executed' && isUnfinished(nodeId));
}
