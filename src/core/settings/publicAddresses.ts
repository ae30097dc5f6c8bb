// The addresses at which providers answer, for profiles that name none. That of our own models comes with the application
// and is never saved with the user's settings, or they would go on asking there after we have moved.

import { isRecord, record } from '../../base/loose.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import { resolveRelayBaseUrl } from '../accounts/cloudAddresses.ts';
import { isSameEndpoint } from '../models/catalog/addresses.ts';
import { inferDefaultBaseUrl, PLATFORM_CHANNEL_PROVIDER } from '../models/catalog/providers.ts';
import { filled } from '../models/settings/modelSettings.ts';
import { providerIdOf } from './sealedSettings.ts';

type Fields = Record<string, unknown>;

const profilesOf = (settings: AppConfig) =>
  Object.values(record(record(settings.brain).profiles)).filter(isRecord) as Fields[];

/** In place. An address that the user gave stays. */
export function dropPlatformAddress(settings: AppConfig): void {
  const dropFrom = (holder: Fields, name: string) => {
    if (isSameEndpoint(filled(holder[name]), resolveRelayBaseUrl())) delete holder[name];
  };
  for (const profile of profilesOf(settings)) {
    if (providerIdOf(profile) !== PLATFORM_CHANNEL_PROVIDER) continue;
    dropFrom(profile, 'baseUrl');
    dropFrom(profile, 'base_url');
  }
  dropFrom(record(settings.workerBaseUrls) as Fields, PLATFORM_CHANNEL_PROVIDER);
}

/** In place: for profiles without an address, that of their provider. */
export function addPublicAddresses(settings: AppConfig): void {
  for (const profile of profilesOf(settings)) {
    const baseUrl = filled(profile.baseUrl) ?? filled(profile.base_url) ?? inferDefaultBaseUrl(providerIdOf(profile));
    if (baseUrl) profile.baseUrl = baseUrl;
  }
}
