// The application's configuration: one object that the whole main process reads and that settings pages change in place.
// Its values come from files that people edit, so whoever needs a text or a number reads it with `loose.ts`.

export interface BrainProfile {
  provider?: unknown;
  model?: unknown;
  apiKey?: unknown;
  baseUrl?: unknown;
  temperature?: unknown;
  maxTokens?: unknown;
  [field: string]: unknown;
}

export interface BrainSettings {
  /** By profile id; "default" is everybody's unless a role has its own. */
  profiles?: Record<string, BrainProfile>;
  /** From a role to the profile or custom channel that it uses. */
  roleOverrides?: Record<string, unknown>;
  [field: string]: unknown;
}

export interface AppConfig {
  auth?: { readonly api?: { readonly baseUrl?: unknown }; readonly development?: { readonly skipLogin?: unknown } };
  brain?: BrainSettings;
  globalModel?: unknown;
  globalApiKey?: unknown;
  /** By provider or custom channel. */
  workerApiKeys?: Record<string, unknown>;
  /** By provider: marks of the keys that came from the account service, not from people. */
  serviceKeyMarks?: Record<string, unknown>;
  workerBaseUrls?: Record<string, unknown>;
  workerModels?: Record<string, unknown>;
  customLlmChannels?: Record<string, unknown>;
  engines?: Record<string, unknown>;
  locale?: unknown;
  [setting: string]: unknown;
}
