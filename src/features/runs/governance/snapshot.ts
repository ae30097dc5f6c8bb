// Remembers the files of a run's folder as they were before a step, so that what the step changed can be taken back. Nothing
// here ever fails a step. Employees can write into that folder, also into these notes: no link in it is followed.

import { constants } from 'node:fs';
import { access, copyFile, mkdir, readdir, rm, rmdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { sha256Hex } from '../../../base/digest.ts';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { mapLimit } from '../../../base/mapLimit.ts';
import { GOVERNANCE_DIR } from '../../tasks/runFiles/runFolder.ts';
import { changesSince, type FileChanges, type FileFacts, type FileList, listFiles } from './fileChanges.ts';
import { SNAPSHOT_MAX_FILE_BYTES, SNAPSHOT_MAX_TOTAL_BYTES } from './limits.ts';
import { ownPlace, relativeToRoot } from './places.ts';

const COPIES_AT_ONCE = 16;

export interface PreSnapshot {
  readonly nodeId: string;
  readonly attempt: number;
  /** Milliseconds since 1970. */
  readonly takenAt: number;
  readonly root: string;
  /** Of this attempt. */
  readonly dir: string;
  readonly before: FileList;
  readonly copied: ReadonlySet<string>;
  readonly unrestorable: readonly Unrestorable[];
}

export interface Unrestorable {
  readonly path: string;
  /** "total_cap" also where no copy could be made. */
  readonly reason: 'too_large' | 'total_cap' | 'outside_root';
}

export interface Manifest extends FileChanges {
  /** Where it lies, with the copies beside it. */
  readonly file: string;
  readonly nodeId: string;
  readonly attempt: number;
  readonly takenAt: number;
  /** Changed meanwhile, perhaps by a step that ran at the same time. */
  readonly unattributed: readonly string[];
  readonly unrestorable: readonly Unrestorable[];
  /** How the step left the files that it made or changed. */
  readonly after: Readonly<Record<string, FileFacts>>;
  /** The times of the files that it changed or deleted. */
  readonly times: Readonly<Record<string, number>>;
}

interface SnapshotLimits {
  readonly now?: () => number;
  readonly maxFileBytes?: number;
  readonly maxTotalBytes?: number;
}

/** Ids may hold anything, names of folders may not. */
const nodeSegment = (nodeId: string): string =>
  /^[\w.-]{1,40}$/.test(nodeId) && !/^\.+$/.test(nodeId)
    ? nodeId
    : `${nodeId.replaceAll(/[^\w.-]/g, '_').slice(0, 40)}_${sha256Hex(nodeId).slice(0, 8)}`;

/** Nothing when a link stands in its way. */
const manifestFile = (root: string, nodeId: string, attempt: number): string | undefined =>
  ownPlace(root, `${GOVERNANCE_DIR}/snapshots/${nodeSegment(nodeId)}/${attempt}/manifest.json`);

/** Nothing where none can be taken. */
export async function takeSnapshot(
  root: string,
  nodeId: string,
  attempt: number,
  {
    now = Date.now,
    maxFileBytes = SNAPSHOT_MAX_FILE_BYTES,
    maxTotalBytes = SNAPSHOT_MAX_TOTAL_BYTES,
  }: SnapshotLimits = {},
): Promise<PreSnapshot | undefined> {
  try {
    const taken = { nodeId, attempt, takenAt: now(), root };
    const before = await listFiles(root);
    const manifest = manifestFile(root, nodeId, attempt);
    if (manifest === undefined) return undefined;
    const dir = dirname(manifest);
    await rm(dir, { recursive: true, force: true });
    let total = 0;
    const [unrestorable, toCopy]: [Unrestorable[], string[]] = [[], []];
    for (const [path, { size }] of before.files) {
      if (size > maxFileBytes) unrestorable.push({ path, reason: 'too_large' });
      else if (total + size > maxTotalBytes) unrestorable.push({ path, reason: 'total_cap' });
      else {
        total += size;
        toCopy.push(path);
      }
    }
    const pre = join(dir, 'pre');
    for (const folder of new Set(toCopy.map((path) => dirname(join(pre, path)))))
      await mkdir(folder, { recursive: true });
    const copied = await mapLimit(toCopy, COPIES_AT_ONCE, (path) => isCopied(join(root, path), join(pre, path)));
    const failed = toCopy.filter((_, at) => !copied[at]).map((path) => ({ path, reason: 'total_cap' }) as const);
    return {
      ...{ ...taken, dir, before, unrestorable: [...unrestorable, ...failed] },
      copied: new Set(toCopy.filter((_, at) => copied[at])),
    };
  } catch {
    return undefined;
  }
}

/** Without copying where the disk can do that. */
const isCopied = (from: string, to: string): Promise<boolean> =>
  copyFile(from, to, constants.COPYFILE_FICLONE).then(
    () => true,
    () => false,
  );

export interface FinishOptions {
  /** By the tool calls of the step, as they named them. */
  readonly written: readonly string[];
  /** Another step ran meanwhile: only what this one's tools wrote counts as its own. */
  readonly overlapped: boolean;
  /** The step goes on, and may change more. */
  readonly keepsCopies?: boolean;
}

/** Says what the step changed, and keeps only the copies that taking it back needs. */
export async function finishSnapshot(
  pre: PreSnapshot,
  { keepsCopies = false, overlapped, written }: FinishOptions,
): Promise<Manifest | undefined> {
  const { before, nodeId, attempt, takenAt, root } = pre;
  try {
    await access(root);
    const file = manifestFile(root, nodeId, attempt);
    if (file === undefined) return undefined;
    const places = written.map((path) => relativeToRoot(root, path));
    const ownPaths = new Set(places);
    const outside = new Set(written.filter((path, at) => path.trim() !== '' && places[at] === undefined));
    const { now, ...changes } = await changesSince(root, before);
    const isOwn = (path: string) => !overlapped || ownPaths.has(path);
    const own = {
      created: changes.created.filter(isOwn),
      modified: changes.modified.filter(isOwn),
      deleted: changes.deleted.filter(isOwn),
    };
    const replaced = new Set([...own.modified, ...own.deleted]);
    const manifest: Omit<Manifest, 'file'> = {
      ...{ nodeId, attempt, takenAt, ...own },
      unattributed: Object.values(changes)
        .flat()
        .filter((path) => !isOwn(path))
        .toSorted(),
      unrestorable: [
        ...pre.unrestorable.filter(({ path }) => replaced.has(path)),
        ...[...outside].map((path) => ({ path, reason: 'outside_root' }) as const),
      ],
      after: factsIn(now, [...own.created, ...own.modified]),
      times: Object.fromEntries([...replaced].map((path) => [path, before.files.get(path)?.mtimeMs ?? takenAt])),
    };
    await writeFileAtomic(file, JSON.stringify({ ...manifest, root }, undefined, 2));
    if (!keepsCopies) await prune(pre, replaced).catch(() => {}); // only space is lost
    return { ...manifest, file };
  } catch {
    return undefined;
  }
}

const factsIn = ({ files }: FileList, paths: readonly string[]): Record<string, FileFacts> =>
  Object.fromEntries(paths.flatMap((path) => (files.has(path) ? [[path, files.get(path) as FileFacts]] : [])));

async function prune({ attempt, copied, dir }: PreSnapshot, kept: ReadonlySet<string>): Promise<void> {
  const pre = join(dir, 'pre');
  const needless = [...copied].filter((path) => !kept.has(path));
  await mapLimit(needless, COPIES_AT_ONCE, async (path) => {
    const copy = ownPlace(dir, `pre/${path}`);
    if (copy !== undefined) await rm(copy, { force: true });
  });
  const folders = new Set(needless.flatMap(foldersAbove));
  // The deepest first; those that hold something stay.
  for (const folder of [...folders].toSorted().toReversed()) await rmdir(join(pre, folder)).catch(() => {});
  for (const name of await readdir(dirname(dir))) {
    if (/^\d+$/.test(name) && Number(name) < attempt) await rm(join(dirname(dir), name), { recursive: true });
  }
}

const foldersAbove = (path: string): readonly string[] =>
  path.split('/').map((_, depth, parts) => parts.slice(0, depth).join('/'));
