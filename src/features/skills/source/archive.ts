// Fetches a source that is an archive, from the web or from this computer. It is searched before it is unpacked, and takes
// the place of the old copy only when it is whole.

import { createHash, randomInt } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, mkdtemp, open, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { withMirrorFallback } from '../../../base/codeHosts.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { extractZipSafely, LARGE_ARCHIVE_LIMITS } from '../../../base/files/archive.ts';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { replaceFolder } from '../../../base/files/replaceFolder.ts';
import type { Logger } from '../../../base/log/logger.ts';
import { t } from '../../../base/texts/translate.ts';
import { extractArchiveScanned } from '../archives/archiveScan.ts';
import { type ArchiveSource, collectArchive } from '../archives/collect.ts';
import { foldersAbove, pathsInTar } from '../archives/layout.ts';
import type { PreScan } from '../archives/treeScan.ts';
import { ARCHIVE_SYNCED_MARK } from '../library/cleaning.ts';
import type { ScanLog } from '../scanner/blocklist.ts';
import {
  type CachePlace,
  excludedBy,
  knownDigest,
  NEW_CACHE_WORD,
  noteSource,
  PRESCAN_ARCHIVE_MARKER,
  writeExcluded,
} from './cache.ts';
import { copyScanned, doctorLog, filesBelow, logPreScanHits } from './scannedCopy.ts';

/** The body may take as long as it likes. */
const HEAD_TIMEOUT_MS = 30_000;
/**
 * Longer error messages are cut to this many characters in the log.
 */
const ERROR_LENGTH = 200;
const ZIP_START = 'PK';

export interface FetchNeeds {
  readonly fetch: typeof fetch;
  readonly log: Pick<Logger, 'info' | 'warn'>;
}

/** True when the cache holds something new: an archive that hasn't changed isn't unpacked again. */
export async function fetchArchive(address: string, place: CachePlace, { fetch, log }: FetchNeeds): Promise<boolean> {
  const { cache, source } = place;
  // Empty when the cache comes from another source or was searched by other rules. A real digest
  // is never empty, so the archive is then unpacked even if its bytes are the same.
  const known = await knownDigest(place);
  const attempt = async (candidate: string) => {
    // Time and a random number keep attempts that run side by side out of each other's folders, as
    // in "cache.tmp-1700000000000-42".
    const stamp = `${Date.now()}-${randomInt(1_000_000)}`;
    const finished = `${cache}.${NEW_CACHE_WORD}-${stamp}`;
    const spillFolder = await mkdtemp(join(tmpdir(), 'qv-skills-'));
    try {
      // A local archive is read where it lies, outside the spill folder, so the cleanup below
      // doesn't touch it.
      const archive = /^https?:/i.test(candidate)
        ? await download(candidate, join(spillFolder, 'archive'), { fetch, log })
        : candidate;
      const digest = await digestOf(archive);
      if (digest === known) return false;
      await mkdir(finished, { recursive: true });
      const scan = await unpack(archive, finished, spillFolder, doctorLog(log));
      logPreScanHits(scan, log);
      // This has to come before the notes are written, since they would make the folder look
      // filled. Throwing here leaves the old cache in place.
      if ((await readdir(finished)).length === 0) {
        throw new CodedError('ARCHIVE_EMPTY', t('归档解压为空（可能下载损坏）'));
      }
      // The notes go into the new folder before the exchange, so the cache never shows new skills
      // with an old digest. If a step fails earlier, the old digest stays and the next call tries
      // again.
      await writeExcluded(join(finished, PRESCAN_ARCHIVE_MARKER), excludedBy(scan));
      await writeFileAtomic(join(finished, ARCHIVE_SYNCED_MARK), String(Date.now()));
      await noteSource(finished, source, digest);
      await replaceFolder(finished, cache);
      log.info('skills', '归档下载+解压完成（原子替换）', { target: cache });
      return true;
    } finally {
      // Runs after every outcome, so a folder may not exist yet or any more, which "force"
      // accepts. A deletion that fails doesn't replace the result or the error.
      const gone = [finished, spillFolder].map((path) => rm(path, { recursive: true, force: true, maxRetries: 3 }));
      // Whoever starts the next time cleans up.
      await Promise.allSettled(gone);
    }
  };
  // Each attempt makes its own folders, so a mirror starts from nothing. An unchanged archive
  // returns false, which is a result and not a failure.
  return withMirrorFallback(address, attempt, {
    onFallback: (from, to, error) =>
      log.warn('skills', '技能压缩包主源下载失败，回退镜像重试', {
        ...{ from, to, error: messageOf(error).slice(0, ERROR_LENGTH) },
      }),
  });
}

