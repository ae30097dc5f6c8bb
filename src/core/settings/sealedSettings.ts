// The secrets among the user's settings, model keys all of them: sealed in the file, plain in memory. Each belongs to a
// provider and its server: one that couldn't be opened is kept for these only.

import { record, text } from '../../base/loose.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import { type SealedFields, sensitiveFieldKey } from '../accounts/sealedFields.ts';
import { hostOfKey } from '../models/catalog/addresses.ts';

interface Secret {
  readonly fieldKey: string;
  /** In lower case. */
  readonly provider: string;
  readonly value: unknown;
  readonly replace: (value: unknown) => void;
}

/** Older versions wrote the key of a profile in the second way. */
const profileKeyNames = ['apiKey', 'api_key'];

function secretsOf(settings: AppConfig): Secret[] {
  const profiles = record(record(settings.brain).profiles);
  const addresses = record(settings.workerBaseUrls);
  const addressIn = (profile: unknown) => text(record(profile).baseUrl) || text(record(profile).base_url);
  return [
    ...secretsIn(settings, ['globalApiKey'], providerIdOf(profiles.default), addressIn(profiles.default)),
    ...Object.keys(record(settings.workerApiKeys)).flatMap((id) =>
      secretsIn(settings.workerApiKeys, [id], id.trim().toLowerCase(), text(addresses[id]), 'workerApiKeys'),
    ),
    ...Object.entries(profiles).flatMap(([id, profile]) =>
      secretsIn(profile, profileKeyNames, providerIdOf(profile), addressIn(profile), 'brain', 'profiles', id),
    ),
  ];
}

function secretsIn(
  holder: unknown,
  names: readonly string[],
  provider: string,
  baseUrl: string,
  ...path: readonly string[]
): Secret[] {
  const fields = record(holder) as Record<string, unknown>;
  const host = hostOfKey({ provider, baseUrl });
  return names
    .filter((name) => Object.hasOwn(fields, name))
    .map((name) => ({
      fieldKey: sensitiveFieldKey(...path, name, provider, host),
      provider,
      value: fields[name],
      replace: (value) => {
        fields[name] = value;
      },
    }));
}

/** In place. A secret that can't be opened becomes empty. */
export function decryptSensitiveFieldsInRaw(raw: AppConfig, sealedFields: SealedFields): void {
  for (const { fieldKey, value, replace } of secretsOf(raw)) {
    replace(sealedFields.decryptStringField(value, fieldKey) ?? '');
  }
}

/** In place. */
export function encryptSensitiveFieldsInPayload(payload: AppConfig, sealedFields: SealedFields): void {
  for (const { fieldKey, value, replace } of secretsOf(payload)) {
    if (typeof value === 'string') replace(sealedFields.encryptStringField(value, fieldKey));
  }
}

export interface LegacyMacCredentialInfo {
  /** In lower case, sorted. */
  readonly providers: readonly string[];
  readonly defaultProvider?: string;
  readonly fieldCount: number;
}

/**
 * Whose keys must be entered again: an older version left them in the macOS keychain, where nobody reads them any more, or
 * they couldn't be opened for another reason.
 */
export function getLegacyMacCredentialInfo(settings: {
  readonly appConfig: AppConfig;
  readonly sealedFields: SealedFields;
}): LegacyMacCredentialInfo {
  const unread = new Set(settings.sealedFields.unopenedFields());
  const lost = secretsOf(settings.appConfig).filter(({ fieldKey }) => unread.has(fieldKey));
  if (lost.length === 0) return { providers: [], fieldCount: 0 };
  const defaultProvider = providerIdOf(record(record(settings.appConfig.brain).profiles).default);
  return {
    providers: [...new Set(lost.map(({ provider }) => provider))].filter(Boolean).sort(),
    ...(defaultProvider && { defaultProvider }),
    fieldCount: lost.length,
  };
}

export const providerIdOf = (profile: unknown): string => text(record(profile).provider).trim().toLowerCase();
