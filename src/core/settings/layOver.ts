// The user's settings laid over what was shipped.

import { type Loose, record } from '../../base/loose.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import { deepMergeTracked, type Origins } from '../governance/layers.ts';
import { providerIdOf } from './sealedSettings.ts';

/** A copy: records member by member, all else whole. */
export const layOver = (shipped: AppConfig, chosen: Loose, origins: Origins = new Map()): AppConfig =>
  deepMergeTracked(withoutReplaced(shipped, chosen), chosen, 'user', origins);

/** A profile that names another provider takes nothing from the shipped one: its key would go to the shipped address. */
function withoutReplaced(shipped: AppConfig, chosen: Loose): AppConfig {
  const { brain } = shipped;
  const chosenProfiles = record(record(chosen.brain).profiles);
  const kept = Object.entries(record(brain?.profiles)).filter(([id, profile]) => {
    const provider = providerIdOf(chosenProfiles[id]);
    return provider === '' || provider === providerIdOf(profile);
  });
  return brain
    ? { ...shipped, brain: { ...brain, profiles: Object.fromEntries(kept) as typeof brain.profiles } }
    : shipped;
}
