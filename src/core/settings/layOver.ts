// The user's settings laid over what was shipped.

import { isRecord, type Loose, record } from '../../base/loose.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import { providerIdOf } from './sealedSettings.ts';

/** A copy: records member by member, all else whole. */
export const layOver = (shipped: AppConfig, chosen: Loose): AppConfig =>
  merged(withoutReplaced(shipped, chosen), chosen);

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

const forbiddenNames: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);

function merged(base: Loose, overrides: Loose): AppConfig {
  const result: AppConfig = { ...base };
  for (const [key, value] of Object.entries(overrides)) {
    if (forbiddenNames.has(key) || value === undefined) continue;
    result[key] = isRecord(value) ? merged(record(base[key]), value) : value;
  }
  return result;
}
