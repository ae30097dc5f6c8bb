// Unpacks the archive of a whole runtime into an empty folder. Every path is judged before anything of it is written, and at
// the end each file has the size that the archive declared.

import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { link, lstat, mkdir, realpath, symlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGunzip, createZstdDecompress } from 'node:zlib';
import { Parser, type ReadEntry } from 'tar';
import { isSha256 } from '../../../base/digest.ts';
import {
  type ArchiveLimits,
  assertLinksInside,
  createTarEntryGuard,
  extractTarSafely,
  type TarEntry,
} from '../../../base/files/archive.ts';
import { metered } from '../../../base/files/metered.ts';
import { record, text } from '../../../base/loose.ts';
import { mapLimit } from '../../../base/mapLimit.ts';
import { t } from '../../../base/texts/translate.ts';
import { entryPath, validateArchivePath } from './archivePaths.ts';
import { isCount, MOST_ARCHIVE_BYTES, MOST_ENTRIES } from './deltaIndex.ts';
import { extractWithNativeTar, nativeTarPath } from './nativeTar.ts';

const CHECKED_AT_ONCE = 16;
const MEBIBYTE = 1024 * 1024;
/** Small pieces would take several times as long. */
const IN_PIECES = { chunkSize: MEBIBYTE, highWaterMark: MEBIBYTE };

/** The same archive, compressed further. */
export interface ZstdTransport {
  readonly archive: 'tar.zst';
  readonly url: string;
  /** Of the compressed file. */
  readonly sha256: string;
  readonly size: number;
  /** Digest of the usual archive. */
  readonly canonicalSha256: string;
  /**
   * Digest and size of the plain tar inside; tarStreams holds the decompressed bytes to both.
   */
  readonly tarSha256: string;
  readonly tarSize: number;
}

export interface ArchiveFile {
  readonly path: string;
  readonly size: number;
  /**
   * The announced size of all files together, from which the limits for unpacking follow.
   */
  readonly unpackedBytes: number;
  /** Absent for the usual archive. */
  readonly transport?: ZstdTransport;
}

export interface UnpackOptions {
  readonly signal: AbortSignal;
  readonly platform: string;
  /**
   * The number of files grows as the own reader meets them; with the system's tar it is complete
   * from the start, because the headers were read before.
   */
  readonly progress: (bytesRead: number, files: number) => void;
  readonly findTar?: typeof nativeTarPath;
}

/**
 * The target of a hard link is counted from the top of the archive, that of a symbolic link from
 * the folder that the link is in.
 */
interface CollectedLink {
  readonly path: string;
  readonly target: string;
  readonly hard: boolean;
}

/**
 * The canonicalSha256 must equal the entry's digest, which ties this transport to that one
 * archive. The tar may be larger than its files, because tar adds a header to each entry and pads
 * the contents.
 */
export function validZstdTransport(
  value: unknown,
  entry: { readonly sha256: string; readonly unpackedBytes: number },
): value is ZstdTransport {
  const { archive, url, sha256, size, canonicalSha256, tarSha256, tarSize } = record(value);
  return (
    archive === 'tar.zst' &&
    text(url) !== '' &&
    canonicalSha256 === entry.sha256 &&
    [sha256, tarSha256].every(isSha256) &&
    isCount(size, 1, MOST_ARCHIVE_BYTES) &&
    isCount(tarSize, 1, entry.unpackedBytes + 512 * MEBIBYTE)
  );
}

/**
 * One mebibyte is left over the announced size, both for a single file and for the total.
 */
export const runtimeArchiveLimits = (unpackedBytes: number): ArchiveLimits => ({
  maxEntries: MOST_ENTRIES,
  maxFileBytes: unpackedBytes + MEBIBYTE,
  maxTotalBytes: unpackedBytes + MEBIBYTE,
});

/** The system's own tar, where it is known to work, is several times as fast. */
export async function unpackRuntime(archive: ArchiveFile, destination: string, options: UnpackOptions): Promise<void> {
  const { findTar = nativeTarPath, platform, progress, signal } = options;
  const tar = await findTar(platform);
  const sizes = new Map<string, number>();
  const links: CollectedLink[] = [];
  // Both ways of unpacking use this judgement, and it also collects what the later steps need: the
  // sizes of files and the list of links. The result says whether the own reader may write the
  // entry now. Links give false, since makeLinks creates them afterwards, and so does the top
  // folder, which exists already.
  const judge = (path: string, { type, size = 0, linkpath = '' }: TarEntry) => {
    if (signal.aborted || !validateArchivePath(path, type, linkpath)) {
      throw new Error(t('运行时归档包含不安全或异常条目：{path}', { path }));
    }
    const place = entryPath(path);
    if (type === 'SymbolicLink' || type === 'Link') {
      links.push({ path: place, target: linkpath, hard: type === 'Link' });
      return false;
    }
    // Directories have no size to check. If a path comes twice, the later size counts, as the
    // later file would replace the earlier one.
    if (type !== 'Directory') sizes.set(place, size);
    return place !== '';
  };
  const limits = runtimeArchiveLimits(archive.unpackedBytes);
  const report = (bytes: number) => progress(bytes, sizes.size);
  if (tar) {
    // The system's tar can't ask judge about each entry, so the whole archive is read once
    // beforehand, without writing anything. A bad entry at the very end thus still leaves the
    // destination empty.
    await readHeaders(archive, { signal, limits, judge });
    await extractWithNativeTar(tar, archive.path, destination, signal, archive.transport, report);
  } else {
    const streams = tarStreams(archive, report);
    await extractTarSafely(streams, { cwd: destination, strict: true, signal, links: 'inside', limits, filter: judge });
    await makeLinks(destination, links);
  }
  // Needs all links in place: each may look harmless by its text and yet lead out by way of
  // another.
  assertLinksInside(destination);
  await verifyExtractedRuntimeFiles(destination, sizes, signal);
}

