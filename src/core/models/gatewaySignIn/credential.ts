// A gateway's access token in the place of its provider's API key: in memory and with everything that runs, never in the
// file of the user's settings.

import { text } from '../../../base/loose.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { clearQuorvaneModelApiKey, clearQuorvaneProviderApiKey } from '../agentHome/modelBlock.ts';
import type { ModelRegistry } from '../catalog/registry.ts';
import { type ApplyModelRuntimeChange, changeSettings } from '../settings/modelChange.ts';
import { DEFAULT_PROFILE, readModelSettings } from '../settings/modelSettings.ts';
import { brainWith } from '../settings/patch.ts';
import { type ProviderSaveNeeds, unifiedApiKeySync } from '../settings/providerSave.ts';
import type { GatewayOAuthManager } from './manager.ts';

export interface CredentialNeeds extends Pick<ProviderSaveNeeds, 'engineRegistry' | 'agentHome' | 'log'> {
  readonly appConfig: AppConfig;
  readonly modelRegistry: Pick<ModelRegistry, 'setApiKey'>;
  /** The token isn't among what is saved, so that nobody needs to hear of a failure. */
  readonly saveUserConfigOverrides: () => void;
  readonly applyModelRuntimeChange: ApplyModelRuntimeChange;
}

/** An empty token withdraws the one in use. Does nothing when the models have this token already. */
export async function applyGatewayCredential(needs: CredentialNeeds, provider: string, token: string): Promise<void> {
  const { appConfig, agentHome, modelRegistry, saveUserConfigOverrides } = needs;
  const { keys, profiles } = readModelSettings(appConfig);
  const isDefault = isDefaultProvider(appConfig, provider);
  const inUse = [keys.get(provider), ...(isDefault ? [profiles.get(DEFAULT_PROFILE)?.apiKey] : [])];
  if (inUse.every((key = '') => key === token)) return;

  modelRegistry.setApiKey(provider, token);
  const saved = { appConfig, writeUserConfigOverrides: saveUserConfigOverrides };
  changeSettings(saved, settingsWithToken(appConfig, provider, token));
  if (!token) {
    // Else the agent goes on with the copy in its own files.
    await unifiedApiKeySync(needs, { provider, apiKey: '' });
    clearQuorvaneProviderApiKey(agentHome(), provider);
    if (isDefault) clearQuorvaneModelApiKey(agentHome());
  }
  await needs.applyModelRuntimeChange('gateway-oauth', {
    force: true,
    syncInboundConfig: isDefault,
    restartImGateway: isDefault,
    throwOnImFailure: false,
  });
}

/** Puts the tokens that still hold into settings that were just read. */
export function hydrateGatewayOAuthCredentials(
  manager: Pick<GatewayOAuthManager, 'list' | 'readTokens'>,
  appConfig: AppConfig,
): void {
  for (const { provider, config, state } of manager.list()) {
    const token = manager.readTokens(provider)?.accessToken;
    if (token && config.mode === 'oauth' && state === 'logged_in') {
      Object.assign(appConfig, settingsWithToken(appConfig, provider, token));
    }
  }
}

const isDefaultProvider = (appConfig: AppConfig, provider: string): boolean =>
  readModelSettings(appConfig).profiles.get(DEFAULT_PROFILE)?.provider?.toLowerCase() === provider;

const settingsWithToken = (appConfig: AppConfig, provider: string, token: string): AppConfig => ({
  workerApiKeys: { ...appConfig.workerApiKeys, [provider]: token },
  ...(isDefaultProvider(appConfig, provider) && { brain: brainWith(appConfig, { apiKey: token }) }),
});

/** Takes the tokens out of settings that are about to be saved, in place. */
export function stripOAuthManagedCredentials(payload: AppConfig, isManaged: (provider: string) => boolean): void {
  for (const provider of Object.keys(payload.workerApiKeys ?? {})) {
    if (isManaged(provider)) delete payload.workerApiKeys?.[provider];
  }
  for (const profile of Object.values(payload.brain?.profiles ?? {})) {
    if (!isManaged(text(profile.provider))) continue;
    delete profile.apiKey;
    delete profile.api_key;
  }
}
