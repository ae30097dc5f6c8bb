// The model registry: which providers and models there are, which have a key, and what a model can do. Keys live here in
// memory only, for as long as the account is signed in.

import type { ProviderStatus } from '../../../bridge/requests/models.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { DEFAULT_RELAY_MODEL, FREE_RELAY_MODEL, normalizeBaseUrl } from '../../accounts/cloudAddresses.ts';
import { readModelSettings } from '../settings/modelSettings.ts';
import { knownModel, OFFERS, THINKING_SWITCHES } from './knownModels.ts';
import { maskedSecret } from './maskedSecret.ts';
import { normalizeModelId } from './modelIds.ts';
import { isCustomLlmId, PLATFORM_CHANNEL_PROVIDER, PROVIDERS, providerOf } from './providers.ts';

export interface ModelCapabilities {
  readonly reasoning: boolean;
  /** The thinking levels that it takes. */
  readonly reasoningLevels: readonly string[];
  /** In tokens; 0 when unknown. */
  readonly contextWindow: number;
  /** "default": nothing is known of this model. */
  readonly source: 'catalog' | 'default';
}

export interface PremiumProvider {
  readonly name: string;
  /** Empty when the user gives it. */
  readonly baseUrl: string;
  /** Under which its key is stored. */
  readonly configKey: string;
  readonly models: readonly { readonly id: string; readonly name: string; readonly mode: 'chat' }[];
}

export class ModelRegistry {
  /** By provider or channel id. */
  readonly apiKeys: Map<string, string>;

  constructor(appConfig: AppConfig = {}) {
    this.apiKeys = new Map(readModelSettings(appConfig).keys);
  }

  /** A blank key removes the stored one. */
  setApiKey(reference: string, key: string): void {
    if (key.trim()) this.apiKeys.set(reference, key.trim());
    else this.apiKeys.delete(reference);
  }

  listPremiumProviders(): Readonly<Record<string, PremiumProvider>> {
    return listPremiumProviders();
  }

  getProviderStatus(): Readonly<Record<string, ProviderStatus>> {
    const status = (id: string, { name, baseUrl, models }: PremiumProvider): ProviderStatus => ({
      name,
      icon: id,
      tier: id === PLATFORM_CHANNEL_PROVIDER ? 'free' : 'pro',
      configured: this.apiKeys.has(id),
      modelCount: models.length,
      models: models.map((model) => model.id),
      docs: OFFERS[id]?.docs ?? '',
      apiKeyMasked: maskedSecret(this.apiKeys.get(id)),
      baseUrl,
    });
    return Object.fromEntries(
      Object.entries(listPremiumProviders()).map(([id, provider]) => [id, status(id, provider)]),
    );
  }

  capabilitiesOf(model: string, provider: string): ModelCapabilities {
    return capabilitiesOf(model, provider);
  }
}

const platformModels = [
  { id: FREE_RELAY_MODEL, name: 'Quorvane Free' },
  { id: DEFAULT_RELAY_MODEL, name: 'Quorvane Pro' },
];

/** By provider id: all that people can pick, apart from their own channels. */
export function listPremiumProviders(): Readonly<Record<string, PremiumProvider>> {
  const offered = PROVIDERS.filter(({ id }) => id !== 'custom');
  return Object.fromEntries(
    offered.map(({ id, label, baseUrl = '' }) => {
      const models = id === PLATFORM_CHANNEL_PROVIDER ? platformModels : (OFFERS[id]?.models ?? []);
      return [id, { name: label, baseUrl, configKey: id, models: models.map((model) => ({ ...model, mode: 'chat' })) }];
    }),
  );
}

export function capabilitiesOf(model: string, provider: string): ModelCapabilities {
  const known = knownModel(normalizeModelId(model, provider));
  if (!known) return { reasoning: false, reasoningLevels: [], contextWindow: 0, source: 'default' };
  const canSwitch = THINKING_SWITCHES[providerOf(provider)?.id ?? ''] !== undefined;
  const levels = {
    effort: known.levels ?? [],
    switch: canSwitch ? (known.levels ?? ['off', 'high']) : [],
    always: ['high'],
  }[known.thinking ?? 'effort'];
  return {
    reasoning: levels.length > 0,
    reasoningLevels: levels,
    contextWindow: known.contextWindow,
    source: 'catalog',
  };
}

/** How the agent tells a model to think, in the words of its settings. */
export interface ReasoningDeclaration {
  readonly reasoning_efforts: readonly string[];
  readonly compat?: { readonly thinking_format: 'thinking' | 'enable_thinking' };
}

/** Nothing for a model that takes no such wish at this address. */
export function reasoningDeclaration(model: string, baseUrl: string): ReasoningDeclaration | undefined {
  const provider = providerAt(baseUrl);
  const known = knownModel(normalizeModelId(model, provider));
  if (known?.thinking === 'effort')
    return { reasoning_efforts: (known.levels ?? []).filter((level) => level !== 'off') };
  const format = THINKING_SWITCHES[provider];
  if (known?.thinking !== 'switch' || !format) return undefined;
  return { reasoning_efforts: known.levels ?? ['off', 'high'], compat: { thinking_format: format } };
}

/** The provider whose host, or one below it, the address names; empty for any other. */
function providerAt(baseUrl: string): string {
  const host = URL.parse(normalizeBaseUrl(baseUrl))?.host;
  if (!host) return '';
  const isThere = (address: string | undefined) => {
    const home = address && URL.parse(address)?.host;
    return home && (host === home || host.endsWith(`.${home}`));
  };
  return PROVIDERS.find((provider) => isThere(provider.baseUrl))?.id ?? '';
}

/** Some relays turn away whatever doesn't look like a browser. */
export const CUSTOM_CHANNEL_USER_AGENT = 'Mozilla/5.0 (compatible; MediaClient/1.0)';

/** The headers that calls to the user's own channels carry; none for other providers. */
export const customChannelHeaders = (provider: string): Readonly<Record<string, string>> =>
  provider === 'custom' || isCustomLlmId(provider) ? { 'User-Agent': CUSTOM_CHANNEL_USER_AGENT } : {};
