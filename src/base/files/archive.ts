// Unpacks archives from elsewhere into one folder: no entry, link or size can reach beyond it or fill the disk.
// After a refusal the files written so far remain; the caller removes the folder.

import { mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import AdmZip from 'adm-zip';
import { Unpack } from 'tar';
import { t } from '../texts/translate.ts';
import { isPathInside } from './insideRoot.ts';

export interface ArchiveLimits {
  readonly maxEntries: number;
  readonly maxFileBytes: number;
  readonly maxTotalBytes: number;
}

const MEBIBYTE = 1024 * 1024;

export const DEFAULT_LIMITS: ArchiveLimits = {
  maxEntries: 5000,
  maxFileBytes: 50 * MEBIBYTE,
  maxTotalBytes: 200 * MEBIBYTE,
};
export const LARGE_ARCHIVE_LIMITS: ArchiveLimits = {
  maxEntries: 1_000_000,
  maxFileBytes: 100_000_000_000,
  maxTotalBytes: 100_000_000_000,
};

/** Its message is for people. */
export class UnsafeArchiveError extends Error {
  override readonly name = 'UnsafeArchiveError';
}

type OnUnsafe = (path: string, error: UnsafeArchiveError) => void;

export interface TarEntry {
  readonly type: string;
  readonly size?: number;
  readonly linkpath?: string;
}

export interface TarGuardOptions {
  /** So many leading folders of each entry's path are left out. */
  readonly strip?: number;
  /** "inside" takes links that stay in the target folder. */
  readonly links?: 'reject' | 'inside';
  readonly limits?: ArchiveLimits;
  /** With it, unsafe entries are left out and reported; without it, the first one ends the extraction. */
  readonly onUnsafe?: OnUnsafe;
}

export interface ExtractOptions extends TarGuardOptions {
  readonly cwd: string;
  readonly strict?: boolean;
  readonly filter?: (path: string, entry: TarEntry) => boolean;
  readonly signal?: AbortSignal;
}

const fileKinds = new Set(['File', 'OldFile', 'ContiguousFile']);
const folderKinds = new Set(['Directory', 'GNUDumpDir']);
const linkKinds = new Set(['SymbolicLink', 'Link']);

/** The tar reader goes on after these, but then files are missing or cut off. */
const incompleteWarnings = new Set(['TAR_ENTRY_ERROR', 'TAR_ENTRY_INVALID', 'TAR_BAD_ARCHIVE']);

const outside = (path: string) => new UnsafeArchiveError(t('压缩包里有越出目录的路径：{p0}', { p0: path }));
const isAbsoluteAnywhere = (path: string) => /^(\/|[a-z]:)/i.test(path);

export function archivePathSegments(name: unknown): string[] {
  if (typeof name !== 'string' || name === '') throw new UnsafeArchiveError(t('压缩包里有空文件名'));
  if (name.includes('\0')) {
    throw new UnsafeArchiveError(t('压缩包文件名含非法字符：{p0}', { p0: JSON.stringify(name) }));
  }
  const path = name.replaceAll('\\', '/');
  if (isAbsoluteAnywhere(path)) throw new UnsafeArchiveError(t('压缩包里有绝对路径：{p0}', { p0: name }));
  const segments = path.split('/').filter((segment) => segment !== '' && segment !== '.');
  if (segments.includes('..')) throw outside(name);
  return segments;
}

/** `segments` is the link's own place in the target folder. */
export function linkStaysInside(segments: readonly string[], kind: string, linkTarget: string, strip: number): boolean {
  if (!linkTarget || /[\\\0]/.test(linkTarget) || isAbsoluteAnywhere(linkTarget)) return false;
  const isHard = kind === 'Link';
  const parts = linkTarget.split('/');
  if (isHard && parts.length < strip) return false;
  let depth = isHard ? 0 : segments.length - 1;
  for (const part of isHard ? parts.slice(strip) : parts) {
    if (part === '' || part === '.') continue;
    depth += part === '..' ? -1 : 1;
    if (depth < 0) return false;
  }
  return !isHard || depth > 0;
}

function limitCheck({ maxEntries, maxFileBytes, maxTotalBytes }: ArchiveLimits) {
  let entries = 0;
  let total = 0;
  return (path: string, size: number) => {
    entries += 1;
    total += size;
    if (entries > maxEntries) throw new UnsafeArchiveError(t('压缩包文件数过多（上限 {p0}）', { p0: maxEntries }));
    if (size > maxFileBytes) throw new UnsafeArchiveError(t('压缩包里的文件过大：{p0}', { p0: path }));
    if (total > maxTotalBytes) throw new UnsafeArchiveError(t('压缩包解开后总大小超过上限'));
  };
}

/** Says of each entry, in archive order, whether to extract it. Limits always end the extraction. */
export function createTarEntryGuard(options: TarGuardOptions = {}): (path: string, entry: TarEntry) => boolean {
  const { strip = 0, links = 'reject', limits = DEFAULT_LIMITS, onUnsafe } = options;
  const checkLimits = limitCheck(limits);

  const isWanted = (path: string, { type, linkpath = '' }: TarEntry): boolean => {
    const whole = archivePathSegments(path);
    const segments = whole.slice(strip);
    if (folderKinds.has(type)) return whole.length >= strip;
    if (segments.length === 0) return false;
    if (!linkKinds.has(type)) return fileKinds.has(type);
    if (links === 'reject') throw new UnsafeArchiveError(t('压缩包里不允许包含软链接：{p0}', { p0: path }));
    if (!linkStaysInside(segments, type, linkpath, strip)) throw outside(`${path} -> ${linkpath}`);
    return true;
  };

  return (path, entry) => {
    checkLimits(path, entry.size ?? 0);
    try {
      return isWanted(path, entry);
    } catch (error) {
      if (!onUnsafe || !(error instanceof UnsafeArchiveError)) throw error;
      onUnsafe(path, error);
      return false;
    }
  };
}

/** Looks at every link below the folder again, now that all of them exist: one may lead out by way of another. */
export function assertLinksInside(root: string, onUnsafe?: OnUnsafe): void {
  const realRoot = realpathSync.native(root);
  for (const path of [...linksBelow(realRoot)]) {
    if (leadsBelow(realRoot, path)) continue;
    const name = relative(realRoot, path);
    const error = outside(name);
    if (!onUnsafe) throw error;
    rmSync(path, { force: true });
    onUnsafe(name, error);
  }
}

/** The recursive listing of Node itself would walk through the links. */
function* linksBelow(folder: string): Generator<string> {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isSymbolicLink()) yield path;
    else if (entry.isDirectory()) yield* linksBelow(path);
  }
}

