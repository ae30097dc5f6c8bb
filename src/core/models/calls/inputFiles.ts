// Where input that was too long for a model is kept whole: files in a hidden folder beside the work, one folder for each
// conversation. What nobody touched for a month goes, and what people delete goes at once.

import { lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, utimesSync } from 'node:fs';
import { basename, join } from 'node:path';
import { safeFileName } from '../../../base/files/fileName.ts';

export const OVERSIZE_INPUT_DIR = '.quorvane-input';
const DAY_MS = 24 * 60 * 60 * 1000;
export const INPUT_SPILL_TTL_MS = 30 * DAY_MS;
/** For single files of a conversation that goes on. */
export const INPUT_SPILL_ACTIVE_FILE_TTL_MS = 3 * INPUT_SPILL_TTL_MS;
const PRUNE_INTERVAL_MS = DAY_MS / 24;

/** The folder to write to, made when there is none. Fails when it can't be made. */
export function inputSpillDir(base: string, scope?: string): string {
  const root = join(base, OVERSIZE_INPUT_DIR);
  const folder = join(root, safeFileName(scope, ''));
  mkdirSync(folder, { recursive: true });
  // A link could lead to files that aren't ours to delete.
  if (!lstatSync(root).isDirectory()) throw new Error(`${root} is not a folder`);
  const now = new Date();
  if (folder !== root) utimesSync(folder, now, now);
  pruneStaleInputSpills(root, now.getTime());
  return folder;
}

/** Removes all that is kept for a conversation, or only the files that are meant. */
export function removeInputFiles(
  base: string,
  scope: string,
  isMeant?: (name: string, content: string) => boolean,
): void {
  const root = join(base, OVERSIZE_INPUT_DIR);
  const folder = join(root, safeFileName(scope, ''));
  const isOurs = [root, folder].every((path) => lstatSync(path, { throwIfNoEntry: false })?.isDirectory());
  if (folder === root || !isOurs) return;
  if (!isMeant) rmSync(folder, { recursive: true, force: true });
  else
    forEachEntry(folder, (path, isFolder) => {
      if (!isFolder && isMeant(basename(path), readFileSync(path, 'utf8'))) rmSync(path, { force: true });
    });
}

const lastPrunes = new Map<string, number>();

export function pruneStaleInputSpills(root: string, now: number): void {
  if (now - (lastPrunes.get(root) ?? -Infinity) < PRUNE_INTERVAL_MS) return;
  lastPrunes.set(root, now);
  forEachEntry(root, (path, isFolder) => {
    const newest = isFolder ? newestTime(path, now) : lstatSync(path).mtimeMs;
    if (now - newest > INPUT_SPILL_TTL_MS) rmSync(path, { recursive: true, force: true });
    else if (isFolder) sweepOldFiles(path, now, 0);
  });
}

function sweepOldFiles(folder: string, now: number, depth: number): void {
  forEachEntry(folder, (path, isFolder) => {
    if (isFolder && depth === 0) sweepOldFiles(path, now, depth + 1);
    if (!isFolder && now - lstatSync(path).mtimeMs > INPUT_SPILL_ACTIVE_FILE_TTL_MS) rmSync(path, { force: true });
  });
}

/** What can't be read or removed now is looked at again the next time. */
function forEachEntry(folder: string, visit: (path: string, isFolder: boolean) => void): void {
  for (const entry of entriesOf(folder)) {
    try {
      visit(join(folder, entry.name), entry.isDirectory());
    } catch {}
  }
}

function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

/** When anything in the folder changed last, down to two levels of folders; now, when that can't be told. */
function newestTime(folder: string, now: number, depth = 0): number {
  try {
    const times = readdirSync(folder, { withFileTypes: true }).map((entry) => {
      const path = join(folder, entry.name);
      return entry.isDirectory() && depth < 2 ? newestTime(path, now, depth + 1) : lstatSync(path).mtimeMs;
    });
    return Math.max(lstatSync(folder).mtimeMs, ...times);
  } catch {
    return now;
  }
}
