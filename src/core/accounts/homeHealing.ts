// Brings a session that was saved in another user's home back to its own. The session stays where it was found until its
// own home and the registry have it, so a start that ends half-way is made good by the next. Where only the id changed,
// since the service merged two accounts, the home gets the new one.

import { existsSync, rmSync } from 'node:fs';
import { messageOf } from '../../base/errors/messageOf.ts';
import { writeFileAtomicSync } from '../../base/files/atomicWrite.ts';
import type { Log } from '../../base/log/log.ts';
import type { Loose } from '../../base/loose.ts';
import type { AccountScope } from './accountScope.ts';
import {
  deriveAccountKey,
  isRegisteredPhone,
  type RegistryEntry,
  registryEntryForUser,
  userIdOf,
} from './userRecord.ts';

export interface HealResult {
  readonly evicted: number;
  /** The active account is another one now. */
  readonly repointedActive: boolean;
}

export function selfHealAccountHomes(scope: AccountScope, log: Log): HealResult {
  const activeBefore = scope.getActiveAccountKey();
  let evicted = 0;
  let repointedActive = false;
  for (const home of scope.registry.accountKeys()) {
    const stray = findStraySession(scope, home);
    if (!stray) continue;
    try {
      if (isRegisteredPhone(stray.owner, stray.session.user)) {
        scope.registry.renewOwner(home, stray.session.user);
        continue;
      }
      const wasActive = home === activeBefore;
      bringHome(scope, home, stray, wasActive);
      evicted += 1;
      repointedActive ||= wasActive;
      const [from, to, ownerId, sid] = [home, stray.key, stray.owner.serverUserId ?? '', stray.userId].map((text) =>
        text.slice(0, 6),
      );
      log.info('account', '自愈：驱逐寄生 session 回正确 home', { from, to, ownerId, sid });
    } catch (error) {
      log.warn('account', '自愈寄生 session 失败（不致命）', { home: home.slice(0, 6), error: messageOf(error) });
    }
  }
  return { evicted, repointedActive };
}

interface StraySession {
  readonly session: Loose;
  readonly userId: string;
  /** What the registry says of whoever the home belongs to. */
  readonly owner: RegistryEntry;
  /** The account that the session belongs to. */
  readonly key: string;
}

function findStraySession({ registry }: AccountScope, home: string): StraySession | undefined {
  const session = registry.readHomeSession(home);
  const userId = userIdOf(session?.user);
  const owner = registry.readRegistry().accounts[home];
  if (!session || !userId || !owner?.serverUserId || owner.serverUserId === userId) return undefined;
  const key = registry.resolveAccountKey(deriveAccountKey(session.user));
  return key && key !== home ? { session, userId, owner, key } : undefined;
}

function bringHome(
  scope: AccountScope,
  home: string,
  { session, userId, key }: StraySession,
  wasActive: boolean,
): void {
  const { registry } = scope;
  const ownPlace = registry.sessionPath(key);
  if (!existsSync(ownPlace)) writeFileAtomicSync(ownPlace, JSON.stringify(session, null, 2));
  const { activeKey, accounts } = registry.readRegistry();
  const entry = {
    ...accounts[key],
    ...registryEntryForUser(session.user, new Date().toISOString()),
    serverUserId: userId,
  };
  registry.writeRegistry({ activeKey: wasActive ? key : activeKey, accounts: { ...accounts, [key]: entry } });
  rmSync(registry.sessionPath(home));
  if (wasActive) scope.setActiveAccountKey(key);
}
