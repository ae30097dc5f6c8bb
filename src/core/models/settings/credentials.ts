// The key and address of one provider or custom channel, and whether the agent has what it needs to talk with its model.

import { t } from '../../../base/texts/translate.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { normalizeBaseUrl } from '../../accounts/cloudAddresses.ts';
import { mayHaveKey } from '../catalog/addresses.ts';
import { inferDefaultBaseUrl } from '../catalog/providers.ts';
import type { PremiumProvider } from '../catalog/registry.ts';
import type { RuntimeModel } from './brain.ts';
import { DEFAULT_PROFILE, type Profile, readModelSettings } from './modelSettings.ts';

export interface CredentialSource {
  readonly appConfig: AppConfig;
  readonly modelRegistry?: {
    listPremiumProviders(): Readonly<Record<string, Pick<PremiumProvider, 'name' | 'baseUrl'>>>;
  };
}

export interface ProviderCredential {
  readonly provider: string;
  readonly label: string;
  /** Without a trailing "/"; empty when none is known. */
  readonly baseUrl: string;
  readonly apiKey: string;
  /** A profile uses this provider. */
  readonly hasProfile: boolean;
}

/** Never fails: what nobody gave is empty. */
export function resolveProviderCredential(source: CredentialSource, provider: string): ProviderCredential {
  const settings = readModelSettings(source.appConfig);
  const premium = premiumProvider(source, provider);
  const profile = profileFor(provider, settings.profiles);
  return {
    provider,
    label: premium?.name || settings.channels.get(provider) || provider,
    baseUrl: normalizeBaseUrl(settings.baseUrls.get(provider) ?? profile?.baseUrl ?? premium?.baseUrl ?? ''),
    apiKey: settings.keys.get(provider) ?? profile?.apiKey ?? '',
    hasProfile: profile !== undefined,
  };
}

/** Where a request wants to go: an emptied field means the provider's public address, an absent one what is stored. */
export function wantedAddress(source: CredentialSource, stored: ProviderCredential, entered: unknown): string {
  if (typeof entered !== 'string') return stored.baseUrl;
  return normalizeBaseUrl(entered) || publicAddress(source, stored.provider);
}

/** Empty when the provider has none. */
export const publicAddress = (source: CredentialSource, provider: string): string =>
  normalizeBaseUrl(premiumProvider(source, provider)?.baseUrl ?? inferDefaultBaseUrl(provider) ?? '');

/** Why the stored key can't go to this address; nothing when it can, or when there is none. */
export function keyRefusal(stored: ProviderCredential, baseUrl: string): string | undefined {
  if (!stored.apiKey || mayHaveKey(stored, baseUrl)) return undefined;
  return t(
    '已保存的 API Key属于 {address}，不会发给别的地址。请重新填写密钥；新地址不需要密钥时，请先移除已保存的密钥。',
    // With the port of a local server, the sentence would be one that people aren't shown.
    { address: URL.parse(stored.baseUrl)?.hostname ?? stored.baseUrl },
  );
}

/** For calls straight to a provider; nothing while it has no key of its own. */
export function workerDispatchCredential(
  source: CredentialSource,
  provider: string,
): { readonly apiKey: string; readonly baseUrl?: string } | undefined {
  const { keys, profiles, baseUrls } = readModelSettings(source.appConfig);
  const apiKey = keys.get(provider);
  if (!apiKey) return undefined;
  const standard = profiles.get(DEFAULT_PROFILE);
  const ofProfile = standard?.provider === provider ? standard.baseUrl : undefined;
  const baseUrl = ofProfile ?? baseUrls.get(provider) ?? premiumProvider(source, provider)?.baseUrl;
  return { apiKey, ...(baseUrl && { baseUrl }) };
}

function premiumProvider({ modelRegistry }: CredentialSource, provider: string) {
  try {
    return modelRegistry?.listPremiumProviders()[provider];
  } catch {
    return undefined; // without the list, the settings still answer
  }
}

function profileFor(provider: string, profiles: ReadonlyMap<string, Profile>): Profile | undefined {
  const standard = profiles.get(DEFAULT_PROFILE);
  if (standard?.provider === provider) return standard;
  return [...profiles.values()].find((profile) => profile.provider === provider);
}

const keylessProviders: ReadonlySet<string> = new Set(['custom', 'lan', 'ollama']);

/** False for providers that people run themselves. */
export const needsKey = (provider: string): boolean => !keylessProviders.has(provider.trim().toLowerCase());

/** Whether the agent can talk with the model that its own settings name. */
export function isRuntimeModelConfigured(runtime: RuntimeModel | undefined): boolean {
  if (!runtime?.default || !runtime.provider || !runtime.baseUrl) return false;
  return Boolean(runtime.apiKey) || !needsKey(runtime.provider);
}

/** Why the agent can't; nothing when it can. */
export const workerModelConfigurationError = (runtime: RuntimeModel | undefined): string | undefined =>
  isRuntimeModelConfigured(runtime) ? undefined : t('尚未配置大模型。请填好任意一家的 API Key 后重试。');
