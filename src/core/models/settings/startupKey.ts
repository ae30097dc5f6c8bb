// The gate before the first conversations whose model has no key yet: it stays shut while the account's keys are on their
// way after the start, since a session opened without one would fail. It opens after 15 seconds at the latest.

import { setTimeout as wait } from 'node:timers/promises';

const LONGEST_WAIT_MS = 15_000;

let gate: Promise<void> = Promise.resolve();

/** Shuts the gate until the keys are there, or can't be brought. */
export function shutUntilKeysArrive(keys: Promise<unknown>, longestMs = LONGEST_WAIT_MS): void {
  const arrived = keys.then(
    () => {},
    () => {}, // a session without a key says so better than an endless wait
  );
  gate = Promise.race([arrived, wait(longestMs, undefined, { ref: false })]);
}

export const waitForStartupKey = (): Promise<void> => gate;
