// What the settings page shows of the providers: which have a key, where they answer, and whether the settings as a whole
// can be used. Keys appear masked only.

import { t } from '../../../base/texts/translate.ts';
import type {
  ModelConfigurationSummary,
  ProviderStatus,
  ProviderStatuses,
  ShownStatus,
} from '../../../bridge/requests/models.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { readQuorvaneModelConfig } from '../agentHome/modelBlock.ts';
import { isSameEndpoint } from '../catalog/addresses.ts';
import { maskedSecret } from '../catalog/maskedSecret.ts';
import { canonicalModelId } from '../catalog/modelIds.ts';
import type { ModelRegistry } from '../catalog/registry.ts';
import { resolveEffectiveBrain } from './brain.ts';
import {
  buildModelConfigurationSummary,
  decorateProviderCredentialStates,
  type LegacyCredentialInfo,
} from './configurationSummary.ts';
import { isRuntimeModelConfigured } from './credentials.ts';
import { DEFAULT_PROFILE, readModelSettings } from './modelSettings.ts';

export interface ProviderStatusNeeds {
  readonly appConfig: AppConfig;
  readonly modelRegistry: Pick<ModelRegistry, 'getProviderStatus'>;
  /**
   * Called anew for each summary and not needed for the status list, which reads nothing from the
   * agent's home.
   */
  readonly agentHome: () => string;
  readonly getLegacyMacCredentialInfo: () => LegacyCredentialInfo;
}

/**
 * Three layers, in this order: the registry's statuses get the user's addresses and models, the
 * entries for custom channels are laid over them, and the credential states are added last so that
 * they cover both. On the same id the channel's entry replaces the registry's.
 */
export function providerStatuses(needs: ProviderStatusNeeds): ProviderStatuses {
  const { appConfig, modelRegistry, getLegacyMacCredentialInfo } = needs;
  const providers = enrichProviderBaseUrls(appConfig, modelRegistry.getProviderStatus());
  const all = { ...providers, ...extraProviderStatuses(appConfig) };
  return decorateProviderCredentialStates<ShownStatus>(all, getLegacyMacCredentialInfo());
}

/** With the addresses and models that the user's settings name. */
export function enrichProviderBaseUrls(
  appConfig: AppConfig,
  providers: Readonly<Record<string, ProviderStatus>>,
): Readonly<Record<string, ProviderStatus>> {
  const { baseUrls, models, profiles } = readModelSettings(appConfig);
  const standard = profiles.get(DEFAULT_PROFILE);
  // The first source that has a value wins: the address saved for the provider, then the default
  // profile's if that profile is of this very provider, then the registry's own. With A saved for
  // `openai` and B in a default profile of `openai`, A is shown; a default profile of another
  // provider is ignored.
  const enriched = (id: string, status: ProviderStatus): ProviderStatus => ({
    ...status,
    baseUrl: baseUrls.get(id) ?? (standard?.provider === id ? standard.baseUrl : undefined) ?? status.baseUrl,
    model: models.get(id) ?? status.model,
  });
  return Object.fromEntries(Object.entries(providers).map(([id, status]) => [id, enriched(id, status)]));
}

/** The user's own channels; while there are none, or the default one has no entry, the one "custom" slot. */
export function extraProviderStatuses(appConfig: AppConfig): Readonly<Record<string, ShownStatus>> {
  const { activeChannel, baseUrls, channels, keys, models, profiles } = readModelSettings(appConfig);
  const standard = profiles.get(DEFAULT_PROFILE);
  const isCustomDefault = standard?.provider === 'custom';
  const status = (id: string, name: string): ShownStatus => {
    // Only the entry that the default profile names by exactly this id may borrow from the
    // profile. For that entry the profile's address and model go before the saved ones, while for
    // the key it is the saved one that goes first.
    const inUse = standard?.provider === id ? standard : undefined;
    const apiKey = keys.get(id) ?? inUse?.apiKey;
    return {
      name: name || t('自定义通道'),
      icon: '',
      tier: 'pro',
      configured: apiKey !== undefined,
      modelCount: 0,
      models: [],
      docs: '',
      apiKeyMasked: maskedSecret(apiKey),
      baseUrl: inUse?.baseUrl ?? baseUrls.get(id) ?? '',
      model: inUse?.model ?? models.get(id) ?? '',
    };
  };
  // A default profile of a channel says `custom` and not which channel, so `activeChannel` has to
  // settle it. With channels `a` and `b`, provider `custom` and active channel `b`, only `b` is
  // marked as default; with provider `openai` neither is, whatever channel is active.
  const own = [...channels].map(([id, name]): [string, ShownStatus] => [
    id,
    { ...status(id, name), customLlm: true, isDefault: isCustomDefault && activeChannel === id },
  ]);
  // With two channels and `openai` as default there is no `custom` entry; with `custom` as default
  // it stands beside both, since the profile's own key and address show up there. The channels are
  // spread last, so one whose id is `custom` would take the slot's place.
  const needsSlot = isCustomDefault || channels.size === 0;
  return { ...(needsSlot && { custom: status('custom', '') }), ...Object.fromEntries(own) };
}

/** No configuration names this role, so it has the brain of everybody. */
const NOBODY = '__model_status__';

export function getConfigurationSummary(
  needs: ProviderStatusNeeds,
  providers: ProviderStatuses,
): ModelConfigurationSummary {
  const { appConfig, agentHome, getLegacyMacCredentialInfo } = needs;
  // Read once and used three times: to resolve the brain, as the last resort for address and key,
  // and to tell whether the agent runs on the same endpoint.
  const runtime = readQuorvaneModelConfig(agentHome());
  const brain = resolveEffectiveBrain(appConfig, NOBODY, undefined, runtime);
  const { keys, profiles } = readModelSettings(appConfig);
  const standard = profiles.get(DEFAULT_PROFILE);
  // The address is the first one found in brain, default profile and agent's file, else empty. For
  // the key it is enough that one of the four places has a non-empty one, and only that yes or no
  // is passed on, not the key. `runtimeConfigured` needs both the same endpoint and a usable
  // configuration: a file that still points at the former provider's address doesn't count, even
  // if it is complete.
  return buildModelConfigurationSummary({
    providers,
    legacyInfo: getLegacyMacCredentialInfo(),
    activeProvider: brain.provider,
    activeModel: canonicalModelId(brain.model, brain.provider),
    activeBaseUrl: brain.baseUrl ?? standard?.baseUrl ?? runtime?.baseUrl ?? '',
    activeHasApiKey: [brain.apiKey, standard?.apiKey, keys.get(brain.provider), runtime?.apiKey].some(Boolean),
    // The agent's settings call every provider "custom", and may still name the one before.
    runtimeConfigured:
      isSameEndpoint(brain.baseUrl, runtime?.baseUrl) &&
      isRuntimeModelConfigured({ ...runtime, provider: brain.provider }),
  });
}
