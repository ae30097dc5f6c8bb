// Gives work to another machine and waits for it. Once the work may have begun there it is never done here as well.

import { orStopped } from '../../workflow/stopped.ts';
import type { Cluster, Dispatch, DispatchResult } from './cluster.ts';

/** A stop of the run ends the work there, too. */
export async function dispatchWithAbort(
  cluster: Pick<Cluster, 'dispatchTask'>,
  dispatch: Dispatch,
  signal: AbortSignal | undefined,
): Promise<DispatchResult> {
  const cancel = () => cancelRemote(cluster, dispatch);
  if (signal?.aborted) cancel();
  else signal?.addEventListener('abort', cancel, { once: true });
  try {
    return await orStopped(signal, signal?.aborted ? new Promise(() => {}) : cluster.dispatchTask(dispatch));
  } finally {
    signal?.removeEventListener('abort', cancel);
  }
}

/** Whether it arrives, nobody waits to hear. */
export function cancelRemote(
  cluster: Pick<Cluster, 'dispatchTask'>,
  { targetNodeId, taskId }: Pick<Dispatch, 'targetNodeId' | 'taskId'>,
): void {
  const cancel: Dispatch = {
    ...{ taskId: crypto.randomUUID(), idempotencyKey: crypto.randomUUID(), targetNodeId },
    ...{ roleId: 'cluster.cancel', priority: 'high', payload: { taskId } },
  };
  cluster.dispatchTask(cancel).catch(() => {});
}
