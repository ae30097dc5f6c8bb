// What was written on this device before anybody signed in moves into the home of the account that signs in first. What
// can't move now stays where it is and is tried at each start; a version that gives way to another is kept aside.

import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { isLockError } from '../../../base/files/lockRetry.ts';
import { removeTreeQuietly } from '../../../base/files/removeTree.ts';
import type { Log } from '../../../base/log/log.ts';
import { getLocale, t } from '../../../base/texts/translate.ts';
import type { AccountScope } from '../accountScope.ts';
import { mergeEntry } from './mergeFolders.ts';
import { exists, holdsNoFiles, moveEntry } from './moveEntry.ts';
import { type PendingItem, type PendingItems, readPendingItems, writePendingItems } from './pendingItems.ts';
import { PRIVATE_ITEMS, privateItemLabel } from './privateItems.ts';

export const MIGRATED_FLAG = '.account-migrated';
export const ATTIC_DIR = 'legacy-migrated';
export const accountMigrationTiming = { retryDelaysMs: [200, 400, 800, 1200, 1600] } as const;
const LOG_SOURCE = 'account-migration';
const MAX_ERROR_LENGTH = 300;

export interface MoveResult {
  /** The items moved or put away. */
  readonly moved: readonly string[];
  /** The account's items that the next start tries again. */
  readonly pending: readonly string[];
}

export interface MigrationStatus {
  readonly items: readonly string[];
  readonly labels: readonly string[];
  /** The labels as one text for people. */
  readonly summary: string;
}

interface Pass {
  readonly phase: 'boot' | 'login';
  readonly accountKey: string;
  readonly deviceRoot: string;
  readonly home: string;
  /** ISO time. */
  readonly startedAt: string;
  readonly log: Log;
  readonly records: PendingItems;
  readonly moved: string[];
  readonly failures: Map<string, { readonly step: Step; readonly error: unknown }>;
}

/**
 * Runs at each start, before any background process opens these files; waits a few seconds at most for locked ones.
 * Fails, with nothing moved, when the list of waiting items can't be read.
 */
export async function migrateLegacyToAccountAtBoot(
  scope: AccountScope,
  accountKey: string,
  isoNow: string,
  { log, wait = sleep }: { readonly log: Log; readonly wait?: (milliseconds: number) => Promise<unknown> },
): Promise<MoveResult> {
  const pass = beginPass(scope, accountKey, isoNow, 'boot', log);
  if (!pass) return { moved: [], pending: [] };
  try {
    recordWhatMoves(pass);
  } catch (error) {
    warnOfUnwrittenList(log, error); // the moves themselves may go well
  }
  moveItems(pass, PRIVATE_ITEMS);
  for (const delay of accountMigrationTiming.retryDelaysMs) {
    const locked = lockedItems(pass);
    if (locked.length === 0) break;
    await wait(delay);
    moveItems(pass, locked);
  }
  const stillLocked = lockedItems(pass);
  if (stillLocked.length > 0) {
    log.info(LOG_SOURCE, '数据仍被占用，改用复制搬迁', { items: stillLocked });
    moveItems(pass, stillLocked, true);
  }
  return finishPass(pass);
}

/**
 * Runs at a sign-in, while background processes may hold the files: it neither copies nor merges. When it fails, nothing
 * has moved.
 */
export function migrateLegacyToAccount(scope: AccountScope, accountKey: string, isoNow: string, log: Log): MoveResult {
  const pass = beginPass(scope, accountKey, isoNow, 'login', log);
  if (!pass) return { moved: [], pending: [] };
  recordWhatMoves(pass);
  moveItems(pass, PRIVATE_ITEMS);
  return finishPass(pass);
}

/** Whoever else signs in or starts the application here, what lies in the device root now goes to this account alone. */
export function keepDeviceRootFor(scope: AccountScope, accountKey: string, isoNow: string, log: Log): void {
  const deviceRoot = scope.deviceRoot();
  const records = readRecords(deviceRoot, log);
  const unclaimed = PRIVATE_ITEMS.filter((item) => !records.has(item) && exists(join(deviceRoot, item)));
  if (unclaimed.length === 0) return;
  for (const item of unclaimed) records.set(item, recordOf(accountKey, isoNow));
  writePendingItems(deviceRoot, records);
}

