// The language of the interface, as the user picks it. Every window follows at once; the choice belongs to the account's
// settings.

import { broadcastToRenderers } from '../base/broadcast.ts';
import { markLocaleFromConfig, markPendingUserLocale } from '../base/texts/mainLocale.ts';
import { t } from '../base/texts/translate.ts';
import { isSupportedLocale } from '../base/texts/uiLocale.ts';
import { IPC_CHANNELS } from '../bridge/channels/index.ts';
import type { Registrar } from '../bridge/handlers.ts';
import { writeDeviceLocale } from './deviceLocale.ts';
import type { Settings } from './steps/openSettings.ts';

export function registerLocaleCommand(
  registrar: Registrar,
  { appConfig, userSettings }: Pick<Settings, 'appConfig' | 'userSettings'>,
  deviceRoot: string,
): void {
  registrar.handle(IPC_CHANNELS.LOCALE_SET, (_from, locale) => {
    if (!isSupportedLocale(locale)) throw new Error(t('LOCALE_SET 非法语言: {p0}', { p0: String(locale) }));
    appConfig.locale = locale;
    userSettings.saveUserConfigOverrides();
    writeDeviceLocale(deviceRoot, locale);
    markLocaleFromConfig(locale);
    // The agent runtime is told as soon as it is ready.
    markPendingUserLocale(locale);
    broadcastToRenderers(IPC_CHANNELS.LOCALE_CHANGED, locale);
    return { ok: true, locale, agentLocale: null };
  });
}
