// Lists what lies in a run's folder, again and again while somebody looks at the run: a folder that hasn't changed since is
// not read twice.

import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { BoundedMap } from '../../../base/boundedMap.ts';

interface Entry {
  readonly path: string;
  readonly isFolder: boolean;
  readonly size: number;
}

const KNOWN_FOLDERS = 2000;
const DEEPEST = 4;
/** A file that comes within the same tick of the disk's clock leaves the folder's time as it was. */
const DIR_MTIME_SETTLE_MS = 2000;

export class FolderListing {
  readonly #known = new BoundedMap<string, { readonly mtimeMs: number; readonly entries: readonly Entry[] }>(
    KNOWN_FOLDERS,
  );

  /** The sizes by path. Hidden files are left out, links to folders aren't followed. */
  async filesBelow(folder: string, maxFiles: number): Promise<ReadonlyMap<string, number>> {
    const files = new Map<string, number>();
    const walk = async (path: string, depth: number) => {
      for (const entry of await this.#entriesOf(path)) {
        if (files.size >= maxFiles) return;
        if (!entry.isFolder) files.set(entry.path, entry.size);
        else if (depth < DEEPEST) await walk(entry.path, depth + 1);
      }
    };
    await walk(folder, 0);
    return files;
  }

  async #entriesOf(folder: string): Promise<readonly Entry[]> {
    const mtimeMs = (await stat(folder).catch(() => undefined))?.mtimeMs;
    if (mtimeMs === undefined) return [];
    const known = this.#known.get(folder);
    if (known?.mtimeMs === mtimeMs) return known.entries;
    const entries = await readEntries(folder);
    if (Date.now() - mtimeMs > DIR_MTIME_SETTLE_MS) this.#known.set(folder, { mtimeMs, entries });
    return entries;
  }
}

async function readEntries(folder: string): Promise<readonly Entry[]> {
  const found = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const entries = await Promise.all(
    found
      .filter(({ name }) => !name.startsWith('.'))
      .map(async (entry): Promise<Entry | undefined> => {
        const path = join(folder, entry.name);
        if (entry.isDirectory()) return { path, isFolder: true, size: 0 };
        const file = await stat(path).catch(() => undefined);
        return file?.isFile() ? { path, isFolder: false, size: file.size } : undefined;
      }),
  );
  return entries.filter((entry) => entry !== undefined);
}
