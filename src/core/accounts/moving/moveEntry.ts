// Moves a file, a folder or a whole database. At every moment one complete version exists, at the old place or the new:
// after a crash the same move can simply be made again.

import { linkSync, lstatSync, mkdirSync, readdirSync, renameSync, rmSync, type Stats } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { renameWithRetrySync } from '../../../base/files/atomicWrite.ts';
import { copyTreeSync } from '../../../base/files/copyTree.ts';
import { isLockError } from '../../../base/files/lockRetry.ts';
import { removeTreeQuietly } from '../../../base/files/removeTree.ts';
import { t } from '../../../base/texts/translate.ts';
import { suffixesOf } from './databaseFiles.ts';

export const COPY_FALLBACK_MAX_ENTRIES = 50_000;
export const COPY_FALLBACK_MAX_BYTES = 2 * 1024 ** 3;

/** A link counts as itself, wherever it leads. */
export const exists = (path: string): boolean => statusOf(path) !== undefined;
export const isFile = (path: string): boolean => statusOf(path)?.isFile() ?? false;
export const isFolder = (path: string): boolean => statusOf(path)?.isDirectory() ?? false;

function statusOf(path: string): Stats | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOTDIR') return undefined; // a file stands where its folder should be
    throw error;
  }
}

/** True for nothing at all and for folders without a file; false for what can't be looked into. */
export function holdsNoFiles(path: string): boolean {
  if (!exists(path)) return true;
  try {
    return isFolder(path) && readdirSync(path).every((name) => holdsNoFiles(join(path, name)));
  } catch {
    return false;
  }
}

/** Nothing may exist at the new place. A copy may leave the source behind, when that is in use. */
export function moveEntry(from: string, to: string, mayCopyLocked: boolean): 'renamed' | 'copied' {
  mkdirSync(dirname(to), { recursive: true });
  removeOrphans(to);
  const isSeveralFiles = suffixesOf(from).length > 1;
  try {
    if (isSeveralFiles) moveByLinks(from, to);
    else renameSync(from, to);
    removeStaged(from, to);
    return 'renamed';
  } catch (error) {
    const isLocked = isLockError(error);
    const isElsewhere = (error as NodeJS.ErrnoException).code === 'EXDEV';
    // Some file systems know no second names for a file.
    const mustCopy = isElsewhere || (isSeveralFiles && !isLocked);
    if (!mustCopy && !(isLocked && mayCopyLocked)) throw error;
    copyVerified(from, to, { capped: !mustCopy });
  }
  removeEntryQuietly(from);
  return 'copied';
}

/** Gives the files their new names beside the old ones, the main file last, and only then takes the old ones away. */
function moveByLinks(from: string, to: string): void {
  const suffixes = suffixesOf(from);
  // Where files in use can't be moved, this fails before anything is done that could not be undone.
  for (const suffix of suffixes) renameSync(from + suffix, from + suffix);
  try {
    for (const suffix of suffixes) linkSync(from + suffix, to + suffix);
    rmSync(from);
  } catch (error) {
    removeEntryQuietly(to);
    throw error;
  }
  removeEntryQuietly(from);
}

/** Side files without their database, left by an interrupted move, would destroy the one that comes. */
function removeOrphans(path: string): void {
  for (const suffix of suffixesOf(path)) if (suffix) rmSync(path + suffix);
}

/** The main file goes first: what remains after a crash is then no database any more. */
function removeEntryQuietly(path: string): void {
  for (const suffix of suffixesOf(path).toReversed()) {
    removeTreeQuietly(path + suffix);
    if (exists(path)) return;
  }
}

/** The target appears only when it is complete. `capped` refuses what would hold up a start. */
export function copyVerified(from: string, to: string, { capped }: { readonly capped: boolean }): void {
  const suffixes = suffixesOf(from);
  const staged = stagedPath(from, to);
  const before = suffixes.map((suffix) => shapeOf(from + suffix));
  if (capped && isTooLarge(before)) {
    throw new CodedError('ETOOBIG', t('数据太大，启动时不做整份复制，下次启动再搬：{p0}', { p0: from }));
  }
  removeStaged(from, to);
  removeOrphans(to);
  try {
    for (const suffix of suffixes) copyTreeSync(from + suffix, staged + suffix);
    const copied = suffixes.map((suffix) => shapeOf(staged + suffix));
    if (!before.every((shape, index) => isSameShape(shape, copied[index]))) {
      throw new CodedError('EVERIFY', t('复制后核对不一致（可能还在被写入），源数据保留不动：{p0}', { p0: from }));
    }
    for (const suffix of suffixes) renameWithRetrySync(staged + suffix, to + suffix);
  } catch (error) {
    removeStaged(from, to);
    throw error;
  }
}

/** The same at every attempt, so that the next one clears what a crash left. */
const stagedPath = (from: string, to: string) =>
  join(dirname(to), `.${basename(to)}.qv-migrating-${sha256Hex(from).slice(0, 8)}`);

function removeStaged(from: string, to: string): void {
  const folder = dirname(to);
  const staged = basename(stagedPath(from, to));
  // Also half a copy, whose name goes on differently each time.
  for (const name of exists(folder) ? readdirSync(folder) : []) {
    if (name.startsWith(staged)) removeTreeQuietly(join(folder, name));
  }
}

/** From each path in the tree to what lies there. */
type Shape = ReadonlyMap<string, { readonly kind: 'link' | 'dir' | 'file'; readonly bytes: number }>;

function shapeOf(root: string): Shape {
  const shape = new Map<string, { kind: 'link' | 'dir' | 'file'; bytes: number }>();
  const visit = (path: string, way: string) => {
    const found = lstatSync(path);
    if (found.isSymbolicLink()) shape.set(way, { kind: 'link', bytes: 0 });
    else if (found.isFile()) shape.set(way, { kind: 'file', bytes: found.size });
    else if (found.isDirectory()) {
      shape.set(way, { kind: 'dir', bytes: 0 });
      for (const name of readdirSync(path)) visit(join(path, name), `${way}/${name}`);
    }
    // Sockets and pipes of programs that ended can't be copied.
  };
  visit(root, '');
  return shape;
}

const isSameShape = (one: Shape, other: Shape | undefined) =>
  one.size === other?.size &&
  [...one].every(([way, { kind, bytes }]) => other.get(way)?.kind === kind && other.get(way)?.bytes === bytes);

function isTooLarge(shapes: readonly Shape[]): boolean {
  const entries = shapes.flatMap((shape) => [...shape.values()]);
  const bytes = entries.reduce((sum, entry) => sum + entry.bytes, 0);
  return entries.length > COPY_FALLBACK_MAX_ENTRIES || bytes > COPY_FALLBACK_MAX_BYTES;
}
