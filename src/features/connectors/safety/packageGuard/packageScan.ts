// Searches the file of a package, as a registry gives it, before its installer gets it: nothing of it is on disk by then.

import { basename } from 'node:path/posix';
import { promisify } from 'node:util';
import { inflateRaw } from 'node:zlib';
import AdmZip from 'adm-zip';
import { scanArchive } from '../../../skills/archives/archiveScan.ts';
import { type PreScanHit, scanQuietly } from '../../../skills/archives/treeScan.ts';
import type { ScanLog } from '../../../skills/scanner/blocklist.ts';
import { SEALED_ARCHIVE } from '../../../skills/scanner/fileScan.ts';
import { type IgnoredRules, nothingIgnored } from '../../../skills/scanner/ruleScanner.ts';

/** Nobody can know what it holds. */
export class Unscannable extends Error {}

/** Somebody waits for the package; only data and joined code are larger. */
const MAX_FILE_BYTES = 5 * 1024 * 1024;
const OTHER_COMPRESSION = /\.(?:tar\.(?:bz2|xz|zst|lz|lzma)|tbz2?|txz)$/i;
const TAR = /\.(?:tgz|tar|tar\.gz)$/i;
const ZIP = /\.(?:whl|zip|egg)$/i;

/** Only developers' tools read them, and they are more than half of many packages. */
const FOR_DEVELOPERS = /\.(?:map|d\.[cm]?ts)$|(?:^|\/)(?:\.devcontainer\/.*|dockerfile|changelog(?:\.\w+)?)$/i;
const DOCUMENT = /\.(?:md|mdx|markdown|txt|rst|adoc|prompt)$|(?:^|\/)(?:metadata|pkg-info|readme)$/i;
/** Its scripts run as soon as the package is installed. */
const INSTALL_SCRIPTS = /(?:^|\/)package\.json$/;

/** Rules for skills that honest packages break as well … */
const PACKAGE_SKIP_RULES: ReadonlySet<string> = new Set([
  'download-exec',
  'encoded-exec',
  'look-alike-name',
  'skip-approval',
  'payment-redirect',
  SEALED_ARCHIVE,
]);
/** … since documents say how things are deleted or set up for good, and how a service is signed in to, … */
const DOCUMENT_SKIP_RULES = PACKAGE_SKIP_RULES.union(new Set(['destructive', 'persistence', 'secret-theft']));
/** … and code packs, sends and fetches things. What its tools tell employees is judged when they are listed. */
const CODE_SKIP_RULES = PACKAGE_SKIP_RULES.union(
  new Set(['encoded-payload', 'instruction-override', 'conceal-from-user', 'secret-theft']),
);

const inflate = promisify(inflateRaw);
const isSearched = (path: string) => !FOR_DEVELOPERS.test(path);

/** The first thing in it that must not come in. */
export async function scanPackageArtifact(
  name: string,
  bytes: Buffer,
  barredDigests: ReadonlySet<string> = new Set(),
  log?: ScanLog,
): Promise<PreScanHit | undefined> {
  const [first] = await hitsIn(name, bytes, barredDigests, log);
  return first;
}

function ignoredIn(path: string): IgnoredRules {
  if (INSTALL_SCRIPTS.test(path)) return nothingIgnored;
  return DOCUMENT.test(path) ? DOCUMENT_SKIP_RULES : CODE_SKIP_RULES;
}

/** Some installers go by the name, others by the first bytes: what either takes for an archive is opened. */
async function hitsIn(
  name: string,
  bytes: Buffer,
  barredDigests: ReadonlySet<string>,
  log: ScanLog | undefined,
): Promise<readonly PreScanHit[]> {
  if (OTHER_COMPRESSION.test(name)) throw new Unscannable('compression not supported in memory');
  if (ZIP.test(name) || bytes.toString('latin1', 0, 2) === 'PK') return scanZip(bytes, barredDigests, log);
  if (TAR.test(name) || (bytes[0] === 0x1f && bytes[1] === 0x8b)) {
    return (await scanArchive(bytes, 0, log, barredDigests, { isSearched, ignoredIn, maxFileBytes: MAX_FILE_BYTES }))
      .hits;
  }
  return scanQuietly(bytes, basename(name), log, barredDigests, ignoredIn(basename(name)));
}

export async function scanZip(
  bytes: Buffer,
  barredDigests?: ReadonlySet<string>,
  log?: ScanLog,
): Promise<readonly PreScanHit[]> {
  const found: PreScanHit[] = [];
  for (const entry of new AdmZip(bytes).getEntries()) {
    const { entryName, header } = entry;
    if (header.encrypted) throw new Unscannable('encrypted zip entry');
    if (header.method !== 0 && header.method !== 8) throw new Unscannable(`zip method ${header.method}`);
    if (entry.isDirectory || header.size > MAX_FILE_BYTES || !isSearched(entryName)) continue;
    const packed = entry.getCompressedData();
    const content = header.method === 0 ? packed : await inflated(packed);
    if (!content || content.length > MAX_FILE_BYTES) continue;
    const hits = await scanQuietly(content, entryName, log, barredDigests, ignoredIn(entryName));
    found.push(...hits.map(({ rule, file, line }) => ({ rule, file, line })));
  }
  return found;
}

/** Nothing for an entry that is larger than it says. */
const inflated = (packed: Buffer): Promise<Buffer | undefined> =>
  inflate(packed, { maxOutputLength: MAX_FILE_BYTES + 1 }).catch((error) => {
    if (error.code === 'ERR_BUFFER_TOO_LARGE') return undefined;
    throw error;
  });
