// The secrets among the user's settings, model keys all of them: sealed in the file, plain in memory.

import { record, text } from '../../base/loose.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import { type SealedFields, sensitiveFieldKey } from '../accounts/sealedFields.ts';

interface Secret {
  readonly fieldKey: string;
  readonly value: unknown;
  readonly replace: (value: unknown) => void;
}

/** Older versions wrote the key of a profile in the second way. */
const profileKeyNames = ['apiKey', 'api_key'];

function secretsOf(settings: AppConfig): Secret[] {
  const profiles = Object.entries(record(record(settings.brain).profiles));
  return [
    ...secretsIn(settings, ['globalApiKey']),
    ...secretsIn(settings.workerApiKeys, Object.keys(record(settings.workerApiKeys)), 'workerApiKeys'),
    ...profiles.flatMap(([id, profile]) => secretsIn(profile, profileKeyNames, 'brain', 'profiles', id)),
  ];
}

function secretsIn(holder: unknown, names: readonly string[], ...path: readonly string[]): Secret[] {
  const fields = record(holder) as Record<string, unknown>;
  return names
    .filter((name) => Object.hasOwn(fields, name))
    .map((name) => ({
      fieldKey: sensitiveFieldKey(...path, name),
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

/** Whose keys an older version left in the macOS keychain, where nobody reads them any more. */
export function getLegacyMacCredentialInfo(settings: {
  readonly appConfig: AppConfig;
  readonly sealedFields: SealedFields;
}): LegacyMacCredentialInfo {
  const unread = new Set(settings.sealedFields.legacyKeychainFields());
  if (unread.size === 0) return { providers: [], fieldCount: 0 };
  const { workerApiKeys, brain } = settings.appConfig;
  const profiles = record(record(brain).profiles);
  const defaultProvider = providerIdOf(profiles.default);
  const providers = [
    ...Object.keys(record(workerApiKeys)).filter((id) => unread.has(sensitiveFieldKey('workerApiKeys', id))),
    ...Object.entries(profiles)
      .filter(([id]) => profileKeyNames.some((name) => unread.has(sensitiveFieldKey('brain', 'profiles', id, name))))
      .map(([, profile]) => providerIdOf(profile)),
    ...(unread.has(sensitiveFieldKey('globalApiKey')) ? [defaultProvider] : []),
  ].map((provider) => provider.trim().toLowerCase());
  return {
    providers: [...new Set(providers)].filter(Boolean).sort(),
    ...(defaultProvider && { defaultProvider }),
    fieldCount: unread.size,
  };
}

export const providerIdOf = (profile: unknown): string => text(record(profile).provider).trim().toLowerCase();
