// The model settings within the application's configuration, as everything else reads them: texts trimmed, blank ones
// absent, older field names understood. The configuration itself is only changed by the operations of this folder.

import { type Loose, list, record, text } from '../../../base/loose.ts';
import type { AppConfig, BrainProfile } from '../../accounts/appConfig.ts';

export interface ModelFields {
  /** In lower case. */
  readonly provider?: string;
  readonly model?: string;
  readonly baseUrl?: string;
  readonly apiKey?: string;
}

export interface Profile extends ModelFields {
  readonly temperature?: number;
  readonly maxTokens?: number;
  readonly fallback: readonly unknown[];
  readonly maxConcurrency?: number;
  /** The user picked this model by hand: nothing replaces it. */
  readonly modelChosenByUser: boolean;
}

export interface RoleModel extends ModelFields {
  /** The provider or channel whose stored key the role uses. */
  readonly apiKeyRef?: string;
  readonly maxConcurrency?: number;
}

export interface ModelSettings {
  /** By profile id, in stored order. */
  readonly profiles: ReadonlyMap<string, Profile>;
  /** From a role to its profile or custom channel. */
  readonly roleOverrides: ReadonlyMap<string, string>;
  readonly roles: ReadonlyMap<string, RoleModel>;
  /** By provider or custom channel id, as the next two. */
  readonly keys: ReadonlyMap<string, string>;
  readonly baseUrls: ReadonlyMap<string, string>;
  readonly models: ReadonlyMap<string, string>;
  /** The names of the custom channels, by id; empty when the user gave none. */
  readonly channels: ReadonlyMap<string, string>;
  readonly activeChannel?: string;
  readonly globalModel?: string;
}

export const DEFAULT_PROFILE = 'default';

export function readModelSettings(appConfig: AppConfig): ModelSettings {
  return {
    profiles: mapOf(appConfig.brain?.profiles, profile),
    roleOverrides: mapOf(appConfig.brain?.roleOverrides, filled),
    roles: mapOf(appConfig.workerAgentConfigs, roleModel),
    keys: mapOf(alsoInLowerCase(appConfig.workerApiKeys), filled),
    baseUrls: mapOf(alsoInLowerCase(appConfig.workerBaseUrls), filled),
    models: mapOf(alsoInLowerCase(appConfig.workerModels), filled),
    channels: mapOf(appConfig.customLlmChannels, (channel) => text(record(channel).name).trim()),
    activeChannel: filled(appConfig.activeCustomLlm),
    globalModel: filled(appConfig.globalModel),
  };
}

export interface ModelRef {
  readonly provider: string;
  readonly model: string;
  /** Provider, "/" and model; empty while either is missing. */
  readonly ref: string;
}

export function defaultModelRef(appConfig: AppConfig): ModelRef {
  const { provider = '', model = '' } = readModelSettings(appConfig).profiles.get(DEFAULT_PROFILE) ?? {};
  return { provider, model, ref: provider && model && `${provider}/${model}` };
}

/** A trimmed text; nothing when it is blank or no text. */
export const filled = (value: unknown): string | undefined => text(value).trim() || undefined;

function mapOf<T>(stored: unknown, read: (value: unknown) => T | undefined): ReadonlyMap<string, T> {
  const entries = Object.entries(record(stored)).map(([id, value]) => [id, read(value)] as const);
  return new Map(entries.filter((entry): entry is [string, T] => entry[1] !== undefined));
}

/** The usual spelling of an id finds what is stored under another one, unless it has an entry itself. */
const alsoInLowerCase = (stored: unknown): Loose => ({
  ...Object.fromEntries(Object.entries(record(stored)).map(([id, value]) => [id.toLowerCase(), value])),
  ...record(stored),
});

const modelFields = (stored: Loose): ModelFields => ({
  provider: filled(stored.provider)?.toLowerCase(),
  model: filled(stored.model),
  baseUrl: filled(stored.baseUrl) ?? filled(stored.base_url),
  apiKey: filled(stored.apiKey) ?? filled(stored.api_key),
});

function profile(value: unknown): Profile {
  const stored = record(value);
  return {
    ...modelFields(stored),
    temperature: finite(stored.temperature),
    maxTokens: finite(stored.maxTokens),
    fallback: list(stored.fallback),
    maxConcurrency: finite(stored.maxConcurrency),
    modelChosenByUser: stored.modelChosenByUser === true,
  };
}

function roleModel(value: unknown): RoleModel {
  const stored = record(value);
  return {
    ...modelFields(stored),
    apiKeyRef: filled(stored.apiKeyRef)?.toLowerCase(),
    maxConcurrency: finite(stored.maxConcurrency),
  };
}

const finite = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

/** The profile as it is stored after a change: a field that takes a new value also leaves its older name. */
export function withFields(stored: BrainProfile | undefined, fields: BrainProfile): BrainProfile {
  const given = Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
  const changed: BrainProfile = { ...stored, ...given };
  if ('apiKey' in given) delete changed.api_key;
  if ('baseUrl' in given) delete changed.base_url;
  return changed;
}
