// The one client of the vendor's account and billing services, and what the application does when the service tells it
// something about the user.

import { brandTokenWebPathAllowed } from '../../base/brand/accountService.ts';
import { getBrand } from '../../base/brand/current.ts';
import { type Loose, text } from '../../base/loose.ts';
import { IPC_CHANNELS } from '../../bridge/channels/index.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import { noteAccountOnDevice, readOrCreateInstallId } from '../../core/accounts/deviceMarkers.ts';
import type { SealedFields } from '../../core/accounts/sealedFields.ts';
import { createServiceAuth, type ServiceAuth } from '../../core/accounts/service/serviceAuth.ts';
import { userIdOf } from '../../core/accounts/userRecord.ts';
import type { AccountSwitch } from '../accountSwitch.ts';
import type { Desktop } from '../desktop.ts';
import type { MainWindow } from '../mainWindow/mainWindow.ts';
import type { Settings } from './settings.ts';

const APP_ID = 'quorvane-yelvo-app';

/** One record for everybody: it is changed, never replaced. */
export interface AuthFlags {
  authenticated: boolean;
  /**
   * Filled from the user's record through userIdOf. It is not the install id that
   * createServiceAuth gets under the same name.
   */
  deviceId: string;
}

export interface AccountClientNeeds {
  readonly desktop: Desktop;
  /**
   * Only the window of the moment is needed, and there may be none: then nothing is sent.
   */
  readonly mainWindow: Pick<MainWindow, 'current'>;
  readonly scope: AccountScope;
  readonly settings: Settings;
  readonly sealedFields: SealedFields;
  readonly accountSwitch: AccountSwitch;
}

export interface AccountClient {
  readonly serviceAuth: ServiceAuth;
  readonly authState: AuthFlags;
}

/**
 * Creates the client with callbacks that keep the flags, the settings and the window in step with
 * the service, then takes the first flags from the session that the client already has.
 */
export function createAccountClient(needs: AccountClientNeeds): AccountClient {
  const { desktop, mainWindow, scope, settings, sealedFields, accountSwitch } = needs;
  const { host, log } = desktop;
  const { auth } = settings.appConfig;
  // The user last announced to the window, as JSON, so that a refresh without news stays silent.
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
    // A function, because the account's folder changes with the active account.
    sessionDirResolver: () => scope.accountPath('auth'),
    onResolveAccountHome: accountSwitch.onLoginResolveAccountHome,
    // The flag falls before the reset is announced, so whoever reacts to the reset already finds
    // the user signed out. The window hears of it last.
    onSessionEvicted: (message) => {
      log.warn('auth-service', '会话被服务端强制下线', { message });
      // Otherwise the same user, signing in again, would be taken for old news and not be
      // announced.
      lastIdentity = '';
      authState.authenticated = false;
      settings.accountResets.notifyAccountReset();
      mainWindow.current()?.send(IPC_CHANNELS.AUTH_SESSION_EVICTED, { message, ts: Date.now() });
    },
    // The device's note is made at each refresh, even without a user or a window; only the message
    // to the window is held back when nothing is new.
    onIdentityRefreshed: (user) => {
      noteAccountOnDevice(scope, user);
      const identity = JSON.stringify(user);
      const window = mainWindow.current();
      if (!user || identity === lastIdentity || !window) return;
      // Set only once there is a window to tell. A user refreshed before that is therefore still
      // announced at a later refresh.
      lastIdentity = identity;
      window.send(IPC_CHANNELS.AUTH_IDENTITY_REFRESHED, { displayName: displayNameOf(user), ts: Date.now() });
    },
  });
  const { loggedIn, user } = serviceAuth.getAuthState();
  // The callbacks above and the caller share this object, so a change made by one is seen by the
  // other.
  const authState: AuthFlags = { authenticated: loggedIn, deviceId: userIdOf(user) };
  return { serviceAuth, authState };
}

/**
 * The first name that isn't empty counts: with an empty displayName and a nickname, the nickname
 * is shown, and the email only when both are empty.
 */
const displayNameOf = ({ displayName, nickname, email }: Loose): string =>
  text(displayName) || text(nickname) || text(email);
