// Small text files that several programs change, such as the settings that the desktop shares with its agent. A new text
// takes the place of the one that it was made from, or of none.

import { lstatSync, mkdirSync, readFileSync, readlinkSync, realpathSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { writeFileAtomicSync } from './atomicWrite.ts';
import { retryOnLock } from './lockRetry.ts';
import { removeTreeQuietly } from './removeTree.ts';

const OWNER_ONLY = 0o600;
/** A turn takes a moment: whoever holds it this long is dead. */
const LONGEST_TURN_MS = 1000;
const PAUSE_MS = 2;

const pause = new Int32Array(new SharedArrayBuffer(4));

/** Empty when there is no file; whatever else can't be read must not be written over. */
export function readText(path: string): string {
  try {
    return retryOnLock(() => readFileSync(path, 'utf8'));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return '';
    throw error;
  }
}

/** False when the file no longer holds `base`: then it stays as it is. */
export function replaceText(path: string, next: string, base: string): boolean {
  const target = resolveWriteTarget(path);
  const changed = new Error('The file was changed meanwhile');
  using turn = new DisposableStack();
  // Everything slow is done by the time of the last look.
  const beforeCommit = () => {
    turn.use(takeTurn(target));
    if (readText(path) !== base) throw changed;
  };
  try {
    writeFileAtomicSync(target, next, { mode: OWNER_ONLY, tmpPath: `${target}.tmp-${process.pid}`, beforeCommit });
    return true;
  } catch (error) {
    if (error === changed) return false;
    throw error;
  }
}

const MAX_ATTEMPTS = 3;

/** `edit` gives the new text, or nothing when it stays. When somebody else writes in between, it gets the newer text. */
export function editText(path: string, edit: (text: string) => string | undefined): void {
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
    const base = readText(path);
    const next = edit(base);
    if (next === undefined || next === base || replaceText(path, next, base)) return;
  }
  throw new Error(`Others keep writing to ${path}`);
}

/** A link stays a link: what it points to is written. */
function resolveWriteTarget(path: string): string {
  try {
    if (!lstatSync(path).isSymbolicLink()) return path;
  } catch {
    return path; // there is no file yet
  }
  try {
    return realpathSync.native(path);
  } catch {
    return resolve(dirname(path), readlinkSync(path)); // its target doesn't exist yet
  }
}

/** Waits until the others are done. The turn is a folder beside the file: only one program can succeed in making it. */
export function takeTurn(path: string): Disposable {
  const folder = `${path}.lock`;
  const deadline = performance.now() + LONGEST_TURN_MS;
  while (isTaken(folder) && performance.now() < deadline) Atomics.wait(pause, 0, 0, PAUSE_MS);
  // One that can't be removed holds the next one up for a moment; what was written is written.
  return { [Symbol.dispose]: () => removeTreeQuietly(folder) };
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
