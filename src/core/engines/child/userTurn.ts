// A user's turn, from the call that wants it to its one ending.

import type { TurnClock } from './turnClock.ts';

export class UserTurn {
  readonly #ending = Promise.withResolvers<void>();
  readonly ended = this.#ending.promise;
  readonly finish = this.#ending.resolve;
  readonly fail: (error: Error) => void = this.#ending.reject;
  /** Runs from the moment at which the turn was sent. */
  clock: TurnClock | undefined;
  startedAt = Date.now();
  /** As the agent calls it. */
  id = '';
  /** What was streamed so far. */
  reply = '';
  /** The user wants it to end; the agent is about to do so. */
  isStopped = false;
  /** To be released with the turn. */
  readonly holds = new DisposableStack();
}
