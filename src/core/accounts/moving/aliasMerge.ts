// An account that got a new key keeps its old home. Here the old home's contents are added to the one in use, which only
// gains: nothing there is replaced, and the old home stays as it is. Whatever stops a merge, the next start goes on.

import { existsSync, mkdirSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import type { Log } from '../../../base/log/log.ts';
import type { AccountRegistry } from '../accountRegistry.ts';
import type { AccountScope } from '../accountScope.ts';
import { entriesOf } from './databaseFiles.ts';
import { unionArrayStore } from './listUnion.ts';
import { copyVerified, exists, isFolder } from './moveEntry.ts';
import { MIGRATED_FLAG } from './movePass.ts';

export interface AliasMergeResult {
  /** False when refused or incomplete. */
  readonly merged: boolean;
  /** How many scheduled jobs and other list elements were added. */
  readonly details?: { readonly cron: number; readonly stores: number };
}

const LOG_SOURCE = 'account-merge';
const MERGED_MARKER = '.merged-into-';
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

  const failures: unknown[] = [];
  const attempt = (step: string, work: () => number): number => {
    try {
      return work();
    } catch (error) {
      failures.push(error);
      log.warn(LOG_SOURCE, '旧账号数据没有全部并入，下次启动继续', { step, from: fromKey, error: messageOf(error) });
      return 0;
    }
  };
  const union = (name: string) => attempt('union', () => unionArrayStore(join(from, name), join(to, name)));

  attempt('copy-if-absent', () => copyMissing(from, to));
  const cron = union(SCHEDULED_JOBS);
  const isStore = (name: string) => name.endsWith('.json') && statSync(join(from, name)).isFile();
  const stores = readdirSync(from)
    .filter(isStore)
    .reduce((sum, name) => sum + union(name), 0);
  const details = { cron, stores };
  log.info(LOG_SOURCE, '旧账号数据合并', { from: fromKey, to: toKey, ...details });
  return { merged: failures.length === 0, details };
}

/** Each file appears whole or not at all, since what exists is never copied again. Gives the number of entries copied. */
function copyMissing(from: string, to: string): number {
  mkdirSync(to, { recursive: true });
  let copied = 0;
  for (const name of entriesOf(from).filter(isWanted)) {
    const source = join(from, name);
    const target = join(to, name);
    if (isFolder(source) && (isFolder(target) || !exists(target))) copied += copyMissing(source, target);
    else if (!exists(target)) {
      copyVerified(source, target, { capped: false });
      copied += 1;
    }
  }
  return copied;
}

/** The marks of a home say what happened to that home alone. */
const isWanted = (name: string) =>
  !COPY_DENY_DIRS.has(name) && name !== MIGRATED_FLAG && !name.startsWith(MERGED_MARKER);
