// Brings the files of a runtime into a new folder beside the others, in the shortest way that works: only what has changed, the
// smaller form of its archive, or the usual one. What was downloaded before the connection broke stays and is used.

import { statSync } from 'node:fs';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { sha256OfFile } from '../../../base/digest.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { downloadWhole } from '../../../base/files/download.ts';
import { assertRoomFor } from '../../../base/files/freeSpace.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import { type ActiveRuntime, newManagedName, partialName } from './activation.ts';
import { type ArchiveFile, unpackRuntime } from './archive.ts';
import { assembleDelta, unpackDelta } from './delta.ts';
import { type DeltaRecord, validateDeltaIndex } from './deltaIndex.ts';
import { codeOf, LOCKED_CODES, locally, RuntimeFailure, runtimeFailureKind } from './failures.ts';
import { type FeedConnection, feedFetch, type RuntimeEntry } from './feed.ts';

const REPORT_EVERY_MS = 150;
const LONGEST_SILENCE_MS = 120_000;
/** This computer can't take the files, whatever form they come in. */
const DISK_CODES: readonly string[] = [...LOCKED_CODES, 'ENOSPC', 'EROFS', 'EDQUOT'];

export interface BringNeeds {
  readonly manifestUrl: string;
  readonly connection: FeedConnection;
  /** The folder of runtimes. */
  readonly root: string;
  readonly platform: string;
  readonly log: Log;
  readonly signal: AbortSignal;
  readonly onDownload: (bytes: number, size: number) => void;
  readonly onStage: (detail: string, done: number, total: number, files: number) => void;
}

export interface WantedFiles {
  readonly entry: RuntimeEntry;
  readonly version: string;
  /** What is the same in both may be copied from it. */
  readonly base?: ActiveRuntime | undefined;
}

type Way = (directory: string) => Promise<void>;

/** What an earlier attempt may have downloaded of it. */
export const downloadsOf = ({ delta, sha256, transport }: RuntimeEntry): readonly string[] =>
  [sha256, transport?.sha256, delta?.sha256, delta?.index.sha256].filter((one) => one !== undefined).map(partialName);

/** Gives the name of the new folder. */
export function bringRuntime(wanted: WantedFiles, needs: BringNeeds): Promise<string> {
  const { base, entry } = wanted;
  const { delta, sha256, size, transport, unpackedBytes, url } = entry;
  const fits = delta?.baseSha256 === base?.installed.sha256 && delta?.baseVersion === base?.installed.version;
  const ways: Way[] = [];
  if (delta && base && fits) ways.push((directory) => update(directory, wanted, { delta, base }, needs));
  if (transport) {
    ways.push(async (directory) => {
      const path = await download(transport, needs, unpackedBytes);
      await unpack({ path, size: transport.size, unpackedBytes, transport }, directory, needs);
    });
  }
  ways.push(async (directory) => {
    const path = await download({ url, sha256, size }, needs, unpackedBytes);
    await unpack({ path, size, unpackedBytes }, directory, needs);
  });
  return firstThatWorks(sha256, ways, needs);
}

/** Each has a folder of its own: what one has begun to write may still be on its way to the disk. */
async function firstThatWorks(sha256: string, [way, ...others]: readonly Way[], needs: BringNeeds): Promise<string> {
  const { log, root, signal } = needs;
  const name = newManagedName(sha256);
  try {
    await way?.(join(root, name));
    return name;
  } catch (error) {
    await dropRuntime(root, name);
    const isFinal = signal.aborted || runtimeFailureKind(error) === 'network' || DISK_CODES.includes(codeOf(error));
    if (others.length === 0 || isFinal) throw error;
    log.warn('runtime', '这种形式的运行时不可用，改用下一种', { message: messageOf(error) });
    return firstThatWorks(sha256, others, needs);
  }
}

export async function dropRuntime(root: string, name: string): Promise<void> {
  // The next attempt clears away what is left.
  await rm(join(root, name), { recursive: true, force: true, maxRetries: 3, retryDelay: 100 }).catch(() => {});
}

async function update(
  directory: string,
  { entry, version }: WantedFiles,
  { delta, base }: { readonly delta: DeltaRecord; readonly base: ActiveRuntime },
  needs: BringNeeds,
): Promise<void> {
  const { onStage, platform, root, signal } = needs;
  const patchName = newManagedName(delta.sha256);
  const patch = join(root, patchName);
  try {
    const indexFile = await download(delta.index, needs);
    const expected = { platform, version, targetSha256: entry.sha256, unpackedBytes: entry.unpackedBytes };
    const index = validateDeltaIndex(JSON.parse(await readFile(indexFile, 'utf8')), expected, delta);
    const archive = await download(delta, needs, delta.unpackedBytes + entry.unpackedBytes);
    await Promise.all([mkdir(patch), mkdir(directory)]);
    const unpacking = t('正在解压更新的文件');
    await unpackDelta(archive, patch, index, signal, (bytes) => onStage(unpacking, bytes, delta.size, 0));
    const placing = t('正在组装运行时');
    await assembleDelta(join(root, base.directory), patch, directory, index, signal, (done, total) =>
      onStage(placing, done, total, done),
    );
  } finally {
    await dropRuntime(root, patchName);
  }
}

async function unpack(archive: ArchiveFile, directory: string, { onStage, platform, signal }: BringNeeds) {
  const detail = t('正在解压运行时');
  const progress = (bytes: number, files: number) => onStage(detail, bytes, archive.size, files);
  onStage(detail, 0, archive.size, 0);
  await locally(mkdir(directory).then(() => unpackRuntime(archive, directory, { signal, platform, progress })));
}

interface Offered {
  readonly url: string;
  readonly sha256: string;
  readonly size: number;
}

/** Gives the file, whole and with the right digest. `thenBytes` have to fit beside it. */
async function download({ url, sha256, size }: Offered, needs: BringNeeds, thenBytes = 0): Promise<string> {
  const { connection, manifestUrl, onDownload, root, signal } = needs;
  const file = join(root, partialName(sha256));
  const held = () => Math.min(statSync(file, { throwIfNoEntry: false })?.size ?? 0, size);
  let reportedAt = Number.NEGATIVE_INFINITY;
  const onProgress = (bytes: number) => {
    if (bytes < size && performance.now() - reportedAt < REPORT_EVERY_MS) return;
    reportedAt = performance.now();
    onDownload(bytes, size);
  };
  await assertRoomFor(size - held() + thenBytes, root);
  onDownload(held(), size);
  const address = URL.parse(url, manifestUrl)?.href ?? '';
  const isWhole = async () => (await sha256OfFile(file, signal)) === sha256;
  const options = { fetch: feedFetch(connection), signal, onProgress, timeoutMs: LONGEST_SILENCE_MS };
  const isSound = await downloadWhole(address, file, { size, isWhole }, options).catch((error) => {
    onDownload(held(), size);
    throw judged(error);
  });
  if (isSound) return file;
  throw notAsPromised();
}

/** Whoever sends something else than promised may send the right thing the next time. */
function judged(error: unknown): unknown {
  const isWithoutCause = runtimeFailureKind(error) === 'permanent' && codeOf(error) === '';
  const isPlain = error instanceof Error && error.constructor === Error && error.cause === undefined;
  return isWithoutCause && isPlain ? notAsPromised(error) : error;
}

const notAsPromised = (cause?: Error) => new RuntimeFailure('integrity', t('下载的运行时文件校验失败，请重试'), cause);
