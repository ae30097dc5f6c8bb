// Makes the new runtime from the installed one and the files that changed. Each file of the result is checked by its digest,
// wherever it came from; the installed runtime stays as it is.

import { constants, createReadStream } from 'node:fs';
import { chmod, copyFile, lstat, mkdir, realpath, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { createGunzip } from 'node:zlib';
import { sha256OfFile } from '../../../base/digest.ts';
import { extractTarSafely } from '../../../base/files/archive.ts';
import { isPathInside } from '../../../base/files/insideRoot.ts';
import { metered } from '../../../base/files/metered.ts';
import { t } from '../../../base/texts/translate.ts';
import { entryPath } from './archivePaths.ts';
import type { DeltaFile, DeltaIndex } from './deltaIndex.ts';

const COPIED_AT_ONCE = 4;

/**
 * Files taken from the installed runtime are left out: the archive has to bring exactly the
 * others.
 */
const changedFiles = ({ files }: DeltaIndex) =>
  files.filter((entry): entry is DeltaFile => entry.type === 'file' && !entry.fromBase);

/** `patch` is an empty folder. Progress: bytes read of the archive. */
export async function unpackDelta(
  archive: string,
  patch: string,
  index: DeltaIndex,
  signal: AbortSignal,
  progress: (bytesRead: number) => void,
): Promise<void> {
  // The empty path stands for the archive's own root, which the index needn't list.
  const folders = new Set(index.files.filter(({ type }) => type === 'directory').map(({ path }) => path)).add('');
  const awaited = new Map(changedFiles(index).map((file) => [file.path, file.size]));
  const most = [...awaited.values()].reduce((sum, size) => sum + size, 0);
  // Deleting on a match makes each entry good for one use: a second one with the same path is
  // refused like an unknown one. A file must also have the size that the index gives.
  const isExpected = (path: string, type: string, size: number) => {
    if (type === 'Directory') return size === 0 && folders.delete(path);
    return ['File', 'OldFile'].includes(type) && awaited.get(path) === size && awaited.delete(path);
  };
  // The limits come from the index: with changed files of 10 and 30 bytes, no file and no total
  // may exceed 40. The one entry more is for the root.
  await extractTarSafely([createReadStream(archive), metered(progress), createGunzip()], {
    cwd: patch,
    strict: true,
    signal,
    limits: { maxEntries: index.files.length + 1, maxFileBytes: most, maxTotalBytes: most },
    // Throws for what is unexpected instead of skipping it, so that one odd entry ends the
    // unpacking. Only the root is skipped, since the patch folder exists already.
    filter: (path, { type, size = 0 }) => {
      const place = entryPath(path);
      if (signal.aborted || !isExpected(place, type, size)) throw new Error(t('增量归档含异常条目：{path}', { path }));
      return place !== '';
    },
  });
  // What is still awaited never came. Folders that didn't come are no failure, as assembleDelta
  // makes them from the index.
  const [missing] = awaited.keys();
  if (missing !== undefined) throw new Error(t('增量缺少文件：{p0}', { p0: missing }));
}

/** `destination` is an empty folder. */
export async function assembleDelta(
  base: string,
  patch: string,
  destination: string,
  { files }: DeltaIndex,
  signal: AbortSignal,
  progress: (done: number, total: number, fromBase: boolean) => void,
): Promise<void> {
  // Resolved once, so that the later comparisons with isPathInside hold even when a folder above
  // is itself a link.
  const [realBase, realPatch, target] = await Promise.all([realpath(base), realpath(patch), realpath(destination)]);
  // A parent's path is shorter than those of its children, so parents come first here and last
  // when the order is reversed for the modes.
  const folders = files.filter(({ type }) => type === 'directory').sort((a, b) => a.path.length - b.path.length);
  for (const { path } of folders) {
    signal.throwIfAborted();
    await mkdir(join(target, path), { recursive: true });
  }

  const regular = files.filter((entry) => entry.type === 'file');
  let done = 0;
  // Ten files go in groups of 4, 4 and 2.
  for (let at = 0; at < regular.length; at += COPIED_AT_ONCE) {
    const group = regular.slice(at, at + COPIED_AT_ONCE).map(async (file) => {
      signal.throwIfAborted();
      await place(file, file.fromBase ? realBase : realPatch, target, signal);
      progress(++done, regular.length, file.fromBase);
    });
    // Waits for the whole group even after a failure; otherwise copies could still be writing into
    // the folder while the caller removes it.
    const failure = (await Promise.allSettled(group)).find((end) => end.status === 'rejected');
    if (failure) throw failure.reason;
  }

  const links = files.filter((entry) => entry.type === 'symlink');
  for (const { path, target: leadsTo } of links) await symlink(leadsTo, join(target, path));
  // Checked only once all links exist, since one may lead through another. A link that leads
  // nowhere is refused like one that leads outside.
  for (const { path } of links) {
    const end = await realpath(join(target, path)).catch(() => undefined);
    if (end === undefined || !isPathInside(target, end)) throw new Error(t('增量链接越界'));
  }
  if (process.platform === 'win32') return;
  // Modes come last and from the deepest folder up: a folder without write permission would take
  // no more files, and one without search permission would bar the way to those inside.
  for (const { path, mode } of folders.reverse()) await chmod(join(target, path), mode);
}

async function place({ path, sha256, size, mode }: DeltaFile, root: string, target: string, signal: AbortSignal) {
  // lstat refuses a link in place of the file, and realpath notices when a folder on the way leads
  // out of the root.
  const source = join(root, path);
  const found = await lstat(source).catch(() => undefined);
  const isSound = found?.isFile() && found.size === size && isPathInside(root, await realpath(source));
  if (!isSound) throw new Error(t('本地复用文件无效：{p0}', { p0: path }));
  const copy = join(target, path);
  // Shares the blocks with the source where the file system can, and copies them otherwise; a
  // later change to one doesn't reach the other. The digest is taken of the copy, so it covers the
  // source and the copying at once.
  await copyFile(source, copy, constants.COPYFILE_FICLONE);
  if ((await sha256OfFile(copy, signal)) !== sha256) throw new Error(t('增量文件校验失败：{p0}', { p0: path }));
  if (process.platform !== 'win32') await chmod(copy, mode);
}
