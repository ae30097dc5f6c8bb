// Searches an archive of skills as it is read, then unpacks it without what was found: poisoned files never reach the disk.

import { createReadStream } from 'node:fs';
import { Readable } from 'node:stream';
import { Parser, type ReadEntry } from 'tar';
import { sha256Hex } from '../../../base/digest.ts';
import { extractTarSafely, LARGE_ARCHIVE_LIMITS } from '../../../base/files/archive.ts';
import {
  BLOCKLIST_PATH,
  digestsIn,
  logMissingBlocklist,
  parseSkillBlocklist,
  type ScanLog,
} from '../scanner/blocklist.ts';
import { scanOfLargeFile } from '../scanner/fileScan.ts';
import type { IgnoredRules } from '../scanner/ruleScanner.ts';
import { SKILL_SCAN_MAX_FILE_BYTES } from '../scanner/rules/table.ts';
import { listedAbove } from '../scanner/skillPaths.ts';
import type { ArchiveSource } from './collect.ts';
import { Findings, type PreScan, type PreScanHit, scanQuietly } from './treeScan.ts';

/**
 * No further chunk is fed to the parser while this many searches run. The count is checked between
 * chunks, so one chunk full of small files can start more than eight.
 */
const SCANS_AT_ONCE = 8;
const CHUNK_BYTES = 1024 * 1024;
/**
 * Entry types that carry content of their own. Links and folders are passed over here, and the
 * extraction filter deals with them.
 */
const fileKinds = new Set(['File', 'OldFile', 'ContiguousFile']);

/**
 * Listed as soon as its header is read and filled in later, so entries keep the order of the
 * archive although searches may end in another.
 */
interface ScannedEntry {
  readonly path: string;
  /** Neither for a file that is too large to be searched. */
  digest?: string;
  hits?: readonly PreScanHit[];
}

/** What is looked for in which file; without it, everything in all of them. */
export interface Search {
  readonly isSearched?: (path: string) => boolean;
  readonly ignoredIn?: (path: string) => IgnoredRules;
  /** Larger files are not searched. */
  readonly maxFileBytes?: number;
}

/** With digests given, the archive's own blocklist doesn't count. */
export async function scanArchive(
  source: ArchiveSource,
  strip: number,
  log?: ScanLog,
  digestSet?: ReadonlySet<string>,
  search: Search = {},
): Promise<PreScan> {
  // The whole archive is read before anything is judged, since its blocklist may come after the
  // files that it bars.
  const { entries, ownBlocklist } = await readEntries(source, strip, log, search);
  const blocklist =
    digestSet || ownBlocklist === undefined ? undefined : parseSkillBlocklist(ownBlocklist, BLOCKLIST_PATH, log);
  if (!digestSet && ownBlocklist === undefined) logMissingBlocklist(log, { file: BLOCKLIST_PATH });
  const digests = digestSet ?? digestsIn(blocklist);
  const findings = new Findings(
    entries.map(({ path }) => path),
    blocklist?.paths,
  );
  for (const { path, digest = '', hits = [] } of entries) {
    // isBarred notes the hit itself, so a barred folder gives one hit, and what was found in its
    // files is dropped.
    if (findings.isBarred(path)) continue;
    const barred = digests?.has(digest) ? [{ rule: 'blocklist-sha256', file: path, line: 0 }] : [];
    findings.add(path, [...barred, ...hits]);
  }
  return findings.result();
}

/**
 * Reads the source twice, first to search and then to unpack, so a file given by its path must
 * stay unchanged until this ends. When the search fails, nothing has been unpacked.
 */
export async function extractArchiveScanned(
  source: ArchiveSource,
  targetFolder: string,
  strip: number,
  log?: ScanLog,
): Promise<PreScan> {
  const scan = await scanArchive(source, strip, log);
  const quarantined = new Set(scan.quarantined);
  // A quarantined '' stands for the root of the tree and rules out every entry. Otherwise an entry
  // is left out when its path or a folder above it is quarantined.
  const isWanted = (path: string) =>
    !quarantined.has('') && listedAbove(strippedPath(path, strip), quarantined) === undefined;
  await extractTarSafely(chunksOf(source), {
    cwd: targetFolder,
    strip,
    links: 'inside',
    limits: LARGE_ARCHIVE_LIMITS,
    // A hard link would bring back what was left out. Folders come with their files: an empty one has but a name, which
    // nobody has searched.
    filter: (path, { type, linkpath = '' }) =>
      type !== 'Directory' && isWanted(path) && (type !== 'Link' || isWanted(linkpath)),
    onUnsafe: (file, { message: reason }) => log?.('跳过不安全的归档条目', { file, reason }),
  });
  return scan;
}

