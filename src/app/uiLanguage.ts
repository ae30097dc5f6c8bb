// The language of the interface. Every window follows a choice at once. It belongs to the settings of the signed-in user;
// on the sign-in page it belongs to the device, until somebody signs in.

import { messageOf } from '../base/errors/messageOf.ts';
import type { Log } from '../base/log/log.ts';
import {
  flushPendingUserLocale,
  getMainLocaleState,
  type MainLocaleState,
  markLocaleFromConfig,
  markPendingUserLocale,
} from '../base/texts/mainLocale.ts';
import { getLocale } from '../base/texts/translate.ts';
import { isSupportedLocale, SUPPORTED_LOCALES, type UiLocale } from '../base/texts/uiLocale.ts';
import type { Registrar } from '../bridge/handlers.ts';
import { oneOf } from '../bridge/payloadChecks.ts';
import { broadcast } from '../bridge/pushes.ts';
import type { AgentLocaleResult } from '../bridge/requests/app.ts';
import type { AccountContext } from '../core/accounts/accountContext.ts';
import { readDeviceLocale, writeDeviceLocale } from './deviceLocale.ts';
import type { Settings } from './steps/openSettings.ts';

export interface UiLanguageNeeds extends Pick<Settings, 'appConfig'>, Pick<AccountContext, 'authState' | 'scope'> {
  readonly userSettings: Pick<Settings['userSettings'], 'saveUserConfigOverrides'>;
  readonly settingsStore: Settings['settingsStore'];
  /** Null while the agent runtime isn't ready. */
  readonly syncAgentLocale?: (state: MainLocaleState) => Promise<AgentLocaleResult | null>;
  readonly log: Log;
}

export function openUiLanguage(registrar: Registrar, needs: UiLanguageNeeds): void {
  const { settingsStore } = needs;
  settleAtStart(needs);
  let agentTold: Promise<AgentLocaleResult | null> = Promise.resolve(null);
  settingsStore.keepElsewhere('locale', {
    read: getLocale,
    write: (locale) => {
      switchTo(locale as UiLocale, needs);
      agentTold = tellAgent(needs);
    },
  });
  registrar.handle('LOCALE_SET', async (wanted) => {
    const locale = oneOf(SUPPORTED_LOCALES, wanted);
    settingsStore.set('locale', locale);
    return { ok: true, locale, agentLocale: await agentTold };
  });
}

function switchTo(locale: UiLocale, { appConfig, authState, scope, userSettings }: UiLanguageNeeds): void {
  appConfig.locale = locale;
  // While nobody is signed in, the settings in use are still those of whoever signed out last.
  const isForNextUser = !authState.authenticated && scope.getActiveAccountKey() ? true : undefined;
  if (!isForNextUser) userSettings.saveUserConfigOverrides();
  writeDeviceLocale(scope.deviceRoot(), locale, isForNextUser);
  markLocaleFromConfig(locale);
  markPendingUserLocale(locale);
  broadcast('LOCALE_CHANGED', locale);
}

/** A choice that can't be delivered now goes on waiting. */
async function tellAgent({ syncAgentLocale, log }: UiLanguageNeeds): Promise<AgentLocaleResult | null> {
  if (!syncAgentLocale) return null;
  try {
    const answer = (await flushPendingUserLocale(syncAgentLocale)) ?? null;
    if (answer?.systemPage.uiFallback) log.warn('i18n', 'agent 的系统页面回落到了别的语言', answer.systemPage);
    return answer;
  } catch (error) {
    log.warn('i18n', '语言没有送达 agent，等它就绪后再送', { error: messageOf(error) });
    return null;
  }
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
