// What a delta promises: the whole new runtime file by file, and which of them the installed one already has. Nothing of a
// delta is touched before all of its index has passed.

import { posix } from 'node:path';
import { isSha256 } from '../../../base/digest.ts';
import { list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { isWindowsKey, leadsToVendor, safePath } from './archivePaths.ts';

export const MOST_ENTRIES = 500_000;
export const MOST_ARCHIVE_BYTES = 20_000_000_000;
export const MOST_UNPACKED_BYTES = 50_000_000_000;
const MOST_INDEX_BYTES = 64 * 1024 * 1024;
/** Above what was declared. */
const TOLERATED_BYTES = 1024 * 1024;

export interface DeltaRecord {
  readonly url: string;
  readonly sha256: string;
  readonly size: number;
  readonly index: { readonly url: string; readonly sha256: string; readonly size: number };
  /** The archive of the installed runtime that this builds on. */
  readonly baseSha256: string;
  readonly baseVersion: string;
  /** Bytes of the changed files. */
  readonly unpackedBytes: number;
}

export type DeltaFile = {
  readonly path: string;
  readonly type: 'file';
  readonly mode: number;
  readonly sha256: string;
  readonly size: number;
  /** Copied from the installed runtime; the delta's archive has the others. */
  readonly fromBase: boolean;
};

export type DeltaEntry =
  | DeltaFile
  | { readonly path: string; readonly type: 'symlink'; readonly mode: number; readonly target: string }
  | { readonly path: string; readonly type: 'directory'; readonly mode: number };

export interface DeltaIndex {
  readonly files: readonly DeltaEntry[];
}

export interface ExpectedRuntime {
  readonly platform: string;
  readonly version: string;
  readonly targetSha256: string;
  readonly unpackedBytes: number;
}

export const isCount = (value: unknown, least: number, most: number): value is number =>
  Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most;

export function validDelta(value: unknown): value is DeltaRecord {
  const { url, sha256, size, index: indexValue, baseSha256, baseVersion, unpackedBytes } = record(value);
  const index = record(indexValue);
  return (
    [url, index.url, baseVersion].every((one) => text(one) !== '') &&
    [sha256, index.sha256, baseSha256].every(isSha256) &&
    isCount(size, 1, MOST_ARCHIVE_BYTES) &&
    isCount(index.size, 1, MOST_INDEX_BYTES) &&
    isCount(unpackedBytes, 1, MOST_UNPACKED_BYTES)
  );
}

/** Two paths with the same key are one file on some system. */
const keyOf = (path: string) => path.normalize('NFC').toLowerCase();

export function validateDeltaIndex(raw: unknown, expected: ExpectedRuntime, delta: DeltaRecord): DeltaIndex {
  const { schemaVersion, kind, platform, version, targetSha256, baseSha256, baseVersion, files } = record(raw);
  const isMeant =
    schemaVersion === 1 &&
    kind === 'quorvane-runtime-delta' &&
    platform === expected.platform &&
    version === expected.version &&
    targetSha256 === expected.targetSha256 &&
    baseSha256 === delta.baseSha256 &&
    baseVersion === delta.baseVersion;
  if (!isMeant || !Array.isArray(files) || files.length > MOST_ENTRIES) throw new Error(t('增量索引版本或格式不匹配'));

  const types = new Map<string, unknown>();
  let total = 0;
  let changed = 0;
  for (const entry of list(files).map(record)) {
    const { path, mode, type } = entry;
    if (!safePath(path, expected.platform) || types.has(keyOf(path)) || !isCount(mode, 0, 0o777)) {
      throw new Error(t('增量索引含非法或重复路径'));
    }
    types.set(keyOf(path), type);
    if (type === 'file') {
      const { sha256, size, fromBase } = entry;
      if (!isSha256(sha256) || !isCount(size, 0, MOST_UNPACKED_BYTES) || typeof fromBase !== 'boolean') {
        throw new Error(t('增量文件摘要或大小无效'));
      }
      total += size;
      if (!fromBase) changed += size;
    } else if (type === 'symlink') {
      checkLink(path, entry.target, expected.platform);
    } else if (type !== 'directory') {
      throw new Error(t('增量条目类型无效'));
    }
  }
  const hasShape = types.get('vendor') === 'directory' && types.get('runtime-release.json') === 'file';
  const fits = total <= expected.unpackedBytes + TOLERATED_BYTES && changed <= delta.unpackedBytes + TOLERATED_BYTES;
  if (!hasShape || !fits) throw new Error(t('增量目录结构或展开大小不匹配'));
  for (const path of types.keys()) {
    const folder = posix.dirname(path);
    if (folder !== '.' && types.get(folder) !== 'directory') throw new Error(t('增量文件父目录缺失或不是目录'));
  }
  return { files: files as readonly DeltaEntry[] };
}

function checkLink(path: string, target: unknown, platform: string): void {
  const isUsable = typeof target === 'string' && !/[\\:\0]/.test(target) && !posix.isAbsolute(target);
  if (isWindowsKey(platform) || !isUsable) throw new Error(t('增量链接无效'));
  if (!leadsToVendor(posix.dirname(path), target)) throw new Error(t('增量链接越界'));
}
