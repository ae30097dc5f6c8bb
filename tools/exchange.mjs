// Puts a finished folder in the place of an older one. Whoever looks finds one of the two whole, also after a power cut; of
// several that finish at once one stays. Plain JavaScript, since it also runs on the Node that happens to be installed.

import { existsSync, renameSync, rmSync } from 'node:fs';

/** Leaves everything as it was when the old folder can't be moved, as on Windows while its programs run. */
export function exchangeFolder(finished, place) {
  const old = `${finished}.old`;
  const hadOld = movedAway(place, old);
  try {
    renameSync(finished, place);
  } catch (error) {
    // Otherwise somebody else was faster.
    if (!existsSync(place)) {
      if (hadOld) renameSync(old, place);
      throw error;
    }
  }
  for (const left of [finished, old]) rmSync(left, { recursive: true, force: true, maxRetries: 3 });
}

function movedAway(place, old) {
  try {
    renameSync(place, old);
    return true;
  } catch (error) {
    if (error.code !== 'ENOENT') throw error;
    return false;
  }
}
