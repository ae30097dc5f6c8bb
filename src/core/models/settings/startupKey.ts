// The gate before the first conversations whose model has no key yet: it stays shut while the account's keys are on their
// way after the start, since a session opened without one would fail. It opens after 15 seconds at the latest.

import { setTimeout as wait } from 'node:timers/promises';
import type { ResolvedBrain } from './brain.ts';
import { isRuntimeModelConfigured } from './credentials.ts';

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

/** To be called before a turn. `readyForTurn` renews the key of a provider to whose gateway people sign in. */
export async function modelReady(
  brain: () => ResolvedBrain,
  readyForTurn?: (provider: string) => Promise<void>,
): Promise<void> {
  await readyForTurn?.(brain().provider);
  const { model, ...runtime } = brain();
  if (!isRuntimeModelConfigured({ ...runtime, default: model })) await waitForStartupKey();
}