/**
 * The stores soon begin anew in the home. Whatever interrupts this pass, the next start must know that the items still here
 * are no leftovers.
 */
function recordWhatMoves(pass: Pass): void {
  const toMove = PRIVATE_ITEMS.filter((item) => nextStep(pass, item) === 'move');
  for (const item of toMove) pass.records.set(item, newRecord(pass, item, 'pending'));
  writePendingItems(pass.deviceRoot, pass.records);
}

/** What starts have failed to move so far. */
export function getAccountMigrationStatus(scope: AccountScope, accountKey: string | undefined): MigrationStatus {
  const isStuck = ([item, { owner, stage, bootFailures }]: [string, PendingItem]) =>
    owner === accountKey && stage === 'pending' && bootFailures > 0 && exists(scope.devicePath(item));
  const items = [...recordsOrNone(scope.deviceRoot())].filter(isStuck).map(([item]) => item);
  const labels = [...new Set(items.map((item) => t(privateItemLabel(item))))];
  return { items, labels, summary: new Intl.ListFormat(getLocale()).format(labels) };
}

function recordsOrNone(deviceRoot: string): PendingItems {
  try {
    return readPendingItems(deviceRoot, () => {});
  } catch {
    return new Map(); // the next start explains it in the log
  }
}

function beginPass(
  scope: AccountScope,
  accountKey: string,
  startedAt: string,
  phase: Pass['phase'],
  log: Log,
): Pass | undefined {
  const deviceRoot = scope.deviceRoot();
  const home = scope.accountHomeRoot(accountKey);
  const records = readRecords(deviceRoot, log);
  const isDone = exists(join(home, MIGRATED_FLAG)) && !ownRecords(records, accountKey).length;
  if (isDone) return undefined;
  return { phase, accountKey, deviceRoot, home, startedAt, log, records, moved: [], failures: new Map() };
}

const readRecords = (deviceRoot: string, log: Log) =>
  readPendingItems(deviceRoot, (reason) =>
    log.warn(LOG_SOURCE, `[account-migration] 待搬清单读不出来，按空处理: ${reason}`),
  );

const warnOfUnwrittenList = (log: Log, error: unknown) =>
  log.warn(LOG_SOURCE, `[account-migration] 待搬清单写入失败: ${messageOf(error)}`);

function moveItems(pass: Pass, items: readonly string[], mayCopyLocked = false): void {
  for (const item of items) {
    const step = nextStep(pass, item);
    pass.failures.delete(item);
    try {
      steps[step](pass, item, mayCopyLocked);
    } catch (error) {
      pass.failures.set(item, { step, error });
    }
  }
}

const lockedItems = (pass: Pass) =>
  [...pass.failures].filter(([, { error }]) => isLockError(error)).map(([item]) => item);

type Step = 'leave' | 'forget' | 'tidy' | 'move' | 'putAway' | 'merge' | 'defer';

function nextStep(pass: Pass, item: string): Step {
  const known = pass.records.get(item);
  if (known && known.owner !== pass.accountKey) return 'leave';
  if (!exists(join(pass.deviceRoot, item))) return 'forget';
  if (known?.stage === 'cleanup') return 'tidy';
  if (holdsNoFiles(join(pass.home, item))) return 'move';
  if (!known) return 'putAway';
  return pass.phase === 'boot' ? 'merge' : 'defer';
}

const steps: Readonly<Record<Step, (pass: Pass, item: string, mayCopyLocked: boolean) => void>> = {
  leave: () => {},
  forget: ({ records }, item) => void records.delete(item),
  tidy: tidyRemnant,
  move(pass, item, mayCopyLocked) {
    const source = join(pass.deviceRoot, item);
    const target = join(pass.home, item);
    removeTreeQuietly(target); // at most empty folders
    const way = moveEntry(source, target, mayCopyLocked);
    pass.moved.push(item);
    if (way === 'copied') pass.log.info(LOG_SOURCE, '改名不成，已复制核对后搬进账号目录', { item });
    if (exists(source)) pass.records.set(item, newRecord(pass, item, 'cleanup'));
    else pass.records.delete(item);
  },
  /** The account has its own and nobody waits for this one. */
  putAway(pass, item) {
    const attic = join(pass.deviceRoot, ATTIC_DIR, item);
    moveEntry(join(pass.deviceRoot, item), exists(attic) ? `${attic}-${Date.now()}` : attic, false);
    pass.moved.push(`${item}(残留已归档)`);
  },
  merge(pass, item, mayCopyLocked) {
    // Deferred at the sign-in, the device's version is the older and fuller one. Once a start has failed on it, people
    // have been working with the account's.
    const deviceWins = pass.records.get(item)?.bootFailures === 0;
    const aside = asidePath(pass, 'account-before-merge', item);
    const failed = mergeEntry(join(pass.deviceRoot, item), join(pass.home, item), aside, { deviceWins, mayCopyLocked });
    if (failed.length > 0) throw failed[0];
    pass.moved.push(item);
    tidyRemnant(pass, item);
  },
  defer() {
    throw new CodedError('MERGE_AT_START', t('等重启后再合并'));
  },
};

