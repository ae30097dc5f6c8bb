// The language of the interface. Every window follows a choice at once. It belongs to the settings of the signed-in user;
// on the sign-in page it belongs to the device, until somebody signs in.

import { broadcastToRenderers } from '../base/broadcast.ts';
import { getMainLocaleState, markLocaleFromConfig, markPendingUserLocale } from '../base/texts/mainLocale.ts';
import { getLocale, t } from '../base/texts/translate.ts';
import { isSupportedLocale } from '../base/texts/uiLocale.ts';
import { IPC_CHANNELS } from '../bridge/channels/index.ts';
import type { Registrar } from '../bridge/handlers.ts';
import type { AccountContext } from '../core/accounts/accountContext.ts';
import { readDeviceLocale, writeDeviceLocale } from './deviceLocale.ts';
import type { Settings } from './steps/openSettings.ts';

export interface UiLanguageNeeds extends Pick<Settings, 'appConfig'>, Pick<AccountContext, 'authState' | 'scope'> {
  readonly userSettings: Pick<Settings['userSettings'], 'saveUserConfigOverrides'>;
}

export function openUiLanguage(registrar: Registrar, needs: UiLanguageNeeds): void {
  const { appConfig, authState, scope, userSettings } = needs;
  settleAtStart(needs);
  registrar.handle(IPC_CHANNELS.LOCALE_SET, (_from, locale) => {
    if (!isSupportedLocale(locale)) throw new Error(t('LOCALE_SET 非法语言: {p0}', { p0: String(locale) }));
    appConfig.locale = locale;
    // While nobody is signed in, the settings in use are still those of whoever signed out last.
    const isForNextUser = !authState.authenticated && scope.getActiveAccountKey() ? true : undefined;
    if (!isForNextUser) userSettings.saveUserConfigOverrides();
    writeDeviceLocale(scope.deviceRoot(), locale, isForNextUser);
    markLocaleFromConfig(locale);
    // It waits there for whoever tells the agent runtime.
    markPendingUserLocale(locale);
    broadcastToRenderers(IPC_CHANNELS.LOCALE_CHANGED, locale);
    return { ok: true, locale, agentLocale: null };
  });
}

/** The sign-in page speaks what the device showed last, and so does a new user who picked it there. */
function settleAtStart({ appConfig, authState, scope, userSettings }: UiLanguageNeeds): void {
  const { locale, isForNextUser } = readDeviceLocale(scope.deviceRoot());
  const isNewUser = getMainLocaleState().source === 'os' && isForNextUser === true;
  if (isSupportedLocale(locale) && (!authState.authenticated || isNewUser)) {
    appConfig.locale = locale;
    markLocaleFromConfig(locale);
  }
  if (authState.authenticated && (locale !== getLocale() || isForNextUser)) {
    if (isNewUser) userSettings.saveUserConfigOverrides();
    writeDeviceLocale(scope.deviceRoot(), getLocale());
  }
}
