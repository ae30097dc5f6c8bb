// Whether this computer can call a model, as far as its settings and the model's earlier answers tell.

import type { ModelRegistry } from '../catalog/registry.ts';
import { type CredentialSource, isRuntimeModelConfigured } from '../settings/credentials.ts';
import { type ModelFields, readModelSettings } from '../settings/modelSettings.ts';
import { type ResolveBrainForRole, usualBrain } from '../settings/roleBrain.ts';
import { MODEL_TIERS, type ModelEvalRecord, modelMeetsTier } from './rules.ts';

export interface AvailabilityNeeds extends CredentialSource {
  readonly modelRegistry: Pick<ModelRegistry, 'getProviderStatus' | 'listPremiumProviders'>;
  readonly resolveBrainForRole: ResolveBrainForRole;
}

/**
 * Goes through the signs one by one and stops at the first that holds. Earlier health checks come
 * last, so a model without any key in the settings can still count.
 */
export function modelAvailableHere(
  { appConfig, modelRegistry, resolveBrainForRole }: AvailabilityNeeds,
  model: string,
  evals: readonly ModelEvalRecord[],
): boolean {
  const { keys, profiles, roles } = readModelSettings(appConfig);
  const statuses = orNothing(() => modelRegistry.getProviderStatus()) ?? {};
  const isKeyed = (provider = '') => keys.has(provider) || statuses[provider]?.configured === true;
  // Settings may be asked about a bare id or about provider/id, so both spellings match. An entry
  // without a model matches nothing.
  const isNamedBy = (entry: ModelFields = {}) =>
    entry.model !== undefined && [entry.model, `${entry.provider}/${entry.model}`].includes(model);

  const own = usualBrain(resolveBrainForRole);
  const entries = [...profiles.values(), ...roles.values()].filter(isNamedBy);
  // One of three is enough: a key of the entry's own, a provider that has one, or a runtime model
  // that is configured.
  const isReady = (entry: ModelFields) =>
    entry.apiKey !== undefined ||
    isKeyed(entry.provider) ||
    isRuntimeModelConfigured({ ...entry, default: entry.model });
  if (isNamedBy(own) || entries.some(isReady)) return true;

  // For "acme/m1" the slash is at 4, so the provider "acme" must have a key. A bare id must be
  // among the models offered by the provider of the usual brain.
  const slash = model.indexOf('/');
  const isOffered = () =>
    orNothing(() => modelRegistry.listPremiumProviders())?.[own?.provider ?? '']?.models.some(({ id }) => id === model);
  if (slash > 0 ? isKeyed(model.slice(0, slash)) : isOffered()) return true;
  return MODEL_TIERS.some((tier) => modelMeetsTier(evals, model, tier));
}

/**
 * Catches only what is thrown during the call itself; a promise that fails later would get past
 * it.
 */
function orNothing<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined; // the other signs still count
  }
}
