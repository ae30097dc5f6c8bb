// The brain of a role as sessions get it: resolved from the settings, then bound to the brand's own channel or, when the
// free credits are used up, moved to the paid platform model.

import { bonusExhausted } from '../../../base/billing/spendGuard.ts';
import { getRestrictedBrand } from '../../../base/brand/current.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { DEFAULT_RELAY_MODEL } from '../../accounts/cloudAddresses.ts';
import { readQuorvaneModelConfig } from '../agentHome/modelBlock.ts';
import { applyBonusRule, type ResolvedBrain, resolveEffectiveBrain } from './brain.ts';
import { DEFAULT_PROFILE, readModelSettings } from './modelSettings.ts';

export interface RoleBrainNeeds {
  readonly appConfig: AppConfig;
  readonly agentHome: () => string;
  /** Asked only under a brand with a channel of its own. */
  readonly lockBrainToBrandChannel?: (brain: ResolvedBrain) => ResolvedBrain;
}

export type ResolveBrainForRole = (roleId: string, profileId?: string) => ResolvedBrain;

/** Of all who have none of their own. Nothing where the settings are of no use. */
export function usualBrain<Brain>(resolveBrainForRole: (roleId: string) => Brain): Brain | undefined {
  try {
    return resolveBrainForRole('general_assistant');
  } catch {
    return undefined;
  }
}

export const brainsOfRoles =
  ({ appConfig, agentHome, lockBrainToBrandChannel = (brain) => brain }: RoleBrainNeeds): ResolveBrainForRole =>
  (roleId, profileId) => {
    const brain = resolveEffectiveBrain(appConfig, roleId, profileId, readQuorvaneModelConfig(agentHome()));
    if (getRestrictedBrand()) return lockBrainToBrandChannel(brain);
    const standard = readModelSettings(appConfig).profiles.get(DEFAULT_PROFILE);
    return applyBonusRule(brain, standard, bonusExhausted, DEFAULT_RELAY_MODEL);
  };
