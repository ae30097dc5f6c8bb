// Whoever signs in works in a home of their own before anything of the new session is written.

import { messageOf } from '../../base/errors/messageOf.ts';
import { flushCoalescedWritesSync } from '../../base/files/coalescedWrite.ts';
import type { Log } from '../../base/log/log.ts';
import type { AccountScope } from './accountScope.ts';
import { keepDeviceRootFor, migrateLegacyToAccount } from './moving/movePass.ts';
import { deriveAccountKey, registryEntryForUser, userIdOf } from './userRecord.ts';

export interface HomeSwitch {
  readonly switched: boolean;
  /** The account active afterwards. */
  readonly key: string | undefined;
}

export interface HomeSwitchOptions {
  readonly log: Log;
  /** Called after every real switch: the application must start anew, so that nothing of the previous account remains. */
  readonly onSwitched: (key: string, previous: string | undefined) => void;
}

/**
 * Call it before the new session is saved. What the first user on a device wrote before the sign-in comes along, and
 * nobody else ever gets it. While it can't move, that user goes on in the device root, and the next start moves
 * everything. In every other case the switch is made, and what failed is thrown after it.
 */
export function switchAccountHomeForUser(
  scope: AccountScope,
  user: unknown,
  { log, onSwitched }: HomeSwitchOptions,
): HomeSwitch {
  const { registry } = scope;
  const previous = scope.getActiveAccountKey();
  const key = registry.resolveAccountKey(deriveAccountKey(user));
  if (!key || key === previous) return { switched: false, key: previous };
  const id = userIdOf(user);
  if (previous && id && registry.readRegistry().accounts[previous]?.serverUserId === id) {
    log.info('account', '回归用户（id 命中当前 home owner），留在当前 home', { home: previous.slice(0, 6) });
    return { switched: false, key: previous };
  }

  const now = new Date().toISOString();
  const failures: unknown[] = [];
  const succeeds = (work: () => unknown): boolean => {
    try {
      work();
      return true;
    } catch (error) {
      failures.push(error);
      return false;
    }
  };
  succeeds(flushCoalescedWritesSync);
  // Without an active account, the registry still knows who had to go on in the device root.
  const holder = previous ?? registry.resolveAccountKey(registry.readRegistry().activeKey) ?? key;
  if (holder === key || succeeds(() => keepDeviceRootFor(scope, holder, now, log))) {
    // The data moves before the stores look into the new home: what they create there would stand in its way.
    const hasMoved = succeeds(() => migrateLegacyToAccount(scope, key, now, log));
    succeeds(() => registry.setRegistryActive(key, registryEntryForUser(user, now)));
    if (!hasMoved && holder === key) throw failures[0];
  }
  scope.setActiveAccountKey(key);
  log.info('account', '登录切到账号 home（进程内重作用域）', {
    from: previous?.slice(0, 6) ?? '(none)',
    to: key.slice(0, 6),
  });
  try {
    onSwitched(key, previous);
  } catch (error) {
    log.warn('account', '切换账号后的重启安排失败', { error: messageOf(error) });
  }
  if (failures.length > 0) throw failures[0];
  return { switched: true, key };
}
