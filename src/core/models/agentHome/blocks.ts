// Whole sections of the agent's settings that the application keeps: connectors, skills, hooks, data masking. And the few
// entries in other sections that the application needs.

import { record } from '../../../base/loose.ts';
import { isSettings, patchAgentConfigText } from '../../../base/settingsText/yamlText.ts';
import { t } from '../../../base/texts/translate.ts';
import { readQuorvaneConfigDocument, sectionOf, updateAgentConfig } from './configFile.ts';

const AGENT_DEFAULT_VETO_HOOK_TIMEOUT_S = 60;

/** Without a value, the section goes. True when it wrote. */
export function writeQuorvaneConfigTopLevelBlock(home: string, key: string, value: unknown): boolean {
  if (!/^[A-Za-z_]\w*$/.test(key)) throw new Error(`invalid config key: ${key}`);
  return updateAgentConfig(home, (settings) => {
    settings[key] = value ?? undefined;
  });
}

/** Registers one of the application's own servers of tools. True when it wrote. */
export const upsertQuorvaneConfigMcpServer = (home: string, name: string, url: string, token: string): boolean =>
  updateAgentConfig(home, (settings) => {
    sectionOf(settings, 'mcp_servers')[name] = { url, headers: { Authorization: `Bearer ${token}` } };
  });

export const removeQuorvaneConfigMcpServer = (home: string, name: string): boolean =>
  updateAgentConfig(home, (settings) => {
    const { mcp_servers: servers } = settings;
    if (!isSettings(servers) || !Object.hasOwn(servers, name)) return;
    delete servers[name];
    if (Object.keys(servers).length === 0) delete settings.mcp_servers;
  });

/** The agent browses in a window that the user can see, unless `browser` says something else already. */
export function upsertBrowserCloudProviderLocal(text: string): { readonly content: string; readonly changed: boolean } {
  const [, beside = ''] = /^browser\s*:[^\S\n]*(.*)$/m.exec(text) ?? [];
  const edited = /^(\{\s*\}.*)?$/.test(beside.trim())
    ? patchAgentConfigText(text, (settings) => {
        const browser = sectionOf(settings, 'browser');
        if (!('cloud_provider' in browser)) browser.cloud_provider = 'local';
      })
    : undefined;
  if (edited === undefined) return { content: text, changed: false };
  const note = t('desktop 默认本地可见浏览器（非 browser-use 云，用户能看到 / 扫码）');
  const content = edited.replace(/^browser:[\s\S]*?\n\s+cloud_provider: local/m, (entry) => `${entry}  # ${note}`);
  return { content, changed: true };
}

/** How many seconds a hook may take before the agent goes on without its word. */
export function vetoHookLimitSecondsOf(config: Readonly<Record<string, unknown>>): number {
  const limit = record(config.plugins).hook_timeout_seconds;
  const isGiven = typeof limit === 'number' || (typeof limit === 'string' && limit.trim() !== '');
  const seconds = isGiven ? Number(limit) : Number.NaN;
  if (!Number.isFinite(seconds) || seconds < 0) return AGENT_DEFAULT_VETO_HOOK_TIMEOUT_S;
  return seconds === 0 ? Number.POSITIVE_INFINITY : seconds;
}

/** Only ever raises the limit. True when it wrote. */
export function ensureQuorvaneVetoHookTimeout(home: string, seconds: number): boolean {
  const config = readQuorvaneConfigDocument(home);
  if (!(seconds > 0) || !config || !isSettings(config.plugins ?? {})) return false;
  const wanted = Math.ceil(seconds);
  return updateAgentConfig(home, (settings) => {
    if (vetoHookLimitSecondsOf(settings) < wanted) sectionOf(settings, 'plugins').hook_timeout_seconds = wanted;
  });
}
