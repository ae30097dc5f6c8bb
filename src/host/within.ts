// Waits only so long for a page or program that may hang.

import { setTimeout as wait } from 'node:timers/promises';

/** `otherwise` when it fails or takes longer. */
export async function within<T>(ms: number, awaited: Promise<T>, otherwise: T): Promise<T> {
  const over = new AbortController();
  const patience = wait(ms, otherwise, { ref: false, signal: over.signal });
  patience.catch(() => {}); // called off
  try {
    return await Promise.race([awaited.catch(() => otherwise), patience]);
  } finally {
    over.abort();
  }
}
