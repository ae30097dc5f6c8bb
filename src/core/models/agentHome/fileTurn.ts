// One process at a time puts a new version of a file in place. The turn is a folder beside the file, since only one
// process can succeed in making it.

import { mkdirSync, rmSync } from 'node:fs';

/** A turn takes a moment: whoever holds it this long is dead. */
const LONGEST_TURN_MS = 1000;
const PAUSE_MS = 2;

const pause = new Int32Array(new SharedArrayBuffer(4));

/** Waits until the others are done. Disposing of the turn ends it. */
export function takeTurn(path: string): Disposable {
  const folder = `${path}.lock`;
  const deadline = Date.now() + LONGEST_TURN_MS;
  while (isTaken(folder) && Date.now() < deadline) Atomics.wait(pause, 0, 0, PAUSE_MS);
  return { [Symbol.dispose]: () => rmSync(folder, { recursive: true, force: true }) };
}

function isTaken(folder: string): boolean {
  try {
    mkdirSync(folder);
    return false;
  } catch (error) {
    // Where no folder can be made at all, writing the file will say why.
    return (error as NodeJS.ErrnoException).code === 'EEXIST';
  }
}
