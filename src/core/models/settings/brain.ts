// The brain of a role: which model it talks through, where that answers, and with which key. Key and address always
// belong to one provider. Everything here only reads the configuration.

import { isFreeModel } from '../../../base/billing/spendGuard.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { isSameEndpoint, mayHaveKey } from '../catalog/addresses.ts';
import { inferDefaultBaseUrl, isCustomLlmId, PLATFORM_CHANNEL_PROVIDER } from '../catalog/providers.ts';
import { customChannelHeaders, type ReasoningDeclaration, reasoningDeclaration } from '../catalog/registry.ts';
import {
  DEFAULT_PROFILE,
  type ModelFields,
  type ModelSettings,
  type Profile,
  type RoleModel,
  readModelSettings,
} from './modelSettings.ts';

const FALLBACK_PROVIDER = 'anthropic';
const FALLBACK_MODEL = 'claude-sonnet-5-5';
const DEFAULT_TEMPERATURE = 0.7;
const DEFAULT_MAX_TOKENS = 8192;

/** What engines and sessions are handed. Absent: address and key that nobody gave. */
export interface ResolvedBrain {
  /** The profile or custom channel that it comes from. */
  readonly id: string;
  readonly name: string;
  readonly provider: string;
  readonly baseUrl?: string;
  readonly model: string;
  readonly apiKey?: string;
  readonly temperature: number;
  readonly maxTokens: number;
  /** Under which the key is stored. */
  readonly apiKeyRef: string;
  readonly extraHeaders?: Readonly<Record<string, string>>;
  readonly reasoningDeclaration?: ReasoningDeclaration;
  readonly fallbackChain: readonly unknown[];
  /** Requests that the model serves at once. */
  readonly maxConcurrency?: number;
  readonly params: Readonly<Record<string, unknown>>;
  readonly createdAt: number;
  readonly updatedAt: number;
  /** The free credits are used up, and a paid model took the place of the free one. */
  readonly bonusFallback?: true;
}

/** The model that the agent's own settings name. */
export interface RuntimeModel {
  readonly default?: string;
  readonly provider?: string;
  readonly baseUrl?: string;
  readonly apiKey?: string;
}

const noProfile: Profile = { fallback: [], modelChosenByUser: false };

export function resolveEffectiveBrain(
  appConfig: AppConfig,
  roleId: string,
  overrideProfileId?: string,
  runtimeModel?: RuntimeModel,
): ResolvedBrain {
  const settings = readModelSettings(appConfig);
  const id = overrideProfileId || settings.roleOverrides.get(roleId) || DEFAULT_PROFILE;
  if (isCustomLlmId(id) && settings.channels.has(id)) return customLlmBrain(appConfig, id);

  const profile = settings.profiles.get(id) ?? settings.profiles.get(DEFAULT_PROFILE) ?? noProfile;
  const role = settings.roles.get(roleId) ?? {};
  const isDefault = id === DEFAULT_PROFILE && !hasOwnModel(role);
  const fromRuntime = isDefault ? runtimeInPlaceOf(profile, settings, runtimeModel) : undefined;
  const {
    provider = FALLBACK_PROVIDER,
    model = FALLBACK_MODEL,
    baseUrl,
    apiKey,
  } = fromRuntime ?? modelOf(role, profile, settings);
  return {
    id,
    name: id,
    provider,
    ...(baseUrl && { baseUrl }),
    model,
    ...(apiKey && { apiKey }),
    ...samplingOf(profile),
    apiKeyRef: role.apiKeyRef ?? provider,
    ...sessionReasoningDeclaration(appConfig, model, baseUrl),
    fallbackChain: profile.fallback,
    ...concurrencyOf(role.maxConcurrency ?? profile.maxConcurrency),
    ...newBrain(),
  };
}

export function customLlmBrain(appConfig: AppConfig, channelId: string): ResolvedBrain {
  const settings = readModelSettings(appConfig);
  const profile = settings.profiles.get(DEFAULT_PROFILE) ?? noProfile;
  const baseUrl = settings.baseUrls.get(channelId);
  const model = settings.models.get(channelId) ?? '';
  const apiKey = settings.keys.get(channelId);
  return {
    id: channelId,
    name: settings.channels.get(channelId) || channelId,
    provider: 'custom',
    ...(baseUrl && { baseUrl }),
    model,
    ...(apiKey && { apiKey }),
    ...samplingOf(profile),
    apiKeyRef: channelId,
    // For the default endpoint the agent's settings hold them already.
    ...(!isSameEndpoint(baseUrl, profile.baseUrl) && { extraHeaders: customChannelHeaders(channelId) }),
    ...sessionReasoningDeclaration(appConfig, model, baseUrl),
    fallbackChain: [],
    ...newBrain(),
  };
}

const hasOwnModel = ({ provider, model, baseUrl, apiKey, apiKeyRef }: RoleModel) =>
  [provider, model, baseUrl, apiKey, apiKeyRef].some(Boolean);

