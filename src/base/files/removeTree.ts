// Removes a file or a whole folder; of a link only the link itself.

import { rmSync } from 'node:fs';
import { retryOnLock } from './lockRetry.ts';

/** Never fails. Whoever needs it gone looks afterwards. */
export function removeTreeQuietly(path: string): void {
  try {
    retryOnLock(() => rmSync(path, { recursive: true, force: true }));
  } catch {
    // What is still in use stays.
  }
}
