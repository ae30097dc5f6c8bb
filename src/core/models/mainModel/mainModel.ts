// The main model, the one that everybody talks with who has no other: what the settings say of it, whether the agent has
// it too, and which models could take its place. Everything here only reads.

import { isFreeModel } from '../../../base/billing/spendGuard.ts';
import { record, text } from '../../../base/loose.ts';
import { getLocale, t } from '../../../base/texts/translate.ts';
import { DEFAULT_RELAY_MODEL } from '../../accounts/cloudAddresses.ts';
import { readQuorvaneModelConfig } from '../agentHome/modelBlock.ts';
import { isSameEndpoint } from '../catalog/addresses.ts';
import type { OfferedModel } from '../catalog/knownModels.ts';
import { canonicalModelId, PREFIX_TO_PROVIDER } from '../catalog/modelIds.ts';
import { isCustomLlmId, PLATFORM_CHANNEL_PROVIDER, providerOf } from '../catalog/providers.ts';
import { listPremiumProviders } from '../catalog/registry.ts';
import { loadedModelCatalog } from '../catalog/serverCatalog.ts';
import { type CredentialSource, resolveProviderCredential } from '../settings/credentials.ts';
import { DEFAULT_PROFILE, readModelSettings } from '../settings/modelSettings.ts';

const MAX_CHOICES = 15;

export interface MainModelSource extends CredentialSource {
  readonly agentHome: () => string;
}

export interface MainModel {
  /** Empty while nothing is chosen, like the next three. */
  readonly provider: string;
  /** The provider's name for people. */
  readonly channel: string;
  readonly modelId: string;
  /** The model's name for people. */
  readonly model: string;
  readonly keyConfigured: boolean;
  /** The agent's own settings name this model too. */
  readonly runtimeInSync: boolean;
}

export interface MainModelChoice {
  readonly provider: string;
  readonly channel: string;
  readonly models: readonly OfferedModel[];
  readonly keyConfigured: boolean;
}

export function readEffectiveMainModel(source: MainModelSource): MainModel {
  const { profiles, globalModel } = readModelSettings(source.appConfig);
  const { provider = '', model = globalModel } = profiles.get(DEFAULT_PROFILE) ?? {};
  const modelId = canonicalModelId(model, provider);
  return {
    provider,
    channel: provider && channelLabel(source, provider),
    modelId,
    model: modelDisplayName(provider, modelId),
    keyConfigured: hasKey(source, provider),
    runtimeInSync: modelId !== '' && agentHas(source, provider, modelId),
  };
}

/** A model of the same name at another address is another one. */
function agentHas({ agentHome, appConfig }: MainModelSource, provider: string, modelId: string): boolean {
  const { baseUrls, profiles } = readModelSettings(appConfig);
  const { baseUrl = baseUrls.get(provider), modelChosenByUser } = profiles.get(DEFAULT_PROFILE) ?? {};
  const agent = readQuorvaneModelConfig(agentHome());
  const ofAgent = canonicalModelId(agent?.default, provider);
  // Free credits that run out or return change the platform's model on their own.
  const mayDiffer = provider === PLATFORM_CHANNEL_PROVIDER && !modelChosenByUser;
  const isSame = isSameModel(ofAgent, modelId) || (mayDiffer && isPlatformModel(ofAgent) && isPlatformModel(modelId));
  return isSame && isSameEndpoint(agent?.baseUrl, baseUrl);
}

export const isSameModel = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();

const isPlatformModel = (id: string) => isFreeModel(id) || isSameModel(id, DEFAULT_RELAY_MODEL);
const hasKey = (source: CredentialSource, provider: string) =>
  resolveProviderCredential(source, provider).apiKey !== '';

/** The name of a provider, or of one of the user's own channels. */
export function channelLabel({ appConfig }: Pick<CredentialSource, 'appConfig'>, provider: string): string {
  const id = provider.toLowerCase();
  const { activeChannel = '', channels } = readModelSettings(appConfig);
  const ownName = channels.get(id === 'custom' ? activeChannel : id);
  if (ownName) return ownName;
  return isCustomLlmId(id) ? t('自定义通道') : (providerOf(PREFIX_TO_PROVIDER.get(id) ?? id)?.label ?? provider);
}

export function modelDisplayName(provider: string, model: string): string {
  const id = canonicalModelId(model, provider);
  if (isFreeModel(id)) return t('自动（auto）');
  const named = loadedModelCatalog()?.providers[provider]?.models.find((entry) => isSameModel(entry.id, id))?.name;
  const [language = ''] = getLocale().split('-');
  const offered = listPremiumProviders()[provider]?.models.find((entry) => entry.id === id);
  return text(record(named)[language]) || named?.zh || offered?.name || id;
}

/** Every provider with a key, and the present one. The user's own endpoint has no list to choose from. */
export function listMainModelChoices(source: CredentialSource): readonly MainModelChoice[] {
  const { keys, profiles } = readModelSettings(source.appConfig);
  const providers = [...keys.keys(), profiles.get(DEFAULT_PROFILE)?.provider ?? ''].map((id) => id.toLowerCase());
  return [...new Set(providers)]
    .filter((provider) => provider !== '' && provider !== 'custom')
    .map((provider) => ({
      provider,
      channel: channelLabel(source, provider),
      models: modelsToChoose(source, provider),
      keyConfigured: hasKey(source, provider),
    }));
}

export function modelsToChoose({ appConfig }: CredentialSource, provider: string): readonly OfferedModel[] {
  const inCatalog = loadedModelCatalog()?.providers[provider]?.models ?? [];
  const saved = canonicalModelId(readModelSettings(appConfig).models.get(provider), provider);
  const named = (id: string): OfferedModel => ({ id, name: modelDisplayName(provider, id) });
  const models = [
    ...inCatalog.filter(({ kinds }) => kinds.includes('chat')).map(({ id }) => named(id)),
    ...(listPremiumProviders()[provider]?.models ?? []).map(({ id, name }) => ({ id, name })),
    ...(saved ? [named(saved)] : []),
  ];
  const isFirst = ({ id }: OfferedModel, at: number) => models.findIndex((other) => isSameModel(other.id, id)) === at;
  return models.filter(isFirst).slice(0, MAX_CHOICES);
}
