// What is stored for a custom channel, and the one "custom" slot that the agent reads: the slot can be put back as it was
// when a switch of the default channel fails. All of these give the changed settings and change nothing themselves.

import type { AppConfig } from '../../accounts/appConfig.ts';
import { DEFAULT_PROFILE, filled, withFields } from './modelSettings.ts';

export interface ChannelFields {
  readonly apiKey?: string;
  readonly baseUrl?: string;
  readonly model?: string;
}

export interface CustomSlotSnapshot extends ChannelFields {
  /** Only when there is a default profile. */
  readonly def?: { readonly apiKey?: string; readonly baseUrl?: string };
}

const stores = [
  ['apiKey', 'workerApiKeys'],
  ['baseUrl', 'workerBaseUrls'],
  ['model', 'workerModels'],
] as const;

/** Absent fields stay as they are. */
export function channelStores(appConfig: AppConfig, id: string, fields: ChannelFields): AppConfig {
  const given = stores.filter(([field]) => fields[field] !== undefined);
  return Object.fromEntries(given.map(([field, store]) => [store, { ...appConfig[store], [id]: fields[field] }]));
}

export function storesWithoutChannel(appConfig: AppConfig, id: string): AppConfig {
  const without = (store: (typeof stores)[number][1]) => {
    const { [id]: _, ...others } = appConfig[store] ?? {};
    return others;
  };
  return Object.fromEntries(stores.map(([, store]) => [store, without(store)]));
}

export function snapshotCustomDefaultSlot(appConfig: AppConfig): CustomSlotSnapshot {
  const profile = appConfig.brain?.profiles?.[DEFAULT_PROFILE];
  const slot = stores.map(([field, store]) => [field, appConfig[store]?.custom] as const);
  return {
    ...Object.fromEntries(slot.filter(([, value]) => typeof value === 'string')),
    ...(profile && {
      def: {
        apiKey: filled(profile.apiKey) ?? filled(profile.api_key),
        baseUrl: filled(profile.baseUrl) ?? filled(profile.base_url),
      },
    }),
  };
}

export function restoredCustomSlot(appConfig: AppConfig, snapshot: CustomSlotSnapshot): AppConfig {
  const emptied = { ...appConfig, ...storesWithoutChannel(appConfig, 'custom') };
  const restored = {
    ...storesWithoutChannel(appConfig, 'custom'),
    ...channelStores(emptied, 'custom', snapshot),
  };
  const profiles = appConfig.brain?.profiles;
  const profile = profiles?.[DEFAULT_PROFILE];
  if (!profile || !snapshot.def) return restored;
  const { apiKey: _key, baseUrl: _address, ...rest } = withFields(profile, { apiKey: '', baseUrl: '' });
  const before = withFields(rest, snapshot.def);
  return { ...restored, brain: { ...appConfig.brain, profiles: { ...profiles, [DEFAULT_PROFILE]: before } } };
}
