// Brings back the agent's model when its settings have lost it: from the application's configuration, or from a backup of
// the same account. A model that works is never touched, and no failure here stops anything else.

import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { bonusExhausted } from '../../../base/billing/spendGuard.ts';
import type { Log } from '../../../base/log/log.ts';
import { record } from '../../../base/loose.ts';
import { patchAgentConfigText } from '../../../base/settingsText/yamlText.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { DEFAULT_RELAY_MODEL } from '../../accounts/cloudAddresses.ts';
import { defaultApiMode } from '../catalog/providers.ts';
import { customChannelHeaders } from '../catalog/registry.ts';
import { applyBonusRule, modelsOnEndpoint } from '../settings/brain.ts';
import { isRuntimeModelConfigured, needsKey } from '../settings/credentials.ts';
import { DEFAULT_PROFILE, readModelSettings } from '../settings/modelSettings.ts';
import { agentConfigPath, readQuorvaneConfigDocument, repairAgentConfigText } from './configFile.ts';
import { readAgentEnvApiKey } from './envFile.ts';
import { type AgentModel, readQuorvaneModelConfig, upsertQuorvaneConfigModelDict } from './modelBlock.ts';

const HEAL_RETRY_MS = 30_000;
const LOG_SOURCE = 'config-recover';

/** When each home was last tried. */
const attempts = new Map<string, number>();

/** The user's default model as the agent's settings name it; nothing while something of it is missing. */
export function resolveModelAnchorFromAppConfig(appConfig: AppConfig, home: string): AgentModel | undefined {
  const settings = readModelSettings(appConfig);
  const profile = settings.profiles.get(DEFAULT_PROFILE);
  const provider = profile?.provider?.toLowerCase();
  if (!profile?.model || !provider) return undefined;
  const chosen = { provider, model: profile.model };
  const { model } = applyBonusRule(chosen, profile, bonusExhausted, DEFAULT_RELAY_MODEL);
  const baseUrl = profile.baseUrl ?? settings.baseUrls.get(provider);
  const withoutKey = needsKey(provider) ? undefined : 'local-no-key';
  const apiKey = profile.apiKey ?? settings.keys.get(provider) ?? readAgentEnvApiKey(home, provider) ?? withoutKey;
  if (!baseUrl || !apiKey) return undefined;
  return {
    defaultName: model,
    // The agent then uses the address and the key beside it.
    provider: 'custom',
    baseUrl,
    apiKey,
    apiMode: defaultApiMode(provider),
    extraHeaders: customChannelHeaders(provider),
    otherModels: modelsOnEndpoint(appConfig, baseUrl).filter((other) => other !== model),
  };
}

/** The agent's settings name another model than the user chose, or another place for it. */
export function isAgentModelOutdated(appConfig: AppConfig, home: string): boolean {
  const anchor = resolveModelAnchorFromAppConfig(appConfig, home);
  if (!anchor) return false;
  const { defaultName, provider, baseUrl, apiKey, apiMode } = anchor;
  return !isDeepStrictEqual(readQuorvaneModelConfig(home), {
    default: defaultName,
    provider,
    baseUrl,
    apiKey,
    apiMode,
  });
}

/** True when the agent got its model back. Each home is tried at most every 30 seconds. */
export function healAgentModelConfig(
  appConfig: AppConfig,
  home: string,
  log: Log,
  now: () => number = () => performance.now(),
): boolean {
  const last = attempts.get(home);
  if (!home || (last !== undefined && now() - last < HEAL_RETRY_MS)) return false;
  attempts.set(home, now());
  try {
    if (isRuntimeModelConfigured(readQuorvaneModelConfig(home))) return false;
    const anchor = resolveModelAnchorFromAppConfig(appConfig, home);
    if (!anchor) return false;
    upsertQuorvaneConfigModelDict(home, anchor);
    const { defaultName: model, baseUrl } = anchor;
    log.warn(LOG_SOURCE, 'config.yaml model 块缺失，已从应用配置/.env 自愈重建（修「明明配了大模型却报未配置」）', {
      home,
      model,
      baseUrl,
    });
    return true;
  } catch (error) {
    const detail = (error as Error).message;
    log.warn(LOG_SOURCE, 'config.yaml model 块自愈失败（不阻塞，调用方按未配置处理）', { home, detail });
    return false;
  }
}

/** True when the account's newest backup gave the agent its model back. */
export function recoverOrphanedModelConfig(
  home: string,
  deviceRoot: string,
  activeAccountKey: string | undefined,
  log: Log,
): boolean {
  try {
    if (!activeAccountKey || Object.keys(readQuorvaneConfigDocument(home) ?? {}).length === 0) return false;
    if (isRuntimeModelConfigured(readQuorvaneModelConfig(home))) return false;
    const backup = newestBackup(deviceRoot, activeAccountKey);
    if (!backup) return false;
    const { model, providers } = readQuorvaneConfigDocument(backup) ?? {};
    const hasProviders = Object.keys(record(providers)).length > 0;
    const { written } = repairAgentConfigText(
      home,
      (text) =>
        patchAgentConfigText(text, (settings) => {
          Object.assign(settings, { model }, hasProviders && { providers });
        }),
      (path) => `${path}.pre-recover-bak`,
    );
    if (!written) return false;
    const { default: restored, provider } = readQuorvaneModelConfig(home) ?? {};
    const facts = { source: agentConfigPath(backup), model: restored, provider };
    log.warn(LOG_SOURCE, 'active 账号 model 配置为空，已从同 key 备份恢复（修 worker 起不来）', facts);
    return true;
  } catch (error) {
    log.warn(LOG_SOURCE, 'model 配置恢复失败（不阻塞启动）', { home, error: (error as Error).message });
    return false;
  }
}

/** The agent home with a working model that was changed last. */
function newestBackup(deviceRoot: string, accountKey: string): string | undefined {
  const folders = readdirSync(deviceRoot).filter((name) => /^accounts(\.bak|-archive)-/.test(name));
  return folders
    .map((name) => join(deviceRoot, name, accountKey, 'quorvane-agent'))
    .filter((home) => isRuntimeModelConfigured(readQuorvaneModelConfig(home)))
    .map((home) => ({ home, changedAt: changeTime(agentConfigPath(home)) }))
    .toSorted((one, other) => other.changedAt - one.changedAt)[0]?.home;
}

const changeTime = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
