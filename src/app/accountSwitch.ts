// Whoever signs in works in a home of their own. When that is another one than before, the application starts anew, so
// that nothing of the previous account stays in memory. The window stays and says what it waits for.

import { setTimeout as wait } from 'node:timers/promises';
import { forgetSpendGuardBalance } from '../base/billing/spendGuard.ts';
import { messageOf } from '../base/errors/messageOf.ts';
import type { Log } from '../base/log/log.ts';
import type { Loose } from '../base/loose.ts';
import { relaunch } from '../base/relaunch.ts';
import type { AccountScope } from '../core/accounts/accountScope.ts';
import { noteAccountOnDevice } from '../core/accounts/deviceMarkers.ts';
import { switchAccountHomeForUser } from '../core/accounts/homeSwitch.ts';
import { deriveAccountKey } from '../core/accounts/userRecord.ts';
import type { UserSettings } from '../core/settings/userSettings.ts';
import type { Desktop } from './desktop.ts';
import type { MainWindow } from './mainWindow/mainWindow.ts';

const RELOAD_AFTER_MS = 500;
const RELAUNCH_AFTER_MS = 300;
/** A page that hangs holds up nothing. */
const RELOAD_PATIENCE_MS = 10_000;

export interface AccountSwitchNeeds {
  readonly desktop: Pick<Desktop, 'host'> & { readonly log: Log };
  readonly mainWindow: Pick<MainWindow, 'current'>;
  readonly scope: AccountScope;
  readonly userSettings: Pick<
    UserSettings,
    'accountConfigClearedByLogout' | 'restoreAccountConfigAfterRelogin' | 'saveUserConfigOverrides'
  >;
}

export class AccountSwitch {
  readonly #needs: AccountSwitchNeeds;
  #isPending = false;

  constructor(needs: AccountSwitchNeeds) {
    this.#needs = needs;
  }

  /** From a switch until the application ends. What is in memory then belongs to the previous account. */
  readonly isPending = (): boolean => this.#isPending;

  /** Called at every sign-in, before its session is saved. */
  readonly onLoginResolveAccountHome = (user: Loose): void => {
    const { desktop, scope, userSettings } = this.#needs;
    const { log } = desktop;
    try {
      noteAccountOnDevice(scope, user);
      forgetSpendGuardBalance();
      const { switched, key } = switchAccountHomeForUser(scope, user, { log, onSwitched: this.scheduleAccountResync });
      if (switched || !key || !deriveAccountKey(user)) return;
      if (userSettings.accountConfigClearedByLogout()) userSettings.restoreAccountConfigAfterRelogin();
      else userSettings.saveUserConfigOverrides(); // with the language picked on the sign-in page
    } catch (error) {
      log.warn('account', `登录账号 home 解析失败: ${messageOf(error)}`);
    }
  };

  /** The window first, which then shows nothing of the previous account, then the whole application. */
  readonly scheduleAccountResync = (): void => {
    if (this.#isPending) return;
    this.#isPending = true;
    void this.#startAnew();
  };

  async #startAnew(): Promise<void> {
    const { desktop, mainWindow } = this.#needs;
    // The page that asked for the sign-in gets its answer first.
    await wait(RELOAD_AFTER_MS);
    const window = mainWindow.current();
    const reloaded = window?.reload().then(
      () => true,
      () => false,
    );
    const isFresh = await Promise.race([reloaded, wait(RELOAD_PATIENCE_MS, false)]);
    await wait(RELAUNCH_AFTER_MS); // the page asks who is coming
    await relaunch(desktop.host, process.argv.slice(2), isFresh ? window : undefined);
  }
}