function leadsBelow(realRoot: string, link: string): boolean {
  try {
    // Without the system's own answer, "link/.." would count as the folder that holds the link.
    const target = realpathSync.native(link);
    return target !== realRoot && isPathInside(realRoot, target);
  } catch {
    // It leads nowhere, for now.
    return false;
  }
}

/** Plain or compressed tar. A list of streams is piped one into the next before the tar is read. */
export async function extractTarSafely(
  input: Readable | readonly (NodeJS.ReadableStream | NodeJS.ReadWriteStream)[],
  { cwd, strict = false, filter, signal, ...guardOptions }: ExtractOptions,
): Promise<void> {
  const isWanted = createTarEntryGuard(guardOptions);
  let failure: unknown;
  let hasLinks = false;
  const unpack = new Unpack({
    cwd,
    strict,
    strip: guardOptions.strip ?? 0,
    preservePaths: false,
    preserveOwner: false,
    onwarn: (code, message, error) => {
      if (incompleteWarnings.has(code)) failure ??= error instanceof Error ? error : new Error(message);
    },
    filter: (path, entry) => {
      if (failure) return false;
      const tarEntry = entry as unknown as TarEntry;
      try {
        if (!isWanted(path, tarEntry) || filter?.(path, tarEntry) === false) return false;
      } catch (error) {
        failure = error;
        // The tar reader can't be ended from within its own filter.
        queueMicrotask(() => unpack.abort(error as Error));
        return false;
      }
      hasLinks ||= linkKinds.has(tarEntry.type);
      return true;
    },
  });
  try {
    await pipeline([...(Array.isArray(input) ? input : [input]), unpack], { signal });
  } catch (error) {
    throw failure ?? error;
  }
  if (failure) throw failure;
  if (hasLinks) assertLinksInside(cwd, guardOptions.onUnsafe);
}

/** Unpacks a zip file, or the bytes of one, and gives the folder: a new temporary one unless named. */
export function extractZipSafely(
  zip: string | Buffer,
  limits: ArchiveLimits = DEFAULT_LIMITS,
  targetFolder: string = mkdtempSync(join(tmpdir(), 'quorvane-zip-')),
): string {
  const checkLimits = limitCheck(limits);
  const files = new AdmZip(zip, { noSort: true }).getEntries().map((entry) => {
    const { entryName: name, header } = entry;
    checkLimits(name, header.size);
    const segments = archivePathSegments(name);
    const isLink = ((entry.attr >>> 16) & 0o170000) === 0o120000;
    if (isLink) throw new UnsafeArchiveError(t('压缩包里不允许包含软链接：{p0}', { p0: name }));
    return { entry, path: join(targetFolder, ...segments) };
  });
  mkdirSync(targetFolder, { recursive: true });
  for (const { entry, path } of files) {
    mkdirSync(entry.isDirectory ? path : dirname(path), { recursive: true });
    // No more than the declared size is unpacked, and that was checked.
    const mode = ((entry.attr >>> 16) & 0o111) !== 0 ? 0o755 : 0o644;
    if (!entry.isDirectory) writeFileSync(path, entry.getData(), { mode });
  }
  return targetFolder;
}
