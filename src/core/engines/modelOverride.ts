// The brain for a model that a caller names, as "model" or "provider/model". Provider, address and key always belong
// together. Under a brand with a model channel of its own, everybody keeps the brand's model.

import { getRestrictedBrand } from '../../base/brand/current.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import { isCustomLlmId } from '../models/catalog/providers.ts';
import { customLlmBrain, type ResolvedBrain, sessionReasoningDeclaration } from '../models/settings/brain.ts';
import { type CredentialSource, resolveProviderCredential } from '../models/settings/credentials.ts';
import { readModelSettings } from '../models/settings/modelSettings.ts';

export function applyModelOverride(source: CredentialSource, base: ResolvedBrain, named = ''): ResolvedBrain {
  const name = named.trim();
  if (!name || getRestrictedBrand()) return base;
  const slash = Math.max(0, name.indexOf('/'));
  const provider = name.slice(0, slash);
  const model = slash > 0 ? name.slice(slash + 1) : name;
  const brain = provider && provider !== base.provider ? (brainElsewhere(source, base, provider) ?? base) : base;
  return withModel(source.appConfig, brain, model);
}

/** Nothing when nobody knows the provider. */
function brainElsewhere(source: CredentialSource, base: ResolvedBrain, provider: string): ResolvedBrain | undefined {
  const { appConfig, modelRegistry } = source;
  if (isCustomLlmId(provider) && readModelSettings(appConfig).channels.has(provider)) {
    return customLlmBrain(appConfig, provider);
  }
  const { label: name, baseUrl, apiKey, hasProfile } = resolveProviderCredential(source, provider);
  if (!hasProfile && !modelRegistry?.listPremiumProviders()[provider]) return undefined;
  const { extraHeaders: _, ...others } = base;
  return {
    ...others,
    id: provider,
    name,
    provider,
    baseUrl: baseUrl || undefined,
    apiKey: apiKey || undefined,
    apiKeyRef: provider,
    fallbackChain: [],
  };
}

function withModel(appConfig: AppConfig, brain: ResolvedBrain, model: string): ResolvedBrain {
  const { reasoningDeclaration: _, ...others } = brain;
  return { ...others, model, ...sessionReasoningDeclaration(appConfig, model, brain.baseUrl) };
}
