// The models that somebody may choose for a special purpose: all that the settings name already, each once.

import type { AppConfig } from '../../accounts/appConfig.ts';
import type { ModelTierState } from '../tiers/tierState.ts';
import type { ResolvedBrain } from './brain.ts';
import { readModelSettings } from './modelSettings.ts';

export interface CandidateModelNeeds {
  readonly appConfig: AppConfig;
  readonly resolveBrainForRole: (roleId: string) => Pick<ResolvedBrain, 'model'>;
  readonly tiers: Pick<ModelTierState, 'mapping' | 'evals'>;
}

export function candidateModels({ appConfig, resolveBrainForRole, tiers }: CandidateModelNeeds): readonly string[] {
  const { profiles, roles } = readModelSettings(appConfig);
  const ofEverybody = () => {
    try {
      return resolveBrainForRole('general_assistant').model;
    } catch {
      return undefined; // the others are of use without it
    }
  };
  const models = [
    ...[...profiles.values(), ...roles.values()].map(({ model }) => model),
    ofEverybody(),
    ...Object.values(tiers.mapping).flatMap(({ primary, fallback }) => [primary, fallback]),
    ...tiers.evals.map(({ model }) => model),
  ];
  return [...new Set(models.filter((model) => model !== undefined && model !== ''))] as string[];
}
