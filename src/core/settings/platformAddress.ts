// The address of our own models comes with the application. It is never saved with the user's settings, or they would go on
// asking there after we have moved.

import { record } from '../../base/loose.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import { resolveRelayBaseUrl } from '../accounts/cloudAddresses.ts';
import { isSameEndpoint } from '../models/catalog/addresses.ts';
import { PLATFORM_CHANNEL_PROVIDER } from '../models/catalog/providers.ts';
import { filled } from '../models/settings/modelSettings.ts';
import { providerIdOf } from './sealedSettings.ts';

type Fields = Record<string, unknown>;

const platformProfiles = (settings: AppConfig): Fields[] =>
  Object.values(record(record(settings.brain).profiles))
    .filter((profile) => providerIdOf(profile) === PLATFORM_CHANNEL_PROVIDER)
    .map((profile) => record(profile) as Fields);

/** In place. An address that the user gave stays. */
export function dropPlatformAddress(settings: AppConfig): void {
  const dropFrom = (holder: Fields, name: string) => {
    if (isSameEndpoint(filled(holder[name]), resolveRelayBaseUrl())) delete holder[name];
  };
  for (const profile of platformProfiles(settings)) {
    dropFrom(profile, 'baseUrl');
    dropFrom(profile, 'base_url');
  }
  dropFrom(record(settings.workerBaseUrls) as Fields, PLATFORM_CHANNEL_PROVIDER);
}

/** In place. */
export function addPlatformAddress(settings: AppConfig): void {
  for (const profile of platformProfiles(settings)) {
    profile.baseUrl = filled(profile.baseUrl) ?? filled(profile.base_url) ?? resolveRelayBaseUrl();
  }
}
