// Brings one provider's key to every agent that may use it: running engines take it at once, Claude Code finds it in its
// settings, the own agent in its `.env`. Each target is tried whatever happens to the others.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { patchAgentConfigText } from '../../../base/settingsText/yamlText.ts';
import { t } from '../../../base/texts/translate.ts';
import { agentConfigPath, sectionOf } from '../agentHome/configFile.ts';
import { type AgentHomeFiles, readAgentEnv } from '../agentHome/envFile.ts';
import {
  type ApiMode,
  defaultApiMode,
  inferDefaultBaseUrl,
  isProviderRef,
  providerToEnvName,
} from '../catalog/providers.ts';
import { claudeHomeOfUser, withdrawClaudeCodeKeys, writeClaudeCodeSettings } from './claudeCode.ts';

const LOG_SOURCE = 'apikey-sync';

export interface KeyToSync {
  readonly provider: string;
  /** Empty clears it everywhere. */
  readonly apiKey: string;
  /** Where the key belongs; by default the provider's public address. */
  readonly baseUrl?: string | undefined;
}

/** A key that took another one's place at the same server. */
export interface RenewedKey {
  readonly replaces: string;
  readonly apiKey: string;
  readonly baseUrl: string;
}

interface KeyTaker {
  updateApiKeys?(keys: Readonly<Record<string, string>>): unknown;
  /** For turns that run. */
  renewModelKey?(renewed: RenewedKey): void;
}

export interface KeySyncOptions {
  readonly registry?: {
    list(): readonly { readonly engineId: string }[];
    get(engineId: string): KeyTaker | undefined;
  };
  /** By default the one in the user's home. */
  readonly claudeHome?: string;
  readonly quorvaneHome: string;
  readonly agentFiles: AgentHomeFiles;
  readonly logger: Log;
}

export interface KeySyncResult {
  readonly engineUpdated: readonly string[];
  readonly claudeSettingsWritten: boolean;
  readonly quorvaneConfigWritten: boolean;
  readonly errors: readonly { readonly step: string; readonly message: string }[];
}

/** Never fails: what went wrong is in the result. */
export async function syncApiKey(key: KeyToSync, options: KeySyncOptions): Promise<KeySyncResult> {
  const { registry, claudeHome = claudeHomeOfUser(), quorvaneHome, agentFiles, logger: log } = options;
  const errors: { step: string; message: string }[] = [];
  const attempt = async <T>(step: string, work: () => T, warning?: string): Promise<Awaited<T> | undefined> => {
    try {
      return await work();
    } catch (error) {
      const message = messageOf(error);
      errors.push({ step, message });
      if (warning) log.warn(LOG_SOURCE, warning, { provider: key.provider, error: message });
      return undefined;
    }
  };

  const engineUpdated: string[] = [];
  for (const { engineId } of (await attempt('registry:list', () => registry?.list())) ?? []) {
    await attempt(`engine:${engineId}`, async () => {
      const engine = registry?.get(engineId);
      if (!engine?.updateApiKeys) return;
      await engine.updateApiKeys({ [key.provider]: key.apiKey });
      engineUpdated.push(engineId);
    });
  }
  const claudeSettingsWritten = await attempt(
    'claude-settings',
    () => {
      const variable = providerToEnvName(key.provider);
      return key.apiKey
        ? writeClaudeCodeSettings(claudeHome, key, log)
        : withdrawClaudeCodeKeys(claudeHome, { [variable]: readAgentEnv(quorvaneHome)[variable] }, log);
    },
    '[apikey-sync] 写 ~/.claude/settings.json 失败',
  );
  const quorvaneConfigWritten = await attempt(
    'quorvane-config',
    () => writeQuorvaneAgentConfig(quorvaneHome, key, agentFiles, log),
    '[apikey-sync] 写 ~/.quorvane/config.yaml 失败',
  );
  const written = {
    claudeSettingsWritten: claudeSettingsWritten === true,
    quorvaneConfigWritten: quorvaneConfigWritten === true,
  };
  if (written.claudeSettingsWritten || written.quorvaneConfigWritten || errors.length > 0) {
    const counts = { engines: engineUpdated.length, errors: errors.length };
    log.info(LOG_SOURCE, '[apikey-sync] 同步完成', { provider: key.provider, ...written, ...counts });
  }
  return { engineUpdated, ...written, errors };
}

/** The key goes into `.env` alone; `config.yaml` says under which name. */
export function writeQuorvaneAgentConfig(home: string, key: KeyToSync, agentFiles: AgentHomeFiles, log: Log): boolean {
  const provider = key.provider.toLowerCase();
  if (!isProviderRef(provider)) throw new Error(t('不认识的模型服务商：{p0}', { p0: provider }));
  const keyEnv = providerToEnvName(provider);
  const envWritten = agentFiles.updateEnv(home, { set: { [keyEnv]: key.apiKey } });
  const baseUrl = key.baseUrl || inferDefaultBaseUrl(provider);
  const entry = { provider, baseUrl, keyEnv, apiMode: defaultApiMode(provider) };
  const configWritten = agentFiles.updateConfigText(home, (text) => upsertYamlProvider(text, entry));
  if (configWritten) {
    log.info(LOG_SOURCE, '[apikey-sync] config.yaml 已更新', { provider, keyEnv, path: agentConfigPath(home) });
  }
  return envWritten || configWritten;
}

export interface ProviderEntry {
  readonly provider: string;
  readonly baseUrl?: string | undefined;
  readonly keyEnv: string;
  readonly apiMode?: ApiMode;
}

/** The text with this provider's entry; what the user added to it stays. */
export const upsertYamlProvider = (text: string, { provider, baseUrl, keyEnv, apiMode }: ProviderEntry): string =>
  patchAgentConfigText(text, (settings) => {
    const entry = sectionOf(sectionOf(settings, 'providers'), provider);
    // A new key must not go to the address of an earlier one.
    Object.assign(entry, { base_url: baseUrl || undefined, key_env: keyEnv }, apiMode && { api_mode: apiMode });
  }) ?? text;
