// Profiles whose provider the company replaced. Model, key and address belonged to the old provider: with them, requests
// would still go there, or a key to a stranger.

import { isDeepStrictEqual } from 'node:util';
import { type Loose, present, record } from '../../base/loose.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import type { PutBack } from '../accounts/companyRules.ts';
import { setByPath } from '../governance/configPaths.ts';
import { resolveProviderCredential } from '../models/settings/credentials.ts';
import { addPublicAddresses } from './publicAddresses.ts';
import { providerIdOf } from './sealedSettings.ts';

const connectionFields: readonly string[] = ['model', 'apiKey', 'api_key', 'baseUrl', 'base_url'];

export const profilesOf = ({ brain }: AppConfig): Loose => record(record(brain).profiles);

/** `own`: the profiles as people have them. Gives those that were replaced whole. */
export function connectReplacedProfiles(appConfig: AppConfig, own: Loose, shipped: AppConfig): readonly PutBack[] {
  const replaced = Object.entries(profilesOf(appConfig)).filter(([id, profile]) => {
    const provider = providerIdOf(own[id]);
    return provider !== '' && provider !== providerIdOf(profile);
  });
  return replaced.map(([id, profile]) => {
    const path = ['brain', 'profiles', id];
    const provider = providerIdOf(profile);
    const others = Object.entries(record(profile)).filter(([field]) => !connectionFields.includes(field));
    setByPath(appConfig, path, Object.fromEntries(others));
    const { apiKey, baseUrl } = resolveProviderCredential({ appConfig }, provider);
    const shippedProfile = Object.values(profilesOf(shipped)).find((one) => providerIdOf(one) === provider);
    const model = record(appConfig.workerModels)[provider] ?? record(shippedProfile).model;
    const after = present({
      ...Object.fromEntries(others),
      model,
      apiKey: apiKey || undefined,
      baseUrl: baseUrl || record(shippedProfile).baseUrl,
    });
    setByPath(appConfig, path, after);
    addPublicAddresses(appConfig);
    return { path, before: own[id], after };
  });
}

/** Keys arrive later; a profile is the company's as long as its provider is. */
export const isStillDecided = (path: readonly string[], current: unknown, after: unknown): boolean =>
  path.length === 3 && path[1] === 'profiles'
    ? providerIdOf(current) === providerIdOf(after)
    : isDeepStrictEqual(current, after);