/**
 * Each call starts again at the first byte, which lets the same source be searched and then
 * unpacked.
 */
const chunksOf = (source: ArchiveSource): Readable =>
  typeof source === 'string' ? createReadStream(source, { highWaterMark: CHUNK_BYTES }) : Readable.from(slices(source));

/**
 * Yields views, not copies: 2.5 MiB come as 1, 1 and 0.5 MiB.
 */
function* slices(bytes: Buffer): Generator<Buffer> {
  for (let at = 0; at < bytes.length; at += CHUNK_BYTES) yield bytes.subarray(at, at + CHUNK_BYTES);
}

/** As the extraction reads it. */
const strippedPath = (path: string, strip: number) =>
  path
    .replaceAll('\\', '/')
    .split('/')
    .filter((part) => part !== '' && part !== '.')
    .slice(strip)
    .join('/');

async function readEntries(
  source: ArchiveSource,
  strip: number,
  log: ScanLog | undefined,
  { ignoredIn, isSearched = () => true, maxFileBytes }: Search = {},
) {
  const entries: ScannedEntry[] = [];
  const scans = new Set<Promise<void>>();
  let ownBlocklist: string | undefined;
  let scanFailure: { readonly error: unknown } | undefined;

  // Never rejects, because nobody may be waiting for it at that moment. The first error is kept
  // and thrown once everything has been read.
  const scan = async (entry: ScannedEntry, bytes: Buffer) => {
    try {
      entry.hits = await scanQuietly(bytes, entry.path, log, undefined, ignoredIn?.(entry.path));
    } catch (error) {
      scanFailure ??= { error };
    }
  };
  const onReadEntry = (found: ReadEntry) => {
    // With strip 1, "./repo/a/SKILL.md" becomes "a/SKILL.md", while "repo" becomes '' and is
    // skipped.
    const path = strippedPath(found.path, strip);
    // The parser gets to the next entry only when this one's data is consumed, so a skipped entry
    // has to be resumed.
    if (path === '' || !fileKinds.has(found.type) || !isSearched(path)) return found.resume();
    const entry: ScannedEntry = { path };
    entries.push(entry);
    if (found.size > (maxFileBytes ?? SKILL_SCAN_MAX_FILE_BYTES)) {
      // A caller with its own limit gets neither hits nor a digest for a larger file; by default
      // its size alone is reported on through scanOfLargeFile.
      if (maxFileBytes === undefined) entry.hits = scanOfLargeFile(path).hits;
      return found.resume();
    }
    const chunks: Buffer[] = [];
    found.on('data', (chunk) => chunks.push(Buffer.from(chunk)));
    found.on('end', () => {
      const bytes = Buffer.concat(chunks);
      entry.digest = sha256Hex(bytes);
      if (path === BLOCKLIST_PATH) ownBlocklist = bytes.toString('utf8');
      // The callback of finally runs later than this assignment, so running is set by the time it
      // is deleted.
      const running = scan(entry, bytes).finally(() => scans.delete(running));
      scans.add(running);
    });
  };

  // Strict mode turns the parser's warnings into errors, so a damaged archive fails instead of
  // being searched in part.
  const parser = new Parser({ strict: true, onReadEntry });
  const ended = Promise.withResolvers<void>();
  parser.on('end', () => ended.resolve());
  parser.on('error', (error) => ended.reject(error));
  const feed = async () => {
    for await (const chunk of chunksOf(source)) {
      parser.write(chunk);
      // A search leaves the set before its promise resolves, so after each race the size has
      // dropped and the loop can end.
      while (scans.size >= SCANS_AT_ONCE) await Promise.race(scans);
    }
    parser.end();
  };
  await Promise.all([feed(), ended.promise]);
  // Searches of the last files may still be running when the parser ends, and their hits would be
  // missing without this.
  await Promise.all(scans);
  if (scanFailure) throw scanFailure.error;
  return { entries, ownBlocklist };
}