async function download(address: string, spillFile: string, { fetch, log }: FetchNeeds): Promise<ArchiveSource> {
  const head = new AbortController();
  // The timer is cleared as soon as the headers are there; left running, it would abort the body
  // through the same signal.
  const timer = setTimeout(() => head.abort(new Error('timeout')), HEAD_TIMEOUT_MS).unref();
  const response = await fetch(address, { signal: head.signal }).finally(() => clearTimeout(timer));
  if (!response.ok || !response.body) {
    throw new CodedError('ARCHIVE_DOWNLOAD', t('下载失败 HTTP {p0}', { p0: response.status }));
  }
  // A missing header gives 0 and an unreadable one NaN. Neither is above 0, so the length is
  // passed on as unknown.
  const length = Number(response.headers.get('content-length'));
  return collectArchive(response.body, length > 0 ? length : undefined, spillFile, doctorLog(log));
}

async function digestOf(archive: ArchiveSource): Promise<string> {
  const hash = createHash('sha256');
  // An archive is either bytes in memory or the path of a file. The file is hashed piece by piece,
  // so its size doesn't matter for memory, and equal bytes give the same digest either way.
  if (typeof archive !== 'string') return hash.update(archive).digest('hex');
  for await (const chunk of createReadStream(archive)) hash.update(chunk);
  return hash.digest('hex');
}

async function unpack(archive: ArchiveSource, folder: string, workFolder: string, log: ScanLog): Promise<PreScan> {
  // The first bytes decide, not the name or address. The zip is unpacked inside the spill folder
  // and so disappears with it.
  if (await isZip(archive)) return unpackZip(archive, folder, join(workFolder, 'zip'), log);
  // A tar is passed through twice: first for its paths, which tell how many outer folders to drop,
  // then to search and extract it.
  return extractArchiveScanned(archive, folder, foldersAbove(await pathsInTar(archive)), log);
}

async function isZip(archive: ArchiveSource): Promise<boolean> {
  if (typeof archive !== 'string') return archive.toString('latin1', 0, ZIP_START.length) === ZIP_START;
  await using file = await open(archive);
  // A file of fewer than two bytes leaves zeros in the buffer, so it simply doesn't count as a
  // zip.
  const { buffer } = await file.read(Buffer.alloc(ZIP_START.length), 0, ZIP_START.length);
  return buffer.toString('latin1') === ZIP_START;
}

/** Its files can't be read one after the other, so it is unpacked first, in a folder where nobody else looks. */
async function unpackZip(archive: ArchiveSource, folder: string, unpacked: string, log: ScanLog): Promise<PreScan> {
  extractZipSafely(archive, LARGE_ARCHIVE_LIMITS, unpacked);
  const files = await filesBelow(unpacked);
  const paths = files.map(({ path }) => path);
  const [top = ''] = paths[0]?.split('/') ?? [];
  // One outer folder is dropped only if all files share it: "repo/a/SKILL.md" and
  // "repo/b/SKILL.md" become "a/SKILL.md" and "b/SKILL.md". With a second folder beside "repo",
  // nothing is dropped.
  const hasTop = foldersAbove(paths) === 1 && paths.every((path) => path.startsWith(`${top}/`));
  const root = hasTop ? join(unpacked, top) : unpacked;
  // Without the outer folder the files are listed again, because their paths must be relative to
  // the root that is copied.
  return copyScanned(root, hasTop ? await filesBelow(root) : files, folder, log);
}
