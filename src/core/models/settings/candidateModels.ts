// The models that somebody may choose for a special purpose: all that the settings name already, each once, as
// "provider/model".

import type { AppConfig } from '../../accounts/appConfig.ts';
import type { ModelTierState } from '../tiers/tierState.ts';
import type { ResolvedBrain } from './brain.ts';
import { type ModelFields, readModelSettings } from './modelSettings.ts';
import { usualBrain } from './roleBrain.ts';

export interface CandidateModelNeeds {
  readonly appConfig: AppConfig;
  readonly resolveBrainForRole: (roleId: string) => Pick<ResolvedBrain, 'provider' | 'model'>;
  readonly tiers: Pick<ModelTierState, 'mapping' | 'evals'>;
}

export function candidateModels({ appConfig, resolveBrainForRole, tiers }: CandidateModelNeeds): readonly string[] {
  const { channels, models: chosen } = readModelSettings(appConfig);
  const models = [
    ...modelsInUse(appConfig),
    namedIn(appConfig, usualBrain(resolveBrainForRole) ?? {}),
    ...[...channels.keys()].map((provider) => namedIn(appConfig, { provider, model: chosen.get(provider) })),
    ...Object.values(tiers.mapping).flatMap(({ primary, fallback }) => [primary, fallback]),
    ...tiers.evals.map(({ model }) => model),
  ];
  return [...new Set(models.filter((model) => model !== undefined && model !== ''))] as string[];
}

/** Those of profiles and roles. */
export function modelsInUse(appConfig: AppConfig): readonly string[] {
  const { profiles, roles } = readModelSettings(appConfig);
  return [...profiles.values(), ...roles.values()].flatMap((entry) => namedIn(appConfig, entry) ?? []);
}

/** The agent's one slot for own endpoints holds another of them tomorrow: the channel itself is named. */
function namedIn(appConfig: AppConfig, { provider, model }: ModelFields): string | undefined {
  const { activeChannel = 'custom' } = readModelSettings(appConfig);
  return provider && model ? `${provider === 'custom' ? activeChannel : provider}/${model}` : model;
}
