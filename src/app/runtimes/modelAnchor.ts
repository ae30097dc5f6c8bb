// Writes the model that the user chose into the agent's own settings, so that everything of the agent talks through it:
// its service, its chats and the messaging gateway.

import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { t } from '../../base/texts/translate.ts';
import type { AppConfig } from '../../core/accounts/appConfig.ts';
import { isConfigError } from '../../core/models/agentHome/configFile.ts';
import { agentHomeFiles } from '../../core/models/agentHome/envFile.ts';
import { upsertQuorvaneConfigModelDict } from '../../core/models/agentHome/modelBlock.ts';
import { resolveModelAnchorFromAppConfig } from '../../core/models/agentHome/recovery.ts';
import { inferDefaultBaseUrl } from '../../core/models/catalog/providers.ts';
import { type KeySyncOptions, syncApiKey } from '../../core/models/settings/keySync.ts';
import { DEFAULT_PROFILE, readModelSettings } from '../../core/models/settings/modelSettings.ts';

export interface ModelAnchorNeeds {
  readonly appConfig: AppConfig;
  readonly agentHome: () => string;
  readonly saveUserConfigOverrides: () => void;
  readonly engineRegistry?: KeySyncOptions['registry'];
  readonly log: Log;
}

/**
 * Reads the settings anew at each call. This matters because the migration below changes the
 * address between two reads.
 */
const defaultProfile = (appConfig: AppConfig) => readModelSettings(appConfig).profiles.get(DEFAULT_PROFILE);

/** Does nothing while the choice isn't complete. Fails when the agent's settings can't be written. */
export async function writeInboundConfigYaml(needs: ModelAnchorNeeds): Promise<void> {
  const { appConfig, agentHome, engineRegistry, log } = needs;
  // Looks at the raw configuration: without a default profile there is nothing to migrate or to
  // write.
  if (!appConfig.brain?.profiles?.default) {
    log.info('engine', 'brain.profiles.default 未设置，inbound config.yaml 跳过写 model');
    return;
  }
  // Has to run before the profile and the anchor are read, or the old address would go into the
  // agent's settings.
  migrateDeepSeekAddress(needs);
  const home = agentHome();
  const profile = defaultProfile(appConfig);
  const provider = profile?.provider ?? '';
  // The agent's home is needed too, because a key missing from the profile may lie in the agent's
  // own `.env`.
  const anchor = resolveModelAnchorFromAppConfig(appConfig, home);
  if (!anchor) {
    // Logs only which fields are there, not what they hold, so that the key stays out of the log.
    log.info('engine', 'brain.profiles.default 字段不全，inbound config.yaml 跳过写 model', {
      provider: provider || '(empty)',
      hasBaseUrl: profile?.baseUrl !== undefined,
      hasApiKey: profile?.apiKey !== undefined,
      hasModel: profile?.model !== undefined,
    });
    return;
  }
  const { apiKey, baseUrl, apiMode, defaultName: model } = anchor;
  const key = { provider: provider.toLowerCase(), apiKey, baseUrl };
  // The key is put in place before the model entry that relies on it. If this fails, the error
  // goes to the caller and `config.yaml` isn't touched.
  await syncApiKey(key, { registry: engineRegistry, quorvaneHome: home, agentFiles: agentHomeFiles, logger: log });
  try {
    upsertQuorvaneConfigModelDict(home, anchor);
  } catch (error) {
    log.warn('engine', '写 config.yaml model dict 失败', { error: messageOf(error) });
    // Only a damaged file gets the message below. Other failures, such as a write that the system
    // refuses, go on unchanged.
    if (!isConfigError(error, 'corrupt')) throw error;
    // The settings themselves are saved, and chats go by them.
    const message = t(
      '已保存，对话会使用它。但智能体的配置文件 config.yaml 有损坏，它的后台服务还没有换过来：重启应用会尝试自动修复',
    );
    throw new CodedError('AGENT_SETTINGS_DAMAGED', message);
  }
  log.info('engine', 'config.yaml 已锚定 brain provider', { brainProvider: provider, model, baseUrl, apiMode });
}

/** An address from the time when the provider answered at its root. */
function migrateDeepSeekAddress({ appConfig, saveUserConfigOverrides, log }: ModelAnchorNeeds): void {
  // Two views of the same profile: the one read through `readModelSettings` is for comparing,
  // while `profile` below is the object inside `appConfig`, which is the one to change.
  const { provider, baseUrl: from = '' } = defaultProfile(appConfig) ?? {};
  const to = inferDefaultBaseUrl('deepseek') ?? '';
  const profile = appConfig.brain?.profiles?.default;
  if (!profile || provider?.toLowerCase() !== 'deepseek' || `${from.replace(/\/$/, '')}/v1` !== to) return;
  // Changed in place, so the anchor read afterwards has the new address, and only then saved, so
  // that the next start finds it too.
  profile.baseUrl = to;
  log.info('engine', 'brain.deepseek baseUrl 自动迁移为 /v1 版本', { from, to });
  saveUserConfigOverrides();
}
