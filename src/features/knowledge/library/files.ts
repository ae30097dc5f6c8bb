// Files of the knowledge folder. Nothing here holds up the application, however many there are.

import { createHash } from 'node:crypto';
import { constants, createReadStream } from 'node:fs';
import { copyFile, mkdir, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { extname, join, relative } from 'node:path';
import { safeFileName } from '../../../base/files/fileName.ts';
import { mapLimit } from '../../../base/mapLimit.ts';

const BLOCK_BYTES = 1024 * 1024;
const MOST_LEVELS_BELOW = 4;
const AT_ONCE = 16;

export const IMAGE_EXTS: readonly string[] = ['.png', '.jpg', '.jpeg', '.gif', '.webp', '.bmp', '.svg'];

export const extOf = (name: string): string => extname(name).toLowerCase();
export const isImage = (name: string): boolean => IMAGE_EXTS.includes(extOf(name));

export async function sha1File(path: string): Promise<string> {
  const hash = createHash('sha1');
  for await (const block of createReadStream(path, { highWaterMark: BLOCK_BYTES })) hash.update(block);
  return hash.digest('hex');
}

export interface FoundFile {
  /** Relative to the root. */
  readonly file: string;
  readonly size: number;
  readonly mtimeMs: number;
}

/** All files of one of the root's folders, not those of hidden folders, nor what Office keeps while a file is open. */
export async function walkFiles(root: string, folder: string): Promise<readonly FoundFile[]> {
  const paths: string[] = [];
  const visit = async (at: string, level: number): Promise<void> => {
    // The folder itself must be there: else all its files would seem to be gone.
    const entries = await readdir(at, { withFileTypes: true }).catch((error) => {
      if (level === 0) throw error;
      return [];
    });
    const shown = entries.filter(({ name }) => !name.startsWith('.') && !name.startsWith('~$'));
    paths.push(...shown.filter((entry) => entry.isFile()).map(({ name }) => join(at, name)));
    if (level === MOST_LEVELS_BELOW) return;
    for (const entry of shown) if (entry.isDirectory()) await visit(join(at, entry.name), level + 1);
  };
  await visit(join(root, folder), 0);
  const found = await mapLimit(paths, AT_ONCE, async (path) => {
    const file = await stat(path).catch(() => undefined);
    return file && { file: relative(root, path), size: file.size, mtimeMs: file.mtimeMs };
  });
  return found.filter((file) => file !== undefined);
}

/** Puts a file there under the first free name: "report.pdf", "report (2).pdf" and so on. Gives its path. */
async function underFreeName(folder: string, name: string, put: (path: string) => Promise<void>): Promise<string> {
  await mkdir(folder, { recursive: true });
  const safe = safeFileName(name);
  const ending = extname(safe);
  const stem = safe.slice(0, safe.length - ending.length);
  for (let count = 1; ; count++) {
    const path = join(folder, count === 1 ? safe : `${stem} (${count})${ending}`);
    try {
      await put(path);
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

export const copyInto = (folder: string, name: string, source: string): Promise<string> =>
  underFreeName(folder, name, (path) => copyFile(source, path, constants.COPYFILE_EXCL));

export const writeInto = (folder: string, name: string, content: Uint8Array): Promise<string> =>
  underFreeName(folder, name, (path) => replacing(path, () => writeFile(path, content)));

export const renameWithin = (folder: string, name: string, source: string): Promise<string> =>
  underFreeName(folder, name, (path) => replacing(path, () => rename(source, path)));

/** Takes a free name with an empty file, for work that would replace what lies there. A failure leaves nothing. */
async function replacing(path: string, work: () => Promise<void>): Promise<void> {
  await writeFile(path, '', { flag: 'wx' });
  try {
    await work();
  } catch (error) {
    await rm(path, { force: true }).catch(() => {});
    throw error;
  }
}
