// Removes poisoned skills that are already there.

import { access, readdir, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { isPathInside } from '../../../base/files/insideRoot.ts';
import { readSkillBlocklist, type ScanLog, type SkillBlocklist } from './blocklist.ts';
import { type FolderScan, scanSkillDir } from './folderScan.ts';
import { SKILL_FILE, safeSkillRelPath } from './skillPaths.ts';

const LIBRARY = 'skill-library';

/** Gives the paths that are still there. Never fails. */
export async function purgeSkillPaths(root: string, paths: readonly string[]): Promise<string[]> {
  const left: string[] = [];
  for (const path of paths) {
    const target = resolve(root, path);
    if (target === resolve(root) || !isPathInside(resolve(root), target)) continue;
    // Whoever asks learns from the result what could not be removed.
    await rm(target, { recursive: true, force: true, maxRetries: 3, retryDelay: 200 }).catch(() => {});
    if (await exists(target)) left.push(path);
  }
  return left;
}

/**
 * From the libraries of the device and of all accounts, without reading what is barred. Gives their number. A library that
 * has its skills from elsewhere may hold another one at the same path.
 */
export async function purgeQuarantinedFromLibraries(
  userData: string,
  repository: string,
  morePaths: readonly string[],
  log?: ScanLog,
  isFromThere: (library: string) => Promise<boolean> = async () => true,
): Promise<number> {
  const blocklist = await readSkillBlocklist(repository, log);
  const barred = new Set([...(blocklist?.paths ?? []), ...morePaths].flatMap((path) => safeSkillRelPath(path) ?? []));
  if (barred.size === 0) return 0;
  const accounts = await readdir(join(userData, 'accounts')).catch(() => []);
  const libraries = [join(userData, LIBRARY), ...accounts.map((key) => join(userData, 'accounts', key, LIBRARY))];
  let removed = 0;
  for (const lib of libraries) {
    if (!(await isFromThere(lib))) continue;
    const there = await Promise.all([...barred].map(async (path) => ((await exists(join(lib, path))) ? [path] : [])));
    const left = await purgeSkillPaths(lib, there.flat());
    const count = there.flat().length - left.length;
    if (count > 0) log?.('技能库里留着封禁 / 隔离的技能，已按路径删掉（不读内容）', { lib, count });
    removed += count;
  }
  return removed;
}

export interface TreePurgeOptions {
  readonly log?: ScanLog;
  /** "none" stands in for the one that the tree brings. */
  readonly blocklist?: SkillBlocklist | 'none';
  /** Where a skill of the tree lies in its library, if not at the same path. */
  readonly relPathOf?: (path: string) => string | undefined;
}

/** Gives the paths of the poisoned parts that it has removed. */
export async function purgePoisonedSkillTree(root: string, options: TreePurgeOptions = {}): Promise<string[]> {
  const { log, relPathOf } = options;
  const given = options.blocklist ?? (await readSkillBlocklist(root, log));
  const blocklist = given === 'none' ? undefined : given;
  const removed: string[] = [];
  for await (const path of skillsBelow(root)) {
    let scan: FolderScan;
    try {
      scan = await scanSkillDir(join(root, path), { blocklist, relPath: relPathOf?.(path) ?? path });
    } catch (error) {
      log?.('扫描出错，按未命中保留', { path, error: messageOf(error) });
      continue;
    }
    if (scan.timedOut !== undefined) log?.('扫描超时，余下文件跳过（不因超时删除）', { path, file: scan.timedOut });
    const units = scan.units.map((unit) => (unit === '' ? path : `${path}/${unit}`));
    const left = await purgeSkillPaths(root, units);
    if (left.length > 0) log?.('有问题的技能未能删除', { paths: left });
    removed.push(...units.filter((unit) => !left.includes(unit)));
  }
  return removed;
}

/** Not those within other skills. A folder that can't be read is passed over. */
async function* skillsBelow(root: string, within = ''): AsyncGenerator<string> {
  const entries = await readdir(join(root, within), { withFileTypes: true }).catch(() => []);
  if (within !== '' && entries.some(({ name }) => name === SKILL_FILE)) {
    yield within;
    return;
  }
  for (const entry of entries) {
    if (entry.isDirectory() && entry.name !== '.git') {
      yield* skillsBelow(root, within === '' ? entry.name : `${within}/${entry.name}`);
    }
  }
}

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );
