// A gateway's access token in the place of its provider's API key: in memory and with everything that runs, never in the
// file of the user's settings. The key comes back when its owner no longer signs in to the gateway.

import { record } from '../../../base/loose.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { clearQuorvaneModelApiKey, clearQuorvaneProviderApiKey } from '../agentHome/modelBlock.ts';
import type { ModelRegistry } from '../catalog/registry.ts';
import { type ProviderCredential, resolveProviderCredential } from '../settings/credentials.ts';
import { type ApplyModelRuntimeChange, changeSettings } from '../settings/modelChange.ts';
import { DEFAULT_PROFILE, readModelSettings } from '../settings/modelSettings.ts';
import { brainWith } from '../settings/patch.ts';
import { type ProviderSaveNeeds, unifiedApiKeySync } from '../settings/providerSave.ts';
import type { GatewayOAuthManager } from './manager.ts';

export interface CredentialNeeds
  extends Pick<ProviderSaveNeeds, 'appConfig' | 'writeUserConfigOverrides' | 'engineRegistry' | 'agentHome' | 'log'> {
  readonly modelRegistry: Pick<ModelRegistry, 'setApiKey' | 'listPremiumProviders'>;
  readonly gatewaySignIn: Pick<GatewayOAuthManager, 'isOAuthManaged' | 'enteredKeys'>;
  /** The token isn't among what is saved, so that nobody needs to hear of a failure. */
  readonly saveUserConfigOverrides: () => void;
  readonly applyModelRuntimeChange: ApplyModelRuntimeChange;
}

/** An empty token withdraws the one in use. Does nothing when the models have this token already. */
export async function applyGatewayCredential(needs: CredentialNeeds, provider: string, token: string): Promise<void> {
  const { enteredKeys } = needs.gatewaySignIn;
  const stored = resolveProviderCredential(needs, provider);
  if (needs.gatewaySignIn.isOAuthManaged(provider)) {
    enteredKeys.makeRoom(token, stored);
    if (token && enteredKeys.isToken(stored.apiKey)) renewInTurns(needs, stored, token);
    await replaceKey(needs, provider, token);
  } else if (!stored.apiKey || enteredKeys.isToken(stored.apiKey)) {
    await replaceKey(needs, provider, enteredKeys.waitingFor(provider, stored.baseUrl));
    enteredKeys.forget(provider);
  }
}

/** A turn may take longer than its token holds. */
function renewInTurns({ engineRegistry }: CredentialNeeds, { apiKey, baseUrl }: ProviderCredential, token: string) {
  for (const { engineId } of engineRegistry?.list() ?? []) {
    engineRegistry?.get(engineId)?.renewModelKey?.({ replaces: apiKey, apiKey: token, baseUrl });
  }
}

async function replaceKey(needs: CredentialNeeds, provider: string, key: string): Promise<void> {
  const { appConfig, agentHome, gatewaySignIn, modelRegistry, saveUserConfigOverrides, writeUserConfigOverrides } =
    needs;
  const isSaved = key !== '' && !gatewaySignIn.enteredKeys.isToken(key);
  const { keys, profiles } = readModelSettings(appConfig);
  const isDefault = isDefaultProvider(appConfig, provider);
  const inUse = [keys.get(provider), ...(isDefault ? [profiles.get(DEFAULT_PROFILE)?.apiKey] : [])];
  if (inUse.every((stored = '') => stored === key)) return;

  modelRegistry.setApiKey(provider, key);
  const save = isSaved ? writeUserConfigOverrides : saveUserConfigOverrides;
  changeSettings({ appConfig, writeUserConfigOverrides: save }, settingsWithKey(appConfig, provider, key));
  // Else the agent goes on with the token in its own files.
  const { baseUrl } = resolveProviderCredential(needs, provider);
  if (isSaved || !key) await unifiedApiKeySync(needs, { provider, apiKey: key, baseUrl });
  if (!key) {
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
  manager: Pick<GatewayOAuthManager, 'list' | 'readTokens' | 'enteredKeys'>,
  appConfig: AppConfig,
): void {
  for (const { provider, config, state } of manager.list()) {
    const token = manager.readTokens(provider)?.accessToken;
    if (token && config.mode === 'oauth' && state === 'logged_in') {
      try {
        manager.enteredKeys.makeRoom(token, resolveProviderCredential({ appConfig }, provider));
      } catch {
        continue; // a key that can't be kept aside stays; the token is offered again soon
      }
      Object.assign(appConfig, settingsWithKey(appConfig, provider, token));
    }
  }
}

const isDefaultProvider = (appConfig: AppConfig, provider: string): boolean =>
  readModelSettings(appConfig).profiles.get(DEFAULT_PROFILE)?.provider?.toLowerCase() === provider;

const settingsWithKey = (appConfig: AppConfig, provider: string, token: string): AppConfig => ({
  workerApiKeys: { ...appConfig.workerApiKeys, [provider]: token },
  ...(isDefaultProvider(appConfig, provider) && { brain: brainWith(appConfig, { apiKey: token }) }),
});

/** Takes the tokens out of settings that are about to be saved, in place. */
export function stripOAuthManagedCredentials(payload: AppConfig, isToken: (key: unknown) => boolean): void {
  const holders = [payload.workerApiKeys, ...Object.values(record(record(payload.brain).profiles))];
  for (const holder of holders.map((stored) => record(stored) as Record<string, unknown>)) {
    for (const [name, value] of Object.entries(holder)) if (isToken(value)) delete holder[name];
  }
}
