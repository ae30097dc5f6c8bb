// Keeps what runs have written to outside systems in the account's shared memory, so that a restart writes nothing twice.

import { CodedError } from '../../../base/codedError.ts';
import type { MemoryRepository } from '../../../core/accounts/sharedMemory/memoryEntry.ts';
import type { SideEffectLedger, SideEffectRecord } from '../engine/executors.ts';
import { MemorySideEffectLedger } from '../steps/sideEffects.ts';

export const SIDE_EFFECT_NAMESPACE = 'workflow-side-effects';
export const SIDE_EFFECT_SCOPE = { type: 'local', namespace: SIDE_EFFECT_NAMESPACE };

/** Without a repository it lasts as long as the process. */
export function createSideEffectLedger(repository?: Pick<MemoryRepository, 'read' | 'write'>): SideEffectLedger {
  if (!repository) return new MemorySideEffectLedger();
  return {
    get: async (effectKey) =>
      (await repository.read(SIDE_EFFECT_SCOPE, effectKey))?.value as SideEffectRecord | undefined,
    async put(record) {
      const { effectKey, status, workflowId, nodeId, businessKey, runId, updatedAt } = record;
      await repository.write({
        ...{ scope: SIDE_EFFECT_SCOPE.type, namespace: SIDE_EFFECT_SCOPE.namespace, key: effectKey, value: record },
        metadata: { status, workflowId, nodeId, businessKey, runId, updatedAt },
      });
    },
  };
}

/**
 * A person has looked what became of a write that broke off. After "succeeded" no run writes it again, after "failed" the next
 * one does.
 */
export async function resolveSideEffect(
  ledger: SideEffectLedger,
  effectKey: string,
  outcome: 'succeeded' | 'failed',
  note = '',
): Promise<SideEffectRecord> {
  const found = await ledger.get(effectKey);
  if (!found) throw new CodedError('SIDE_EFFECT_NOT_FOUND', 'side effect not found');
  const settled: SideEffectRecord = {
    ...found,
    ...(outcome === 'succeeded'
      ? { receipt: found.receipt ?? { confirmedByHuman: true, note } }
      : { error: note || 'confirmed not written' }),
    status: outcome,
    updatedAt: Date.now(),
  };
  await ledger.put(settled);
  return settled;
}
