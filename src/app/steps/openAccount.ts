// The one client of the vendor's account and billing services, and what the application does when the service tells it
// something about the user.

import { brandTokenWebPathAllowed } from '../../base/brand/accountService.ts';
import { getBrand, getRestrictedBrand } from '../../base/brand/current.ts';
import { type Loose, text } from '../../base/loose.ts';
import { send } from '../../bridge/pushes.ts';
import type { AccountContext, AuthState } from '../../core/accounts/accountContext.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import { openBrandChannel } from '../../core/accounts/brandChannel/brandChannel.ts';
import { noteAccountOnDevice, readOrCreateInstallId } from '../../core/accounts/deviceMarkers.ts';
import { AccountServices, clearAccountStateOnLogout } from '../../core/accounts/logout.ts';
import type { SealedFields } from '../../core/accounts/sealedFields.ts';
import { createServiceAuth, type ServiceAuth } from '../../core/accounts/service/serviceAuth.ts';
import { userIdOf } from '../../core/accounts/userRecord.ts';
import { AccountSwitch } from '../accountSwitch.ts';
import type { Desktop } from '../desktop.ts';
import type { MainWindow } from '../mainWindow/mainWindow.ts';
import { type ServerProviderTaker, takeServerProviders } from '../serverProviders.ts';
import type { Settings } from './openSettings.ts';

/**
 * Sent when the brand has no header value of its own.
 */
const APP_ID = 'quorvane-yelvo-app';

export interface AccountNeeds {
  readonly desktop: Desktop;
  readonly mainWindow: Pick<MainWindow, 'current'>;
  readonly scope: AccountScope;
  readonly settings: Settings;
  readonly sealedFields: SealedFields;
  /** Absent in an application that makes no media. */
  readonly serverProviders?: () => ServerProviderTaker | undefined;
}

/** What the account's commands work with, except for the models. */
export function openAccount(needs: AccountNeeds): AccountContext & { readonly serviceAuth: ServiceAuth } {
  // The order below matters: the flags and the logout services exist before the client whose
  // callbacks use them, and the stored session is read only after the client has been created.
  const { desktop, mainWindow, scope, settings, sealedFields } = needs;
  const { host, log } = desktop;
  const { appConfig, accountResets, userSettings } = settings;
  const { auth } = appConfig;
  const accountSwitch = new AccountSwitch({ desktop, mainWindow, scope, userSettings });
  // Starts as signed out and is filled in further down. The callbacks, the caller and the returned
  // context hold this same object, so it has to be changed in place.
  const authState: AuthState = { authenticated: false, deviceId: '' };
  const services = new AccountServices(log);
  // Does no more than announce the reset; whoever has registered with accountResets clears up its
  // own part.
  const onLogout = () => accountResets.notifyAccountReset();
  // JSON of the user last announced to a window; it is emptied on eviction.
  let lastIdentity = '';

  const serviceAuth = createServiceAuth({
    baseUrl: text(auth?.api?.baseUrl),
    fetch: host.system.fetch,
    appId: getBrand()?.appIdHeader ?? APP_ID,
    brand: getBrand()?.brandHeader,
    deviceId: readOrCreateInstallId(scope.deviceRoot()),
    tokenWebPathAllowed: brandTokenWebPathAllowed(),
    skipAuth: auth?.development?.skipLogin === true,
    sealedFields,
    // Asked for by call, so that after a change of account the session is looked for in the new
    // account's folder.
    sessionDirResolver: () => scope.accountPath('auth'),
    onResolveAccountHome: accountSwitch.onLoginResolveAccountHome,
    onSessionEvicted: (message) => {
      // The flag is still false while the client is being created, so an eviction reported then
      // clears nothing and tells nobody. A second report of the same eviction ends here too.
      if (!authState.authenticated) return; // it ended before this start
      log.warn('auth-service', '会话被服务端强制下线', { message });
      // Without this, the same user signing in again would count as already announced.
      lastIdentity = '';
      // Set before the clearing, so that code run by it no longer sees a signed-in user.
      authState.authenticated = false;
      clearAccountStateOnLogout({ onLogout, services });
      send(mainWindow.current(), 'AUTH_SESSION_EVICTED', { message, ts: Date.now() });
    },
    // The account's home stays the same and only its owner in the registry is renewed. Without an
    // active account there is no home to renew.
    onUserIdChanged: (user) => {
      const home = scope.getActiveAccountKey();
      if (home) scope.registry.renewOwner(home, user);
    },
    onProviderConfigs: (configs) => {
      // Asked for anew each time, as the taker may be absent or come later. Configs that arrive
      // without one are dropped here.
      const taker = needs.serverProviders?.();
      if (taker) takeServerProviders(taker, configs, log);
    },
    // Notes the account on the device at each refresh, but tells the window only of a user that
    // differs from the last one. Two refreshes with the same user give one message.
    onIdentityRefreshed: (user) => {
      noteAccountOnDevice(scope, user);
      const identity = JSON.stringify(user);
      const window = mainWindow.current();
      // Without a window the user isn't remembered as announced, so a later refresh can still
      // tell.
      if (!user || identity === lastIdentity || !window) return;
      lastIdentity = identity;
      send(window, 'AUTH_IDENTITY_REFRESHED', { displayName: displayNameOf(user), ts: Date.now() });
    },
  });
  const brand = getRestrictedBrand();
  // Only a restricted brand has a channel; otherwise this is falsy, and the context gets no
  // brandChannel key at all.
  const brandChannel = brand && openBrandChannel(brand, serviceAuth);
  // Registered before the possible logout below, so that the channel forgets its account in that
  // case too.
  if (brandChannel) accountResets.onAccountReset(brandChannel.forgetAccount);
  const { loggedIn, user } = serviceAuth.getAuthState();
  // Changes the existing object, since the callbacks already hold it; a new one would leave them
  // with the old flags. deviceId takes the user's id here, not the install id given to the client.
  Object.assign(authState, { authenticated: loggedIn, deviceId: userIdOf(user) });
  // Whoever signed out before this start has left nothing in use. Before the first sign-in there is nobody's yet.
  if (!loggedIn && scope.getActiveAccountKey()) onLogout();
  return {
    serviceAuth,
    ...(brandChannel && { brandChannel }),
    authState,
    scope,
    appConfig,
    log,
    writeUserConfigOverrides: userSettings.writeUserConfigOverrides,
    isAccountSwitchPending: accountSwitch.isPending,
    scheduleAccountResync: accountSwitch.scheduleAccountResync,
    onLogout,
    services,
  };
}

/**
 * An empty name is passed over: displayName first, then nickname, then email. If all three are
 * empty, so is the result.
 */
const displayNameOf = ({ displayName, nickname, email }: Loose): string =>
  text(displayName) || text(nickname) || text(email);
