// Takes back what a step did to the files of its run. A file that somebody has changed since stays as it is.

import { constants } from 'node:fs';
import { copyFile, mkdir, readFile, rename, rm, utimes } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { temporaryBeside } from '../../../base/files/atomicWrite.ts';
import { jsonIn, type Loose, list, number, record, text } from '../../../base/loose.ts';
import { GOVERNANCE_DIR } from '../../tasks/runFiles/runFolder.ts';
import { type FileFacts, factsOfFile } from './fileChanges.ts';
import { ownPlace } from './places.ts';
import type { Manifest, Unrestorable } from './snapshot.ts';

/** How exactly disks keep times. */
const SAME_TIME_MS = 10;

/**
 * Paths are as the manifest has them, relative to the run's folder. After a dry run, `restored`
 * holds what would be taken back.
 */
export interface Restored {
  readonly restored: readonly string[];
  /** They stay as they are. */
  readonly unattributed: readonly string[];
  readonly unrestorable: readonly Unrestorable[];
}

export async function readManifest(file: string): Promise<Manifest | undefined> {
  const stored = record(jsonIn(await readFile(file, 'utf8').catch(() => '')));
  const { nodeId, created, modified, deleted } = stored;
  // Without a step and its three lists there is nothing to go by, so the caller gets undefined
  // instead of an error. The remaining fields may be missing.
  if (typeof nodeId !== 'string' || ![created, modified, deleted].every(Array.isArray)) return undefined;
  const paths = (value: unknown) => list(value).filter((path) => typeof path === 'string');
  // `file` is where the manifest was read, not what its text says, because `restoreManifest` looks
  // for the copies in `pre` beside it.
  return {
    ...{ file, nodeId, attempt: number(stored.attempt), takenAt: number(stored.takenAt) },
    ...{ created: paths(created), modified: paths(modified), deleted: paths(deleted) },
    unattributed: paths(stored.unattributed),
    unrestorable: list(stored.unrestorable).map(record).map(unrestorableOf),
    after: record(stored.after) as Manifest['after'],
    times: record(stored.times) as Manifest['times'],
  };
}

const unrestorableOf = ({ path, reason }: Loose): Unrestorable => ({
  path: text(path),
  reason: reason === 'too_large' || reason === 'outside_root' ? reason : 'total_cap',
});

/** A dry run only says what it would do. */
export async function restoreManifest(
  manifest: Manifest,
  root: string,
  { dryRun = false }: { readonly dryRun?: boolean | undefined } = {},
): Promise<Restored> {
  const restored: string[] = [];
  // Copied, since both lists grow below and the caller's manifest must stay as it was.
  const unattributed = [...manifest.unattributed];
  const unrestorable = [...manifest.unrestorable];
  const lost = new Set(unrestorable.map(({ path }) => path));
  // Sorts one path into one of the three results. A path in the governance folder, or one that
  // `ownPlace` refuses, is passed over without an entry.
  const takeBack = async (path: string, undo: (place: string) => Promise<boolean>) => {
    const place = path.startsWith(`${GOVERNANCE_DIR}/`) ? undefined : ownPlace(root, path);
    if (place === undefined) return;
    // Asked before `dryRun`, so that a dry run reports the same changed files as a real one.
    if (await isChangedSince(place, manifest.after[path])) unattributed.push(path);
    else if (dryRun || (await undo(place).catch(() => false))) restored.push(path);
    else unrestorable.push({ path, reason: 'total_cap' });
  };
  // Created files go first: where a step put a file `d` in place of a folder `d`, `mkdir` in
  // `putBack` would fail while that file stands.
  for (const path of manifest.created) {
    await takeBack(path, async (place) => {
      await rm(place, { force: true });
      return true;
    });
  }
  for (const path of [...manifest.modified, ...manifest.deleted]) {
    // Already listed with its own reason; going on would add a second entry.
    if (lost.has(path)) continue;
    // The copy's path is checked like the target's, so a link among the folders below `pre` can't
    // supply foreign content.
    const copy = ownPlace(join(dirname(manifest.file), 'pre'), path);
    const hasCopy = copy !== undefined && (await factsOfFile(copy)) !== undefined;
    if (hasCopy) await takeBack(path, (place) => putBack(copy, place, number(manifest.times[path])));
    else unrestorable.push({ path, reason: 'total_cap' });
  }
  return { restored, unattributed: [...new Set(unattributed)], unrestorable };
}

/** The whole file or none. Its time tells earlier steps that it is as they left it. */
async function putBack(copy: string, place: string, mtimeMs: number): Promise<boolean> {
  const temporary = temporaryBeside(place, '.restored');
  await mkdir(dirname(place), { recursive: true });
  try {
    await rm(temporary, { force: true });
    // Shares the disk blocks where the file system can, else copies them. EXCL makes it fail if
    // something has appeared at that name since the `rm`.
    await copyFile(copy, temporary, constants.COPYFILE_FICLONE | constants.COPYFILE_EXCL);
    // Set before the rename, so the file doesn't appear under its real name with a wrong time.
    // `utimes` wants seconds.
    if (mtimeMs > 0) await utimes(temporary, mtimeMs / 1000, mtimeMs / 1000);
    await rename(temporary, place);
    return true;
  } finally {
    // After a successful rename nothing is left at this name, and `force` accepts that.
    await rm(temporary, { force: true });
  }
}

/**
 * A missing file counts as unchanged, so a deleted one can be put back. A file without an entry in
 * `after` counts as changed: somebody made it anew after the step deleted it. With equal sizes,
 * times 4 ms apart still match, 11 ms apart don't.
 */
async function isChangedSince(place: string, after: FileFacts | undefined): Promise<boolean> {
  const now = await factsOfFile(place);
  if (!now) return false;
  return !after || now.size !== after.size || Math.abs(now.mtimeMs - after.mtimeMs) > SAME_TIME_MS;
}
