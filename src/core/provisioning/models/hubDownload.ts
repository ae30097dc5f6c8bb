// Downloads a model from a hub into the layout of its cache. What is there and sound stays, a broken file goes on where it
// ended, and the model counts as present only when all of it is proven.

import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { renameWithRetry, writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { downloadWhole } from '../../../base/files/download.ts';
import { assertRoomFor } from '../../../base/files/freeSpace.ts';
import { t } from '../../../base/texts/translate.ts';
import { repositoryDir, revisionFile, snapshotDir, unfinishedFile } from './folders.ts';
import { type HubFile, type HubModel, type HubQuestion, hubSnapshot } from './hubListing.ts';

const BLOCK_BYTES = 1024 * 1024;
const BETWEEN_REPORTS_MS = 1000;
const READABLE_BY_ALL = 0o644;

export interface HubDownloadOptions extends HubQuestion {
  readonly onProgress?: (bytes: number, totalBytes: number) => void;
}

/** The folder with the files. `base` is one of `ModelFolders`. */
export async function downloadFromHub(
  hub: string,
  model: HubModel,
  base: string,
  options: HubDownloadOptions = {},
): Promise<string> {
  // Asked before anything is written: a listing that is refused leaves no folders behind.
  const { revision, files: listed } = await hubSnapshot(hub, model, options);
  const repository = repositoryDir(base, model.repoId);
  const folder = snapshotDir(repository, revision);
  await mkdir(folder, { recursive: true });
  // The largest comes last: whatever fails before has cost little.
  const files = listed.toSorted((a, b) => a.bytes - b.bytes);

  // A path that can't be looked up counts as 0 bytes held.
  const sizeOf = async (path: string) => (await stat(path).catch(() => undefined))?.size ?? 0;
  const missing = await Promise.all(
    files.map(async (file) => {
      // Either the finished file or its unfinished part may be there, so the larger of the two
      // counts. With 30 of 100 bytes held, 70 are missing. Only sizes matter here; digests are
      // compared in `fetchFile`. The floor of 0 keeps an overlong file from lowering what the
      // others need.
      const held = [join(folder, file.name), unfinishedFile(repository, digestOf(file))].map(sizeOf);
      return Math.max(0, file.bytes - Math.max(...(await Promise.all(held))));
    }),
  );
  await assertRoomFor(sum(missing), folder);

  const totalBytes = sum(files.map(({ bytes }) => bytes));
  let done = 0;
  let reportedAt = Number.NEGATIVE_INFINITY;
  // A report within a second of the last one is dropped unless it is due. A due one also restarts
  // that second.
  const report = (bytes: number, isDue: boolean) => {
    if (!isDue && performance.now() - reportedAt < BETWEEN_REPORTS_MS) return;
    reportedAt = performance.now();
    options.onProgress?.(bytes, totalBytes);
  };
  report(0, true);
  for (const file of files) {
    // `bytes` counts within this file, `done` covers those before it. With files of 10 and 90
    // bytes, 30 bytes into the second are reported as 40 of 100.
    await fetchFile(file, { folder, repository }, options, (bytes, isDue) => report(done + bytes, isDue));
    done += file.bytes;
    report(done, true);
  }
  // Written only after each file is in place, so a download that fails midway leaves the recorded
  // revision as it was.
  await writeFileAtomic(revisionFile(repository), revision, { mode: READABLE_BY_ALL });
  return folder;
}

async function fetchFile(
  file: HubFile,
  { folder, repository }: { readonly folder: string; readonly repository: string },
  { fetch, signal }: HubDownloadOptions,
  onProgress: (bytes: number, isDue: boolean) => void,
): Promise<void> {
  const target = join(folder, file.name);
  if (await isWhole(target, file, signal)) return;
  await rm(target, { recursive: true, force: true });
  // Named by digest, so a later attempt at the same content finds the part again, while changed
  // content starts a part of its own.
  const partial = unfinishedFile(repository, digestOf(file));
  await mkdir(dirname(partial), { recursive: true });
  const promised = { size: file.bytes, isWhole: () => isWhole(partial, file, signal) };
  const isSound = await downloadWhole(file.address, partial, promised, {
    signal,
    onResume: (bytes) => onProgress(bytes, true),
    onProgress: (bytes) => onProgress(bytes, false),
    ...(fetch && { fetch }),
  });
  if (!isSound) throw new CodedError('MODEL_FILE_DAMAGED', t('模型文件校验失败，请重试'));
  // Only here does a file get its name in the snapshot, after its size and digest were found
  // right.
  await renameWithRetry(partial, target);
}

const sum = (sizes: readonly number[]) => sizes.reduce((total, size) => total + size, 0);

const digestOf = ({ digest }: HubFile) => ('sha256' in digest ? digest.sha256 : digest.gitBlob);

/**
 * A missing path, a folder or a wrong size gives false before any hashing. An error while reading,
 * or an abort, is thrown instead.
 */
async function isWhole(path: string, file: HubFile, signal?: AbortSignal): Promise<boolean> {
  const { bytes, digest } = file;
  const found = await stat(path).catch(() => undefined);
  if (!found?.isFile() || found.size !== bytes) return false;
  // Git hashes a blob with a header before its content: for a file of 12 bytes, "blob 12" and a
  // zero byte. A plain SHA-1 of the content would never match.
  const hash = 'sha256' in digest ? createHash('sha256') : createHash('sha1').update(`blob ${bytes}\0`);
  for await (const block of createReadStream(path, { highWaterMark: BLOCK_BYTES, signal })) hash.update(block);
  return hash.digest('hex') === digestOf(file);
}
