// Who is signed in, and how that ends.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { AccountContext } from '../accountContext.ts';
import { applyUserApiKeysFromService, ensureDefaultQuorvaneKey } from '../keysAfterSignIn.ts';
import { clearAccountStateOnLogout } from '../logout.ts';
import { findOwnMasterKey } from '../ownMasterKey.ts';
import { fieldText, shownUser } from '../userRecord.ts';
import type { DefineCommand } from './accountCommand.ts';

/**
 * Copied into the shared authState with Object.assign, so whoever holds that object sees the
 * sign-out as well.
 */
const signedOut = { authenticated: false, deviceId: '' };

/**
 * The client is read from the context at each status request instead of being taken out here, so
 * AUTH_STATUS can answer with user null as long as there is none.
 */
export function registerSessionCommands(registrar: Registrar, context: AccountContext, command: DefineCommand): void {
  const { authState, isAccountSwitchPending, log, scope } = context;
  const warn = (message: string) => (error: unknown) => log.warn('auth', message, { error: messageOf(error) });

  // Pages ask for it again and again; the saved session decides.
  registrar.handle('AUTH_STATUS', () => {
    const client = context.serviceAuth;
    if (!client) return { ...authState, user: null };
    const { loggedIn, user } = client.getAuthState();
    if (!loggedIn) Object.assign(authState, signedOut);
    else if (!authState.authenticated) {
      // Set before the refresh begins, so the next status request finds authenticated true and
      // starts no second refresh. The answer doesn't wait for the refresh or the keys.
      Object.assign(authState, { authenticated: true, deviceId: fieldText(user?.id) });
      client
        .tryRefreshAndMe()
        .then(() => applyUserApiKeysFromService(context))
        .catch(warn('AUTH_STATUS 后台刷新或 API Key 注入失败'));
    }
    return { ...authState, user: user && shownUser(user), ...(isAccountSwitchPending() && { isSwitching: true }) };
  });

  // For a user who knows that the service has news, as after a purchase.
  command('AUTH_FORCE_REFRESH_IDENTITY', { perMinute: 12 }, async (client) => {
    // When the refresh gives false, the user is fetched directly, and a failure of that fails the
    // command.
    if (!(await client.tryRefreshAndMe())) await client.fetchMe();
    if (!isAccountSwitchPending()) {
      // Each has its own catch, so one failing key fetch neither stops the other nor fails the
      // command.
      await Promise.all([
        applyUserApiKeysFromService(context).catch(warn('force refresh 后 API Key 注入失败')),
        ensureDefaultQuorvaneKey(context).catch(warn('force refresh 后 quorvane default key 注入失败')),
      ]);
    }
    // Read only after the waiting above, so that the answer has the user as the session holds it
    // by then.
    const user = client.readSession()?.user;
    return { ok: true, user: user ? shownUser(user) : null };
  });

  command('AUTH_LOGOUT', {}, (client) => {
    client.logout();
    Object.assign(authState, signedOut);
    clearAccountStateOnLogout(context);
    log.audit('auth', '用户已登出');
    // The answer spreads authState after signedOut was copied in, so it carries authenticated
    // false and an empty deviceId.
    return { ok: true, ...authState, user: null };
  });

  // From a team member's account back to the main account, when that is still signed in on this device.
  command('ACCOUNT_SWITCH', {}, (client) => {
    const master = findOwnMasterKey(scope.registry, client.readSession()?.user);
    // Checked before anything changes: without a saved access token for the main account, the
    // active account stays as it is.
    if (!master || !scope.registry.readHomeSession(master)?.accessToken) {
      throw new CodedError('ACCOUNT_NOT_ON_DEVICE', t('主账号没有在本机登录，请先退出当前账号，再用主账号登录'));
    }
    // The registry names the main account before the resync is scheduled, and authState is left
    // alone here.
    scope.registry.setRegistryActive(master);
    context.scheduleAccountResync();
    log.audit('auth', '已切换到主账号');
    return { ok: true };
  });
}
