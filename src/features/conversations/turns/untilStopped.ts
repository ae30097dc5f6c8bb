// Waits for what a turn needs before its agent starts, and no longer than the turn lives.

import { untilAborted } from '../../../base/untilAborted.ts';

/** Nothing as soon as the turn is stopped, whatever becomes of the work. */
export async function untilStopped<Result>(
  { stopping: { signal } }: { readonly stopping: Pick<AbortController, 'signal'> },
  work: Promise<Result>,
): Promise<Result | undefined> {
  try {
    return await untilAborted(work, signal);
  } catch (error) {
    if (signal.aborted) return undefined;
    throw error;
  }
}