function tidyRemnant(pass: Pass, item: string): void {
  const remnant = join(pass.deviceRoot, item);
  if (holdsNoFiles(remnant)) removeTreeQuietly(remnant);
  try {
    if (exists(remnant)) moveEntry(remnant, asidePath(pass, 'from-root', item), false);
    pass.records.delete(item);
  } catch {
    pass.records.set(item, newRecord(pass, item, 'cleanup')); // still in use; the next start tries again
  }
}

const asidePath = ({ home, startedAt }: Pass, reason: 'account-before-merge' | 'from-root', item: string) =>
  join(home, ATTIC_DIR, startedAt.replace(/[:.]/g, '-'), reason, item);

function newRecord({ records, accountKey, startedAt }: Pass, item: string, stage: PendingItem['stage']): PendingItem {
  return { ...recordOf(accountKey, startedAt), ...records.get(item), stage };
}

const recordOf = (owner: string, since: string): PendingItem => ({
  owner,
  stage: 'pending',
  since,
  bootFailures: 0,
  lastError: '',
});

function finishPass(pass: Pass): MoveResult {
  const { log, records, accountKey, deviceRoot, moved } = pass;
  for (const [item, { step, error }] of pass.failures) recordFailure(pass, item, step, error);
  try {
    writePendingItems(deviceRoot, records);
  } catch (error) {
    warnOfUnwrittenList(log, error);
  }
  const isRemaining = (item: string) =>
    exists(join(deviceRoot, item)) && (records.get(item)?.owner ?? accountKey) === accountKey;
  const remaining = PRIVATE_ITEMS.filter(isRemaining);
  const own = ownRecords(records, accountKey);
  if (remaining.length > 0) {
    log.warn(LOG_SOURCE, `[account-migration] 仍有未迁移项，下次启动重试: ${remaining.join(', ')}`);
  } else if (own.length === 0) writeFlag(pass);
  return { moved, pending: own.filter(([, { stage }]) => stage === 'pending').map(([item]) => item) };
}

function recordFailure(pass: Pass, item: string, step: Step, error: unknown): void {
  const { phase, log, records } = pass;
  const reason = messageOf(error);
  const isRecorded = step !== 'putAway';
  const isDeferred = isRecorded && phase === 'login';
  log.warn(
    LOG_SOURCE,
    isDeferred
      ? `[account-migration] 搬迁 ${item} 暂缓（${reason}），重启后在后台进程启动前再搬`
      : `[account-migration] 搬迁 ${item} 失败: ${reason}`,
  );
  if (!isRecorded) return;
  const known = newRecord(pass, item, 'pending');
  const bootFailures = known.bootFailures + (phase === 'boot' ? 1 : 0);
  records.set(item, { ...known, bootFailures, lastError: reason.slice(0, MAX_ERROR_LENGTH) });
}

/** Ends the moves for this account. Without it the next start looks again. */
function writeFlag({ home, startedAt, moved, log }: Pass): void {
  try {
    writeFileAtomicSync(join(home, MIGRATED_FLAG), JSON.stringify({ migratedAt: startedAt, moved }, null, 2));
  } catch (error) {
    log.warn(LOG_SOURCE, `[account-migration] 搬迁标记写入失败: ${messageOf(error)}`);
  }
}

const ownRecords = (records: PendingItems, accountKey: string) =>
  [...records].filter(([, { owner }]) => owner === accountKey);
