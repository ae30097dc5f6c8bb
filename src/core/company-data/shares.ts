// Databases that a main account shares with its sub-accounts. The runtime service keeps the shares; grants follow them.

import { readFileSync } from 'node:fs';
import { CodedError } from '../../base/codedError.ts';
import { jsonIn, type Loose, list, present, record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { fieldText, isAccountOwner } from '../accounts/userRecord.ts';
import type { YelvoApiClient } from '../runtime/client.ts';
import { type DataSourceGrants, ownerGrantKeys, strList } from './grants.ts';

export interface DbShare {
  readonly name: string;
  readonly accounts: readonly string[];
  readonly departments: readonly string[];
  /** ISO time. */
  readonly updatedAt?: string;
}

export interface DbShareStatus {
  /** What this account shares with others. */
  readonly shares: readonly DbShare[];
  /** The names of what others share with it. */
  readonly sharedSources: readonly string[];
  /** The file in which every share was noted. */
  readonly sharedAuditLog: string | null;
}

const SHARE_TIMEOUT_MS = 60_000;

/**
 * Takes whatever the service answered: shares without a name are dropped, and an empty log path
 * becomes null.
 */
export function parseDbShareStatus(status: unknown): DbShareStatus {
  const { shares, sharedSources, sharedAuditLog } = record(status);
  return {
    shares: list(shares)
      .map(record)
      .filter(({ name }) => text(name) !== '')
      .map(({ name, accounts, departments, updatedAt }) =>
        present<DbShare>({
          name: text(name),
          accounts: strList(accounts),
          departments: strList(departments),
          ...(updatedAt ? { updatedAt: String(updatedAt) } : {}),
        }),
      ),
    sharedSources: strList(sharedSources),
    sharedAuditLog: text(sharedAuditLog) || null,
  };
}

/** Nothing when the service doesn't say. */
export async function fetchDbShareStatus(client: Pick<YelvoApiClient, 'get'>): Promise<DbShareStatus | undefined> {
  try {
    return parseDbShareStatus(await client.get('/v1/db/status'));
  } catch {
    return undefined;
  }
}

/** Also what was taken back since then. */
export function sourcesOnceSharedToMe(
  logPath: string | null,
  who: { readonly me: string; readonly master: string; readonly department: string },
): readonly string[] {
  const [me, master, department] = [who.me.trim(), who.master.trim(), who.department.trim()];
  // Without both names no entry could be matched to this account, so the log isn't even opened.
  if (!logPath || !me || !master) return [];
  let lines: readonly string[];
  try {
    lines = readFileSync(logPath, 'utf8').split('\n');
  } catch {
    return [];
  }
  // Only grants are looked at, so a share that was withdrawn later still counts. An account
  // without a department matches by its own name alone.
  const isForMe = ({ event, owner, accounts, departments }: Loose) =>
    event === 'grant' &&
    fieldText(owner) === master &&
    (strList(accounts).includes(me) || (department !== '' && strList(departments).includes(department)));
  // The search for the word spares parsing the other lines. It may stand elsewhere in a line, so
  // the event itself is compared afterwards.
  const shared = lines.filter((line) => line.includes('"grant"')).map((line) => record(jsonIn(line)));
  return [...new Set(shared.filter(isForMe).map(({ source }) => text(source)))].filter(Boolean);
}

/**
 * All checks come before the first request. The service is changed first and the grants after it,
 * so when the service refuses, the error goes to the caller and the grants stay as they were.
 */
export async function changeDbSourceShare(
  client: Pick<YelvoApiClient, 'get' | 'post'>,
  user: unknown,
  wanted: Loose,
  grants: Pick<DataSourceGrants, 'syncShareIntoGrants'>,
): Promise<unknown> {
  const master = ownerGrantKeys(user);
  if (master.length === 0 || !isAccountOwner(user)) refuse('OWNER_REQUIRED', t('只有主账号能共享数据源'));
  const name = text(wanted.name).trim();
  if (name === '') refuse('SOURCE_NAME_MISSING', t('缺少数据源名'));
  const { action } = wanted;
  if (action !== 'share' && action !== 'unshare') refuse('UNKNOWN_ACTION', t('共享操作只能是共享或撤销'));
  const accounts = strList(wanted.accounts);
  const departments = strList(wanted.departments);
  // Past the next check this is true only for an 'unshare' that names no account and no
  // department.
  const isForNobody = accounts.length + departments.length === 0;
  if (action === 'share' && isForNobody) refuse('NOBODY_CHOSEN', t('请至少选一个子账号或部门'));
  // Has to be asked before the change, while the service still lists who has the share.
  const before = isForNobody ? await fetchDbShareStatus(client) : undefined;
  // Empty when the status couldn't be had or the share isn't in it.
  const losing = before?.shares.find((share) => share.name === name)?.accounts ?? [];
  const body = {
    ...{ name, action },
    ...(accounts.length > 0 && { accounts }),
    ...(departments.length > 0 && { departments }),
  };
  const answer = await client.post('/v1/db/sources', body, SHARE_TIMEOUT_MS, ['accounts', 'departments']);
  // If 'sales' was shared with a1 and a2 and is withdrawn without naming anybody, the grants are
  // told a1 and a2. If only a1 is named, they are told a1. Departments aren't passed on.
  grants.syncShareIntoGrants(master, name, isForNobody ? losing : accounts, action);
  return answer;
}

/**
 * Declared as never returning, so the compiler knows that after the checks the action is 'share'
 * or 'unshare'.
 */
function refuse(code: string, message: string): never {
  throw new CodedError(code, message);
}
