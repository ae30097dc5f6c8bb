// Copies a tree of skills without what is poisoned.

import { copyFile, mkdir, readdir, readFile, stat } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import type { Logger } from '../../../base/log/logger.ts';
import { mapLimit } from '../../../base/mapLimit.ts';
import { type PreScan, preScanTree } from '../archives/treeScan.ts';
import { readSkillBlocklist, type ScanLog } from '../scanner/blocklist.ts';
import { listedAbove } from '../scanner/skillPaths.ts';
import { hitsAt } from './cache.ts';

const FILES_AT_ONCE = 8;
const HITS_IN_LOG = 3;

export const doctorLog =
  (log: Pick<Logger, 'warn'>): ScanLog =>
  (message, data) =>
    log.warn('skill-doctor', message, data);

export interface FoundFile {
  /** With "/", below the root of the search. */
  readonly path: string;
  readonly size: number;
  readonly changedAt: number;
}

export async function copyScanned(
  root: string,
  files: readonly FoundFile[],
  target: string,
  log: ScanLog,
): Promise<PreScan> {
  const blocklist = await readSkillBlocklist(root, log);
  const scan = await preScanTree({ entries: files, blocklist, read: (path) => readFile(join(root, path)), log });
  const isKept = passedBy(scan);
  const kept = files.filter(({ path }) => isKept(path));
  await mapLimit(kept, FILES_AT_ONCE, async ({ path }) => {
    await mkdir(dirname(join(target, path)), { recursive: true });
    await copyFile(join(root, path), join(target, path));
  });
  return scan;
}

export function passedBy({ quarantined }: PreScan): (path: string) => boolean {
  const listed = new Set(quarantined);
  return (path) => !listed.has('') && listedAbove(path, listed) === undefined;
}

/** Links are passed over, and so is what git keeps. A folder that isn't there has none. */
export async function filesBelow(root: string, within = ''): Promise<readonly FoundFile[]> {
  const entries = await readdir(join(root, within), { recursive: true, withFileTypes: true }).catch(() => []);
  const paths = entries
    .filter((entry) => entry.isFile())
    .map(({ name, parentPath }) => relative(root, join(parentPath, name)).replaceAll(sep, '/'))
    .filter((path) => !path.split('/').includes('.git'));
  return mapLimit(paths, FILES_AT_ONCE, async (path) => {
    const { mtimeMs, size } = await stat(join(root, path));
    return { path, size, changedAt: mtimeMs };
  });
}

export function logPreScanHits({ hits, quarantined }: PreScan, log: Pick<Logger, 'warn'>): void {
  for (const path of quarantined) {
    const found = hitsAt(path, hits);
    log.warn('skill-doctor', '技能命中投毒规则，落盘前已排除', {
      path,
      rules: [...new Set(found.map(({ rule }) => rule))],
      at: found.slice(0, HITS_IN_LOG).map(({ file, line }) => `${file}:${line}`),
    });
  }
}
