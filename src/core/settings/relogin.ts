// The account that signed out signs in again without a restart: its settings come back, but a language picked meanwhile
// stays.

import { messageOf } from '../../base/errors/messageOf.ts';
import { text } from '../../base/loose.ts';
import { canonicalModelId } from '../models/catalog/modelIds.ts';
import { mergeUserOverridesIntoAppConfig } from './mergeSettings.ts';
import { writeUserConfigOverrides } from './saveSettings.ts';
import { providerIdOf } from './sealedSettings.ts';
import type { OpenSettings } from './userSettings.ts';

/** A free model channel of the past, whose model ids are left alone. */
const RETIRED_PROVIDER = 'brisklane';

export function restoreAccountConfigAfterRelogin(settings: OpenSettings): void {
  const { appConfig, baselineUserOverrides, log, models } = settings;
  const { locale } = appConfig;
  mergeUserOverridesIntoAppConfig(settings);
  if (locale && locale !== baselineUserOverrides.locale) {
    appConfig.locale = locale;
    try {
      writeUserConfigOverrides(settings);
    } catch (error) {
      log.warn('config', `写回界面语言失败: ${messageOf(error)}`);
    }
  }
  try {
    models?.hydrateGatewayOAuthCredentials?.(appConfig);
  } catch (error) {
    log.warn('model-gateway-auth', `恢复网关登录令牌失败: ${messageOf(error)}`);
  }
  normalizeLegacyModelIdsInMemory(settings);
  const registry = models?.registry?.();
  for (const [provider, key] of Object.entries(appConfig.workerApiKeys ?? {})) {
    if (text(key)) registry?.setApiKey(provider, text(key));
  }
  log.info('account', '同一账号重新登录：已读回本机配置覆盖');
}

/** Brings the default model's id into the form that its provider knows. Nothing is saved. */
export function normalizeLegacyModelIdsInMemory({ appConfig }: OpenSettings): void {
  const profile = appConfig.brain?.profiles?.default;
  const provider = providerIdOf(profile);
  if (!profile || !provider || provider === RETIRED_PROVIDER) return;
  const model = [profile.model, appConfig.globalModel].map((id) => canonicalModelId(id, provider)).find(Boolean);
  if (!model) return;
  profile.model = model;
  appConfig.globalModel = model;
}
