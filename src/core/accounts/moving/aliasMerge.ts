// An account that got a new key keeps its old home. Here the old home's contents are added to the one in use, which only
// gains: nothing there is replaced, and the old home stays as it is. What can't be copied now holds up nothing else: later
// starts try that alone, so that nothing comes back that people have deleted meanwhile.

import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { parseJsonFile } from '../../../base/files/jsonFile.ts';
import type { Log } from '../../../base/log/log.ts';
import { list, text } from '../../../base/loose.ts';
import type { AccountRegistry } from '../accountRegistry.ts';
import type { AccountScope } from '../accountScope.ts';
import { entriesOf } from './databaseFiles.ts';
import { unionArrayStore } from './listUnion.ts';
import { copyVerified, exists, isFile, isFolder } from './moveEntry.ts';
import { MIGRATED_FLAG } from './movePass.ts';

export interface AliasMergeResult {
  /** False when refused or incomplete. */
  readonly merged: boolean;
  /** How many scheduled jobs and other list elements were added. */
  readonly details?: { readonly cron: number; readonly stores: number };
}

const LOG_SOURCE = 'account-merge';
const MERGED_MARKER = '.merged-into-';
/** Names what is still to be copied. */
const UNFINISHED_MARKER = '.merging-into-';
/** The old home's sign-in isn't today's. */
const SIGN_IN_FOLDER = 'auth';
const SCHEDULED_JOBS = join('quorvane-agent', 'cron', 'jobs.json');
/** Made anew by whoever needs them; skills come from the library. */
const COPY_DENY_DIRS = new Set(['logs', 'skills', '.venv', 'node_modules', 'cache', '__pycache__', 'tmp']);

/** Removes links between homes that turn out to belong to different users. */
export function healMismatchedAccountLinks({ registry }: AccountScope, log: Log): void {
  forEachLink(registry, log, (alias, canonical) => {
    const aliasId = registry.readHomeUserId(alias);
    const canonId = registry.readHomeUserId(canonical);
    if (!aliasId || !canonId || aliasId === canonId) return;
    registry.removeAccountLink(alias);
    log.info(LOG_SOURCE, '账号链接已解除', { event: 'unlinked-mismatched-users', alias, canonical, aliasId, canonId });
  });
}

/** Merges every old home that leads to this account and isn't merged yet. */
export function mergePendingForCanonical(scope: AccountScope, canonicalKey: string, log: Log): void {
  const { registry } = scope;
  forEachLink(registry, log, (alias, canonical) => {
    const aliasHome = scope.accountHomeRoot(alias);
    if (canonical !== canonicalKey || !existsSync(aliasHome)) return;
    const marker = join(aliasHome, `${MERGED_MARKER}${canonicalKey}`);
    if (!existsSync(marker)) {
      const { merged, details } = mergeAccountData(scope, alias, canonicalKey, log);
      if (!merged) return;
      writeFileAtomicSync(marker, new Date().toISOString());
      log.info(LOG_SOURCE, '旧账号数据已并入', { event: 'merged-into-canonical', alias, canonical, ...details });
    }
    registry.removeRegistryAccount(alias);
  });
}

/** What fails for one link is tried again at the next start. */
function forEachLink(registry: AccountRegistry, log: Log, work: (alias: string, canonical: string) => void): void {
  for (const [alias, canonical] of Object.entries(registry.listAccountLinks())) {
    try {
      if (alias !== canonical) work(alias, canonical);
    } catch (error) {
      log.warn(LOG_SOURCE, '账号链接处理失败，下次启动再试', { alias, canonical, error: messageOf(error) });
    }
  }
}

export function mergeAccountData(scope: AccountScope, fromKey: string, toKey: string, log: Log): AliasMergeResult {
  if (!fromKey || !toKey || fromKey === toKey) return { merged: false };
  const fromId = scope.registry.readHomeUserId(fromKey);
  const toId = scope.registry.readHomeUserId(toKey);
  if (fromId && toId && fromId !== toId) {
    const event = 'refuse-merge-user-id-mismatch';
    log.warn(LOG_SOURCE, '两个账号属于不同用户，不合并', { event, from: fromKey, to: toKey, fromId, toId });
    return { merged: false };
  }
  const from = scope.accountHomeRoot(fromKey);
  const to = scope.accountHomeRoot(toKey);
  if (!existsSync(from)) return { merged: false };

  const left = new Set<string>();
  const attempt = (name: string, work: () => number): number => {
    try {
      return work();
    } catch (error) {
      left.add(name);
      log.warn(LOG_SOURCE, '旧账号数据没有全部并入，下次启动继续', { name, from: fromKey, error: messageOf(error) });
      return 0;
    }
  };
  const unfinished = join(from, `${UNFINISHED_MARKER}${toKey}`);
  const details = mergeHome({ from, to, attempt }, readUnfinished(unfinished));
  if (left.size > 0) writeFileAtomicSync(unfinished, JSON.stringify([...left]));
  log.info(LOG_SOURCE, '旧账号数据合并', { from: fromKey, to: toKey, ...details });
  return { merged: left.size === 0, details };
}

interface Merge {
  readonly from: string;
  readonly to: string;
  /** What fails counts as nothing added, and is noted by its name. */
  readonly attempt: (name: string, work: () => number) => number;
}

/** Everything at the first time, later only what is still `left`. */
function mergeHome(merge: Merge, left: readonly string[] | undefined): { cron: number; stores: number } {
  const { from, to, attempt } = merge;
  if (left) for (const name of left) attempt(name, () => copyMissing(merge, name));
  else copyMissing(merge, '');
  const addList = (name: string) => attempt(name, () => unionArrayStore(join(from, name), join(to, name)));
  const isStore = (name: string) => name.endsWith('.json') && basename(name) === name && isFile(join(from, name));
  const stores = (left ?? readdirSync(from)).filter(isStore);
  return {
    cron: !left || left.includes(SCHEDULED_JOBS) ? addList(SCHEDULED_JOBS) : 0,
    stores: stores.reduce((sum, name) => sum + addList(name), 0),
  };
}

/** Each file appears whole or not at all, since what exists is never copied again. Gives the number of entries copied. */
function copyMissing(merge: Merge, name: string): number {
  const [source, target] = [join(merge.from, name), join(merge.to, name)];
  if (isFolder(source) && (isFolder(target) || !exists(target))) {
    mkdirSync(target, { recursive: true });
    const inside = entriesOf(source).map((entry) => join(name, entry));
    const copy = (entry: string) => merge.attempt(entry, () => copyMissing(merge, entry));
    return inside.filter(isWanted).reduce((sum, entry) => sum + copy(entry), 0);
  }
  if (exists(target) || !isCopyable(source)) return 0;
  copyVerified(source, target, { capped: false });
  return 1;
}

/** Nothing before the first attempt has gone through all there is. */
function readUnfinished(path: string): readonly string[] | undefined {
  try {
    return list(parseJsonFile(readFileSync(path, 'utf8'))).map((name) => text(name));
  } catch {
    return undefined;
  }
}

/** Sockets and pipes of programs that ended can't be copied. */
const isCopyable = (path: string): boolean => isFile(path) || lstatSync(path).isSymbolicLink();

/** The marks of a home say what happened to that home alone. */
const isWanted = (path: string) => {
  const name = basename(path);
  const isMark = name === MIGRATED_FLAG || name.startsWith(MERGED_MARKER) || name.startsWith(UNFINISHED_MARKER);
  return path !== SIGN_IN_FOLDER && !COPY_DENY_DIRS.has(name) && !isMark;
};
