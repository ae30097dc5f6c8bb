// The one error with which all waiting and work of a run ends when the run is stopped.

import { CodedError } from '../../base/codedError.ts';
import { t } from '../../base/texts/translate.ts';

export const stoppedError = (): Error =>
  Object.assign(new CodedError('WORKFLOW_STOPPED', t('工作流已停止')), { __workflowCancelled: true as const });

export const isStopped = (error: unknown): boolean =>
  typeof error === 'object' && error !== null && '__workflowCancelled' in error;

/** Rejects once the run is stopped, also when it has been already. `stopWaiting` ends the listening. */
export function whenStopped(signal: AbortSignal): {
  readonly stopped: Promise<never>;
  readonly stopWaiting: () => void;
} {
  const { promise, reject } = Promise.withResolvers<never>();
  promise.catch(() => {});
  const stop = () => reject(stoppedError());
  if (signal.aborted) stop();
  else signal.addEventListener('abort', stop, { once: true });
  return { stopped: promise, stopWaiting: () => signal.removeEventListener('abort', stop) };
}

/** What `work` gives, unless the run is stopped first, or has been already. */
export async function orStopped<Value>(signal: AbortSignal | undefined, work: Promise<Value>): Promise<Value> {
  if (!signal) return work;
  const { stopped, stopWaiting } = whenStopped(signal);
  try {
    return await Promise.race([stopped, work]);
  } finally {
    stopWaiting();
  }
}
