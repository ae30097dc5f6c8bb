// Finds out whose data the application opens, and brings into that account's home what isn't there yet. Nothing here
// keeps the application from starting: at worst private data stays in the device root until the next start.

import { readFileSync } from 'node:fs';
import { messageOf } from '../../base/errors/messageOf.ts';
import { parseJsonFile } from '../../base/files/jsonFile.ts';
import type { Log } from '../../base/log/log.ts';
import { record } from '../../base/loose.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import { applyPendingImport } from '../../core/accounts/archive/pendingImport.ts';
import { selfHealAccountHomes } from '../../core/accounts/homeHealing.ts';
import { healMismatchedAccountLinks, mergePendingForCanonical } from '../../core/accounts/moving/aliasMerge.ts';
import { migrateLegacyToAccountAtBoot } from '../../core/accounts/moving/movePass.ts';
import { deriveAccountKey, isUserProfile, registryEntryForUser } from '../../core/accounts/userRecord.ts';
import { joinAgentHomes } from '../../core/models/agentHome/joinHomes.ts';
import { noteOldSessions } from '../../features/migration/oldConversations.ts';
import { leaveRunsToPeople } from '../../features/tasks/resuming/movedRuns.ts';

/**
 * The log gets only the start of an account key: `0123456789abcdef` would appear as `012345`.
 */
const SHOWN_KEY_DIGITS = 6;

export async function resolveAccount(scope: AccountScope, log: Log): Promise<void> {
  // For steps that may fail without stopping the ones after them. It doesn't await, so it covers
  // what `work` throws synchronously and not a promise that rejects later.
  const attempt = (warning: string, work: () => unknown) => {
    try {
      work();
    } catch (error) {
      log.warn('account', warning, { error: messageOf(error) });
    }
  };

  attempt('账号链接自愈失败（不致命）', () => healMismatchedAccountLinks(scope, log));
  try {
    const found = findAccountKey(scope, log);
    if (!found) {
      log.info('account', '无活跃账号（未登录），私有数据暂用 userData 根，首次登录后迁移');
      return;
    }
    // Set before the steps below, which work on the active account's home.
    scope.setActiveAccountKey(found);
    applyPendingImport(scope, log, {
      joinAgentHomes,
      prepare(staging, home) {
        noteOldSessions(staging, home);
        leaveRunsToPeople(staging);
      },
    });
    attempt('账号自愈失败（不致命）', () => selfHealAccountHomes(scope, log));
    // Asked again, since the import and the healing have run in between; `found` serves if no
    // account is active any more.
    const key = scope.getActiveAccountKey() ?? found;
    attempt('账号合并迁移失败（不致命）', () => mergePendingForCanonical(scope, key, log));

    const now = new Date().toISOString();
    // Awaited before the session is read below: a session from the device root may only now have
    // reached the home. Items still pending are left for the next start.
    const { moved, pending } = await migrateLegacyToAccountAtBoot(scope, key, now, { log });
    if (pending.length > 0) {
      log.warn('account-migration', '登录前的本机数据仍有未搬进账号的，下次启动再试', { items: pending });
    }
    const user = record(scope.registry.readHomeSession(key)).user;
    // The key becomes the active one in the registry even when the session holds no usable
    // profile; the entry then gets no new details.
    scope.registry.setRegistryActive(key, isUserProfile(user) ? registryEntryForUser(user, now, 'start') : {});
    log.info('account', '活跃账号已解析', { key: key.slice(0, SHOWN_KEY_DIGITS), moved: moved.length });
  } catch (error) {
    // Reached when a step outside `attempt` throws. The steps after it are skipped, but the
    // promise still resolves, so the start goes on.
    log.warn('account', 'boot 账号解析失败，回落根目录', { error: messageOf(error) });
  }
}

/** The account of the last run; where that isn't noted, whoever a saved session belongs to. */
function findAccountKey(scope: AccountScope, log: Log): string | undefined {
  const { registry } = scope;
  // The registry's `activeKey` comes first, and the session in the device root is read only if
  // that is missing. With neither, the search goes on through the sessions in the account homes.
  const known = registry.resolveAccountKey(registry.readRegistry().activeKey ?? deriveAccountKey(sessionUser(scope)));
  if (known) return known;
  const newest = registry.findActiveKeyFromAccountSessions();
  if (newest) {
    const key = newest.slice(0, SHOWN_KEY_DIGITS);
    log.info('account', 'registry 缺失,从账号 session 目录恢复 activeKey', { key });
  }
  return newest;
}

/** From the time before accounts had homes. */
function sessionUser(scope: AccountScope): unknown {
  try {
    // On a device without this file `readFileSync` throws, which counts as no user and not as a
    // failure.
    return record(parseJsonFile(readFileSync(scope.devicePath('auth', 'service-auth-session.json'), 'utf8'))).user;
  } catch {
    return undefined;
  }
}
