// What is stored for a custom channel, and the one "custom" slot that the agent reads: the slot can be put back as it was
// when a switch of the default channel fails.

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
export function writeCustomLlmStores(appConfig: AppConfig, id: string, fields: ChannelFields): void {
  for (const [field, store] of stores) {
    if (fields[field] !== undefined) appConfig[store] = { ...appConfig[store], [id]: fields[field] };
  }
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

export function restoreCustomDefaultSlot(appConfig: AppConfig, snapshot: CustomSlotSnapshot): void {
  for (const [field, store] of stores) {
    const { custom: _, ...others } = appConfig[store] ?? {};
    appConfig[store] = snapshot[field] === undefined ? others : { ...others, custom: snapshot[field] };
  }
  const profiles = appConfig.brain?.profiles;
  const profile = profiles?.[DEFAULT_PROFILE];
  if (!profile || !snapshot.def) return;
  const { apiKey: _key, baseUrl: _address, ...rest } = withFields(profile, { apiKey: '', baseUrl: '' });
  const restored = withFields(rest, snapshot.def);
  appConfig.brain = { ...appConfig.brain, profiles: { ...profiles, [DEFAULT_PROFILE]: restored } };
}
