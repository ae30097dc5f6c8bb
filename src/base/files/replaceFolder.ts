// Puts a finished folder in the place of an old one. Whoever looks sees the old one whole or the new one whole; if the new
// one can't come, the old one is back.

import { rm } from 'node:fs/promises';
import { renameWithRetry } from './atomicWrite.ts';

/** The word and the time in the name of the old folder while it waits to be removed: `library.old-1767000000000`. */
export const OLD_FOLDER_WORD = 'old';

/** Both must lie on the same volume. */
export async function replaceFolder(finished: string, target: string, now = Date.now()): Promise<void> {
  const aside = `${target}.${OLD_FOLDER_WORD}-${now}`;
  const hadOld = await renameWithRetry(target, aside).then(
    () => true,
    (error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return false;
      throw error;
    },
  );
  try {
    await renameWithRetry(finished, target);
  } catch (error) {
    if (hadOld) await renameWithRetry(aside, target);
    throw error;
  }
  // What is still in use stays; whoever cleans up finds it by its name.
  await rm(aside, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
}