/** A role that names a provider or an address gets only a key that belongs there. */
function modelOf(role: RoleModel, profile: Profile, settings: ModelSettings): ModelFields {
  const provider = role.provider ?? profile.provider;
  const isElsewhere = provider?.toLowerCase() !== profile.provider?.toLowerCase();
  const stored = isElsewhere ? storedFor(provider ?? '', settings) : withStoredKey(profile, settings);
  const baseUrl = role.baseUrl ?? stored.baseUrl;
  const usable = (owner = '', apiKey = '', home = '') =>
    mayHaveKey({ provider: owner, apiKey, baseUrl: home }, baseUrl ?? '') ? apiKey || undefined : undefined;
  const storedKey = usable(provider, stored.apiKey, stored.baseUrl);
  // Meant for the role's own provider; elsewhere it only helps out.
  const reference = role.apiKeyRef ?? '';
  const home = settings.baseUrls.get(reference) ?? (profile.provider === reference ? profile.baseUrl : undefined);
  const referred = usable(reference, settings.keys.get(reference), home);
  return {
    provider,
    model: role.model ?? stored.model ?? profile.model,
    baseUrl,
    apiKey: role.apiKey ?? (role.provider && referred) ?? storedKey ?? referred,
  };
}

const storedFor = (provider: string, { models, baseUrls, keys }: ModelSettings): ModelFields => ({
  model: models.get(provider),
  baseUrl: baseUrls.get(provider) ?? inferDefaultBaseUrl(provider),
  apiKey: keys.get(provider),
});

const withStoredKey = (profile: Profile, { keys }: ModelSettings): Profile => ({
  ...profile,
  apiKey: profile.apiKey ?? keys.get(profile.provider ?? ''),
});

/** The agent's own model, when the default profile isn't complete and doesn't want another one. */
function runtimeInPlaceOf(
  profile: Profile,
  settings: ModelSettings,
  runtime: RuntimeModel = {},
): ModelFields | undefined {
  const fromRuntime = { ...runtime, model: runtime.default };
  if (isComplete(withStoredKey(profile, settings)) || !isComplete(fromRuntime)) return undefined;
  const isCompatible =
    !profile.provider ||
    profile.provider === 'custom' ||
    profile.provider === runtime.provider ||
    isSameEndpoint(profile.baseUrl, runtime.baseUrl);
  return isCompatible ? fromRuntime : undefined;
}

const isComplete = ({ provider, model, baseUrl, apiKey }: ModelFields) =>
  [provider, model, baseUrl, apiKey].every(Boolean);

const samplingOf = ({ temperature = DEFAULT_TEMPERATURE, maxTokens }: Profile) => ({
  temperature,
  maxTokens: maxTokens || DEFAULT_MAX_TOKENS,
});

const concurrencyOf = (count = 0) => (count >= 1 ? { maxConcurrency: Math.floor(count) } : {});

function newBrain() {
  const now = Date.now();
  return { params: {}, createdAt: now, updatedAt: now };
}

/** How a session tells its model to think; the agent's settings say it already for the default endpoint. */
export function sessionReasoningDeclaration(
  appConfig: AppConfig,
  model: string | undefined,
  baseUrl: string | undefined,
): { readonly reasoningDeclaration?: ReasoningDeclaration } {
  const standard = readModelSettings(appConfig).profiles.get(DEFAULT_PROFILE);
  if (!model || !baseUrl || isSameEndpoint(baseUrl, standard?.baseUrl)) return {};
  const declaration = reasoningDeclaration(model, baseUrl);
  return declaration ? { reasoningDeclaration: declaration } : {};
}

/** The models for which the settings use this endpoint, each once. */
export function modelsOnEndpoint(appConfig: AppConfig, baseUrl: string): readonly string[] {
  const { profiles, roles, roleOverrides, channels, baseUrls, models } = readModelSettings(appConfig);
  const profileOf = (roleId: string) => profiles.get(roleOverrides.get(roleId) ?? '') ?? profiles.get(DEFAULT_PROFILE);
  const uses: readonly ModelFields[] = [
    ...profiles.values(),
    ...[...roles].map(([id, role]) => ({ model: role.model, baseUrl: role.baseUrl ?? profileOf(id)?.baseUrl })),
    ...[...channels.keys()].map((id) => ({ model: models.get(id), baseUrl: baseUrls.get(id) })),
  ];
  const here = uses.filter((use) => isSameEndpoint(use.baseUrl, baseUrl)).map(({ model }) => model);
  return [...new Set(here.filter((model) => model !== undefined))];
}

/** When the free credits are used up, the paid platform model takes over, unless the user picked the model by hand. */
export function applyBonusRule<T extends { readonly provider: string; readonly model: string }>(
  brain: T,
  defaultProfile: Pick<Profile, 'modelChosenByUser'> | undefined,
  bonusExhausted: () => boolean,
  paidModel: string,
): T & { readonly bonusFallback?: true } {
  const isFreePlatformModel = brain.provider.toLowerCase() === PLATFORM_CHANNEL_PROVIDER && isFreeModel(brain.model);
  if (defaultProfile?.modelChosenByUser || !isFreePlatformModel || !bonusExhausted()) return brain;
  return { ...brain, model: paidModel, bonusFallback: true };
}
