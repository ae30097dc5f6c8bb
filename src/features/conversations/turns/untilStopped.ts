// Waits for what a turn needs before its agent starts, and no longer than the turn lives.

import type { TurnState } from './runningTurns.ts';

/** Nothing as soon as the turn is stopped, whatever becomes of the work. */
export function untilStopped<Result>(
  { stopping: { signal } }: Pick<TurnState, 'stopping'>,
  work: Promise<Result>,
): Promise<Result | undefined> {
  return new Promise((resolve, reject) => {
    work.then(resolve, reject);
    if (signal.aborted) resolve(undefined);
    signal.addEventListener('abort', () => resolve(undefined), { once: true });
  });
}
