// What lies in a run's folder, and what has changed there since. Links aren't followed: they lead to files that belong to
// somebody else.

import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { GOVERNANCE_DIR } from '../../tasks/runFiles/runFolder.ts';

const MAX_LISTED_FILES = 20_000;
/** Programs make them anew. */
const REGENERABLE = /^\.|^(?:node_modules|__pycache__)$/;

export interface FileFacts {
  readonly size: number;
  readonly mtimeMs: number;
}

export interface FileList {
  /** By path within the folder, with forward slashes. */
  readonly files: ReadonlyMap<string, FileFacts>;
  /** False when there are more. */
  readonly isWhole: boolean;
}

export interface FileChanges {
  readonly created: readonly string[];
  readonly modified: readonly string[];
  readonly deleted: readonly string[];
}

/** Nothing for links and folders. */
export async function factsOfFile(path: string): Promise<FileFacts | undefined> {
  const found = await lstat(path).catch(() => undefined);
  return found?.isFile() ? { size: found.size, mtimeMs: found.mtimeMs } : undefined;
}

/** What can't be read counts as empty. */
export async function listFiles(root: string): Promise<FileList> {
  const files = new Map<string, FileFacts>();
  const walk = async (within: string): Promise<boolean> => {
    const entries = await readdir(join(root, within), { withFileTypes: true }).catch(() => []);
    const paths = entries.map(({ name }) => (within ? `${within}/${name}` : name));
    const facts = await Promise.all(
      entries.map((entry, at) => (entry.isFile() ? factsOfFile(join(root, paths[at] ?? '')) : undefined)),
    );
    for (const [at, entry] of entries.entries()) {
      const path = paths[at] ?? '';
      const file = facts[at];
      if (file) {
        if (files.size >= MAX_LISTED_FILES) return false;
        files.set(path, file);
      } else if (entry.isDirectory() && path !== GOVERNANCE_DIR && !REGENERABLE.test(entry.name)) {
        if (!(await walk(path))) return false;
      }
    }
    return true;
  };
  const isWhole = await walk('');
  return { files, isWhole };
}

export async function changesSince(root: string, before: FileList): Promise<FileChanges & { readonly now: FileList }> {
  const now = await listFiles(root);
  const isChanged = ([path, { size, mtimeMs }]: readonly [string, FileFacts]) => {
    const old = before.files.get(path);
    return old !== undefined && (old.size !== size || old.mtimeMs !== mtimeMs);
  };
  const missing = [...before.files.keys()].filter((path) => !now.files.has(path));
  // A list that isn't whole may lack files that are still there.
  const isGone = await Promise.all(
    missing.map(async (path) => now.isWhole || (await factsOfFile(join(root, path))) === undefined),
  );
  return {
    now,
    created: before.isWhole ? [...now.files.keys()].filter((path) => !before.files.has(path)).toSorted() : [],
    modified: [...now.files]
      .filter(isChanged)
      .map(([path]) => path)
      .toSorted(),
    deleted: missing.filter((_, at) => isGone[at]).toSorted(),
  };
}
