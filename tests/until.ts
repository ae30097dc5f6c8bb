// Waits for what comes sooner or later, however busy the machine is. Only what never comes takes the whole patience.

import { setTimeout as wait } from 'node:timers/promises';

export const PATIENCE_MS = 300_000;
const LOOK_EVERY_MS = 20;

/** Gives the first true answer; an error counts as "not yet". */
export async function until<T>(look: () => T | Promise<T>, sayMore = async () => ''): Promise<NonNullable<T>> {
  const deadline = performance.now() + PATIENCE_MS;
  let last: unknown;
  do {
    try {
      const answer = await look();
      if (answer) return answer;
      last = answer;
    } catch (error) {
      last = error;
    }
    await wait(LOOK_EVERY_MS);
  } while (performance.now() < deadline);
  throw new Error(`Waited in vain for ${look}\nLast answer: ${last}\n${await sayMore()}`);
}