/** The bytes of the plain tar; those of a further compressed one must be the promised ones. */
function tarStreams({ path, transport }: ArchiveFile, progress: (bytes: number) => void) {
  // Progress is measured here, before decompression, so it can be compared with the size of the
  // archive file.
  const compressed = [createReadStream(path, IN_PIECES), metered(progress)];
  if (!transport) return [...compressed, createGunzip(IN_PIECES)];
  const { tarSha256, tarSize } = transport;
  const hash = createHash('sha256');
  const checked = metered((bytes, chunk) => {
    // Stops as soon as there is too much, instead of decompressing to the end only to find a wrong
    // digest.
    if (bytes > tarSize) throw new Error(t('运行时归档展开大小超出清单'));
    hash.update(chunk);
  });
  // The digest is known only when the last byte has passed. An error given to done fails the whole
  // pipeline.
  checked._flush = (done) => {
    done(hash.digest('hex') === tarSha256 ? null : new Error(t('运行时归档内容与清单不符')));
  };
  return [...compressed, createZstdDecompress(IN_PIECES), checked];
}

interface HeaderReading {
  readonly signal: AbortSignal;
  readonly limits: ArchiveLimits;
  readonly judge: (path: string, entry: TarEntry) => boolean;
}

/**
 * Reads through the archive only to judge its entries. An error in the parser's callback is kept
 * in failure, and thrown from the stream before the parser or after the pipeline has ended.
 */
async function readHeaders(archive: ArchiveFile, { signal, limits, judge }: HeaderReading): Promise<void> {
  const isWanted = createTarEntryGuard({ links: 'inside', limits });
  let failure: unknown;
  const parser = new Parser({
    strict: true,
    onReadEntry: (entry: ReadEntry) => {
      try {
        // After the first failure nothing more is judged, so that the first one is what gets
        // reported.
        if (!failure && isWanted(entry.path, entry as unknown as TarEntry))
          judge(entry.path, entry as unknown as TarEntry);
      } catch (error) {
        failure = error;
      }
      // The parser goes on to the next entry only when this one's content has been consumed, even
      // if nobody wants it.
      entry.resume();
    },
  });
  // Ends the reading at the next chunk after a failure, rather than at the end of a large archive.
  const headers = metered(() => {
    if (failure) throw failure;
  });
  await pipeline([...tarStreams(archive, () => {}), headers, parser as unknown as NodeJS.WritableStream], { signal });
  // A failure in the last chunk has no later chunk to bring it out.
  if (failure) throw failure;
}

/** Last, so that no file is written through one of them. */
async function makeLinks(destination: string, links: readonly CollectedLink[]): Promise<void> {
  const root = await realpath(destination);
  // While hard links are made, none of the archive's symbolic links exists yet, so a hard link's
  // target can't be reached through one.
  const hardFirst = [...links.filter(({ hard }) => hard), ...links.filter(({ hard }) => !hard)];
  for (const { path, target, hard } of hardFirst) {
    const place = join(root, path);
    const folder = dirname(place);
    await mkdir(folder, { recursive: true });
    // A difference means that some folder on the way is a symbolic link, so the new link would
    // land elsewhere. The root was resolved above, so a link in the path to the destination itself
    // doesn't count.
    if ((await realpath(folder)) !== folder) throw new Error(t('运行时归档包含不安全或异常条目：{path}', { path }));
    if (hard) await link(join(root, target), place);
    else await symlink(target, place);
  }
}

/** `expected`: each file's path below the directory, with its size. */
export async function verifyExtractedRuntimeFiles(
  directory: string,
  expected: ReadonlyMap<string, number>,
  signal: AbortSignal,
): Promise<void> {
  await mapLimit([...expected], CHECKED_AT_ONCE, async ([path, size]) => {
    signal.throwIfAborted();
    // Unlike stat, lstat doesn't follow links, so a link in the place of a file fails the check,
    // just like a missing file.
    const file = await lstat(join(directory, path)).catch(() => undefined);
    if (!file?.isFile() || file.size !== size) throw new Error(t('运行时文件缺失或不完整：{path}', { path }));
  });
}
