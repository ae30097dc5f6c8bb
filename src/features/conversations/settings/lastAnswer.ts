// Asks a neighbour that may fail: while it does, its last answer holds.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';

/** `first` holds as long as there was no answer at all. */
export function lastAnswer<Answer>(ask: () => Answer, first: Answer, log: Log): () => Answer {
  let last = first;
  let isFailing = false;
  return () => {
    try {
      last = ask();
      isFailing = false;
    } catch (error) {
      if (!isFailing) log.warn('conversations', `Policy not readable, the last one holds: ${messageOf(error)}`);
      isFailing = true;
    }
    return last;
  };
}
