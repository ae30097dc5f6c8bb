// Takes over what an import left ready, at the start of the application. It only adds: whatever the account has on this
// computer stays, but of two memories with the same key the newer one counts. A start that ends half-way is made good by
// the next one, three times at most.

import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeJsonAtomic } from '../../../base/files/atomicWrite.ts';
import { parseJsonFile } from '../../../base/files/jsonFile.ts';
import { removeTreeQuietly } from '../../../base/files/removeTree.ts';
import type { Log } from '../../../base/log/log.ts';
import { number, record, text } from '../../../base/loose.ts';
import type { AccountScope } from '../accountScope.ts';
import { entriesOf } from '../moving/databaseFiles.ts';
import { mayTravel } from './categories.ts';
import { MoveHistory } from './history.ts';
import { type JoinAgentHomes, takeIn } from './takeIn.ts';

const MAX_TRIES = 3;

export interface PendingImport {
  /** "root" when nobody had ever signed in. */
  readonly accountKey: string;
  readonly staging: string;
  /** ISO time. */
  readonly at: string;
  readonly sourceFile: string;
  /** Of its entry in the history. */
  readonly moveId: string;
  /** Starts that have begun to take it over. */
  readonly tries: number;
}

/** What only those know whose files they are. */
export interface ImportSteps {
  /** Called before anything of the first folder moves into the second, once at each try. */
  readonly prepare: (staging: string, home: string) => void;
  readonly joinAgentHomes: JoinAgentHomes;
}

export const pendingImportPath = (scope: Pick<AccountScope, 'devicePath'>): string =>
  scope.devicePath('pending-data-import.json');

/** Call it once the account is known, before anything reads its home. Never fails. */
export function applyPendingImport(scope: AccountScope, log: Log, steps: ImportSteps): void {
  const path = pendingImportPath(scope);
  try {
    const pending = existsSync(path) ? readPending(path) : undefined;
    removeAbandoned(scope, pending?.staging);
    if (!pending) return;
    const isOurs = pending.accountKey !== '' && dirname(pending.staging) === scope.deviceRoot();
    const isOver = !isOurs || !existsSync(pending.staging) || takeOver(scope, pending, log, steps);
    if (!isOver) return;
    if (isOurs) removeTreeQuietly(pending.staging);
    rmSync(path, { force: true });
  } catch (error) {
    log.warn('data-migration', '数据导入合并失败（本机原有数据未受影响）', { err: messageOf(error) });
  }
}

/** False when the next start has to go on with it. */
function takeOver(scope: AccountScope, pending: PendingImport, log: Log, steps: ImportSteps): boolean {
  const { accountKey, staging, moveId, tries } = pending;
  const homeKey = accountKey === 'root' ? undefined : (scope.registry.resolveAccountKey(accountKey) ?? accountKey);
  const home = homeKey ? scope.accountHomeRoot(homeKey) : scope.privateRoot();
  const history = new MoveHistory(home);
  if (tries >= MAX_TRIES) {
    history.setStatus(moveId, 'failed');
    return true;
  }
  writeJsonAtomic(pendingImportPath(scope), { ...pending, tries: tries + 1 });
  mkdirSync(home, { recursive: true });
  steps.prepare(staging, home);
  const failures = entriesOf(staging)
    .filter(mayTravel)
    .flatMap((entry) =>
      takeIn(staging, home, entry, steps.joinAgentHomes).map((error) => ({ entry, err: messageOf(error) })),
    );
  for (const failure of failures) log.warn('data-migration', '数据导入：条目合并失败（跳过）', failure);
  // What is in use now may be free at the next start.
  if (failures.length > 0 && tries + 1 < MAX_TRIES) return false;
  history.setStatus(moveId, failures.length > 0 ? 'partly' : 'done');
  log.info('data-migration', '数据导入已合并生效（只新增，重复数据自动去重）', { accountKey: accountKey.slice(0, 6) });
  return true;
}

/** What an export or an import left that was killed on its way: nobody else would ever delete these copies. */
function removeAbandoned(scope: AccountScope, inUse: string | undefined): void {
  for (const name of readdirSync(scope.deviceRoot())) {
    const path = scope.devicePath(name);
    if (path !== inUse && /^(data-export-staging$|import-staging-)/.test(name)) removeTreeQuietly(path);
  }
}

function readPending(path: string): PendingImport {
  let stored: unknown;
  try {
    stored = parseJsonFile(readFileSync(path, 'utf8'));
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error;
  }
  const { accountKey, staging, at, sourceFile, moveId, tries } = record(stored);
  return {
    ...{ accountKey: text(accountKey), staging: text(staging), at: text(at), sourceFile: text(sourceFile) },
    ...{ moveId: text(moveId), tries: number(tries) },
  };
}
