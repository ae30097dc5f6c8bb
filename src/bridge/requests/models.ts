// Models: providers, their keys, the default, and signing in to a company's gateway.

import type { ModelCatalog } from './modelCatalog.ts';

export interface ModelRequests {
  MODELS_LIST: { gets: ProviderStatuses };
  MODELS_GET_PROVIDER_CONFIG: { gets: ProviderConfig };
  /** An empty key takes the key away. */
  MODELS_SAVE_PROVIDER_CONFIG: {
    asks: { readonly provider: string; readonly apiKey: string; readonly baseUrl?: string };
    gets: { readonly ok: true };
  };
  MODELS_SET_DEFAULT: {
    asks: {
      /** Absent: the model's id names it, else it stays. */
      readonly provider?: string;
      readonly model: string;
      readonly baseUrl?: string;
      /** Nobody picked this model by hand. */
      readonly auto?: boolean;
    };
    gets: { readonly ok: true; readonly provider: string; readonly model: string };
  };
  /** Of a brain profile; what isn't given stays. Answers it without its secrets. */
  BRAIN_PROFILE_UPDATE: {
    asks: { readonly profileId: string; readonly updates: BrainProfileUpdates };
    gets: BrainProfileUpdates & { readonly __hasApiKey: boolean; readonly __hasApiSecret: boolean };
  };
  /** An employee talks with a model of its own. Without a profile or own channel it talks with everybody's again. */
  ROLE_SET_BRAIN_OVERRIDE: {
    asks: { readonly roleId: string; readonly profileId?: string };
    gets: { readonly ok: true; readonly roleId: string; readonly profileId: string | null };
  };
  /** One question outside of a chat. */
  LLM_ONESHOT: { asks: OneShotRequest; gets: { readonly text: string } };
  MODELS_ALIGN_RUNTIME: { gets: { readonly ok: true } };
  /** Blank fields are taken from what is stored. */
  MODELS_TEST_PROVIDER: { asks: ProviderSettings; gets: TestResult };
  /** The ids of the models that the endpoint offers. Fields as above. */
  MODELS_FETCH_REMOTE: { asks: Omit<ProviderSettings, 'model'>; gets: readonly string[] };
  /** Null unless a withdrawn model was replaced and nobody has seen that yet. */
  MODEL_LAST_AUTO_SWITCH: { gets: ModelAutoSwitch | null };
  MODEL_ACK_AUTO_SWITCH: { gets: { readonly ok: true } };
  /** One of the user's own channels. Absent fields of one that exists stay as they are. */
  CUSTOM_LLM_SAVE: {
    asks: {
      /** "custom:" and 8 hexadecimal digits; the page makes one for a new channel. */
      readonly id: string;
      readonly name?: string;
      readonly baseUrl?: string;
      readonly model?: string;
      readonly apiKey?: string;
      readonly setDefault?: boolean;
    };
    gets: { readonly ok: true; readonly id: string };
  };
  /** `defaultProvider`: what took the place of the default channel. */
  CUSTOM_LLM_REMOVE: {
    asks: { readonly id: string };
    gets: { readonly ok: true; readonly defaultProvider?: string };
  };
  /** `key` names a conversation or an engine session. */
  MOA_SESSION_PREF_GET: { asks: { readonly key: string }; gets: MoaSessionView };
  /** With neither `on` nor `off`, the choice is forgotten. */
  MOA_SESSION_PREF_SET: {
    asks: {
      readonly key: string;
      readonly on?: boolean;
      readonly off?: boolean;
      readonly preset?: string;
      /** False: no combination is made where there is none. */
      readonly provision?: boolean;
    };
    gets: MoaSessionView;
  };
  /** What isn't given stays; an empty key takes the key away. Only while the agent's service runs. */
  YELVO_API_MODEL_CREDENTIALS_SET: {
    asks: { readonly provider: string; readonly apiKey?: string; readonly baseUrl?: string; readonly model?: string };
    gets: RuntimeCredentials;
  };
  YELVO_API_MODEL_CREDENTIALS_DELETE: { asks: { readonly provider: string }; gets: RuntimeCredentials };
  /** Without a provider, the one in use. */
  YELVO_API_MODEL_ACTIVE_SET: {
    asks: { readonly name: string; readonly provider?: string; readonly baseUrl?: string };
    gets: { readonly name: string; readonly provider: string; readonly baseUrl: string };
  };
  /** Models for side work of chats. */
  YELVO_API_AUX_LIST: { gets: AuxSlotList };
  YELVO_API_AUX_SET: { asks: { readonly key: string; readonly patch: AuxPatch }; gets: AuxSlotList };
  /** It follows the chat's own model again. */
  YELVO_API_AUX_RESET: { asks: { readonly key: string }; gets: AuxSlotList };
  /** The combinations of models that people have. */
  MOA_STATE: { gets: MoaState };
  /** A combination of this name is replaced. */
  YELVO_API_MOA_SAVE: {
    asks: CombinationDraft & { readonly name: string; readonly strategy?: CombinationStrategy };
    gets: MoaState;
  };
  MOA_REMOVE: { asks: { readonly name: string }; gets: MoaState };
  /** The one that a chat uses when it names none. */
  MOA_SET_DEFAULT: { asks: { readonly name: string }; gets: MoaState };
  /** The vendor's list of recommended models; null when there is none. */
  MODEL_CATALOG_GET: { gets: ModelCatalog | null };
  /** The model that writes code. */
  CODING_MODEL_GET: { gets: CodingModelState };
  /** Blank fields: coding follows the default model. */
  CODING_MODEL_SET: { asks: ModelOfProvider; gets: CodingModelState };
  /** The one channel of a white-label edition. */
  BRAND_CHANNEL_STATUS: { gets: BrandChannelStatus };
  /** With `refreshKey`, the account makes a new key first. */
  BRAND_CHANNEL_CONNECT: { asks: { readonly refreshKey?: boolean }; gets: BrandChannelStatus };
  BRAND_CHANNEL_TEST: { gets: BrandChannelTest };
  BRAND_CHANNEL_MODELS: { gets: BrandChannelModels };
  BRAND_CHANNEL_SET_MODEL: {
    asks: { readonly model: string };
    gets: { readonly ok: boolean; readonly status: BrandChannelStatus };
  };
  /** For people: what the agent's settings have lost since the last start; mostly empty. */
  MODELS_REPAIR_NOTICE: { gets: string };
  /** Names the provider, the media service's variable or the agent's slot. */
  SECRET_REVEAL: {
    asks: {
      readonly scope: 'model-provider' | 'media' | 'aux-slot';
      readonly provider?: string;
      readonly env?: string;
      readonly slot?: string;
    };
    gets: SecretReveal;
  };

  MODEL_GATEWAY_AUTH_LIST: { gets: readonly GatewayOAuthStatus[] };
  MODEL_GATEWAY_AUTH_SAVE: {
    asks: { readonly provider: string; readonly config: Partial<GatewayOAuthConfig> };
    gets: GatewayOAuthStatus;
  };
  MODEL_GATEWAY_AUTH_LOGIN: { asks: { readonly provider: string }; gets: GatewayOAuthStatus };
  MODEL_GATEWAY_AUTH_CANCEL: { asks: { readonly provider: string }; gets: { readonly ok: true } };
  MODEL_GATEWAY_AUTH_LOGOUT: { asks: { readonly provider: string }; gets: GatewayOAuthStatus };
}

export interface ModelPushes {
  MODEL_GATEWAY_AUTH_CHANGED: GatewayOAuthStatus;
  BRAIN_CONFIG_CHANGED: Changed;
  MEDIA_MODEL_CHANGED: Changed;
}

export interface BrainProfileUpdates {
  readonly provider?: string;
  readonly model?: string;
  readonly apiKey?: string;
  readonly baseUrl?: string;
  /** From 0 to 2. */
  readonly temperature?: number;
  readonly maxTokens?: number;
  /** Models that answer when this one can't. */
  readonly fallback?: readonly string[];
}

export interface OneShotRequest {
  readonly prompt: string;
  readonly systemPrompt?: string;
  /** The employee who answers. */
  readonly roleId?: string;
  readonly timeoutMs?: number;
  /** One text in, one text out: no tools. */
  readonly plainCompletion?: boolean;
}

interface Changed {
  readonly reason: string;
  readonly ts: number;
}

/** The models by their names for people. */
export interface ModelAutoSwitch {
  readonly from: string;
  readonly to: string;
}

/** By the id of a provider or of one of the user's own channels. */
export interface ModelOfProvider {
  readonly provider: string;
  readonly model: string;
}

export interface RuntimeCredentials {
  readonly id: string;
  readonly apiKeySet: boolean;
  readonly baseUrl: string;
}

export interface AuxSlotList {
  readonly ok: boolean;
  /** The chat's own model. */
  readonly main: { readonly name: string; readonly provider: string; readonly baseUrl: string };
  readonly maxConcurrency: number | null;
  readonly slots: readonly AuxSlot[];
}

export interface AuxSlot {
  readonly key: string;
  /** For people, as the next one. */
  readonly name: string;
  readonly desc: string;
  readonly consumer: string;
  readonly keepAuto: boolean;
  readonly keepAutoReason: string;
  readonly defaults: Readonly<Record<string, unknown>>;
  /** As it was set. */
  readonly config: {
    readonly provider: string;
    readonly model: string;
    readonly baseUrl: string;
    readonly apiMode: string;
    readonly reasoningEffort: string;
    readonly apiKeySet: boolean;
    readonly apiKeyMasked: unknown;
    readonly timeout: number | null;
    /** Goes to the provider as it is. */
    readonly extraBody: Readonly<Record<string, unknown>>;
    readonly fallbackChain: readonly unknown[];
    readonly universalFallback: boolean | null;
  };
  /** What is asked in the end. */
  readonly effective: {
    readonly provider: string;
    readonly model: string;
    readonly baseUrl: string;
    readonly followsMain: boolean;
    readonly modelFollowsMain: boolean;
  };
}

/** What isn't given stays. */
export type AuxPatch = Partial<Omit<AuxSlot['config'], 'apiKeySet' | 'apiKeyMasked'>> & { readonly apiKey?: string };

/**
 * How several models come to an answer: all say what they think, each improves on the one before, the best answer is
 * picked, or one finds fault with a draft. Then the chat's own model does the work.
 */
export const COMBINATION_STRATEGIES = ['moa', 'cascade', 'best_of_n', 'critic'] as const;
export type CombinationStrategy = (typeof COMBINATION_STRATEGIES)[number];

/** As text: "provider/model", or empty for none. */
export type MoaSlot = string | (ModelOfProvider & { readonly reasoningEffort?: string; readonly enabled?: false });

export interface CombinationSpec {
  readonly strategy: CombinationStrategy;
  readonly referenceModels: readonly MoaSlot[];
  /** Joins what those say. Empty: the chat's own model reads all of it. */
  readonly aggregatorModel: MoaSlot;
  readonly params: {
    readonly steps: readonly { readonly model: MoaSlot }[];
    readonly candidates: readonly MoaSlot[];
    /** Empty: the chat's own model picks. */
    readonly judge: MoaSlot;
    readonly criticModel: MoaSlot;
  };
}

/** What its strategy doesn't need may be absent. */
export interface CombinationDraft extends Partial<Pick<CombinationSpec, 'referenceModels' | 'aggregatorModel'>> {
  readonly label?: string;
  readonly params?: Partial<CombinationSpec['params']>;
}

export interface MoaState {
  readonly ok: true;
  /** The agent's service answers: without it, nothing is known of combinations. */
  readonly isReady: boolean;
  readonly presets: readonly MoaPreset[];
  /** The default one; empty when there is none. */
  readonly activeName: string;
}

export interface MoaPreset extends CombinationSpec {
  readonly name: string;
  readonly label: string;
  readonly builtin: boolean;
  /** All that take part beside the chat's own. */
  readonly models: readonly ModelOfProvider[];
}

/** How one conversation stands to combinations. */
export interface MoaSessionView {
  readonly on: boolean;
  /** The combination that it uses, or would use. */
  readonly preset?: string;
  readonly presets: readonly { readonly name: string; readonly label: string }[];
  /** Why it wasn't switched on. */
  readonly problem?: 'runtime_not_ready' | 'not_enough_models' | 'save_failed' | 'needs_recharge';
  /** It was made just now. */
  readonly provisioned?: { readonly name: string; readonly label: string };
}

export interface CodingModelState {
  /** Absent: coding follows the default model. */
  readonly setting?: ModelOfProvider;
  readonly providers: readonly CodingProvider[];
}

export interface CodingProvider {
  readonly provider: string;
  readonly name: string;
  /** It can be used on this computer. */
  readonly configured: boolean;
  readonly models: readonly { readonly id: string; readonly name?: string }[];
}

export interface BrandChannelStatus {
  /** False in the usual edition: nothing else here says anything then. */
  readonly branded: boolean;
  readonly channelId: string;
  readonly displayName: string;
  readonly configured: boolean;
  readonly connected: boolean;
  /** Chats can go through it. */
  readonly ready: boolean;
  readonly reason: 'ok' | 'not_configured' | 'not_logged_in' | 'pending' | 'not_connected';
  /** Only with "pending", for people. */
  readonly detail?: string;
  readonly baseUrl: string;
  readonly model: string;
  readonly models: readonly BrandChannelModel[];
  /** Milliseconds since 1970. */
  readonly connectedAt?: number;
}

export interface BrandChannelModel {
  readonly name: string;
  readonly chat: boolean;
  /** Yuan for a million tokens, or for a request. */
  readonly inputCnyPer1M: string | null;
  readonly outputCnyPer1M: string | null;
  readonly cachedInputCnyPer1M: string | null;
  readonly perRequestCny: string | null;
}

export interface BrandChannelModels {
  readonly ok: boolean;
  /** After a failure, as they were before. */
  readonly models: readonly BrandChannelModel[];
  readonly error?: string;
}

export interface BrandChannelTest {
  readonly ok: boolean;
  readonly latencyMs?: number;
  readonly error?: string;
}

/** What people enter for a provider. */
export interface ProviderSettings {
  readonly provider: string;
  readonly model: string;
  readonly baseUrl: string;
  readonly apiKey: string;
}

export interface ProviderConfig {
  readonly providers: ProviderStatuses;
  readonly summary: ModelConfigurationSummary;
}

export interface ShownStatus extends ProviderStatus {
  /** One of the user's own channels. */
  readonly customLlm?: true;
  /** On a channel: it is the default. */
  readonly isDefault?: boolean;
}

/** By provider or channel id. */
export type ProviderStatuses = Readonly<Record<string, ShownStatus & CredentialRow>>;

export interface ProviderStatus {
  readonly name: string;
  readonly icon: string;
  readonly tier: 'free' | 'pro';
  readonly configured: boolean;
  readonly modelCount: number;
  /** Ids of the known models. */
  readonly models: readonly string[];
  /** Where people get a key. */
  readonly docs: string;
  readonly apiKeyMasked: string;
  readonly baseUrl: string;
  readonly model?: string;
}

export interface CredentialRow {
  readonly configured: boolean;
  readonly credentialState: CredentialState;
  readonly requiresCredentialReentry: boolean;
}

export type CredentialState = 'configured' | 'missing' | 'legacy_macos_reentry_required';

export interface ModelConfigurationSummary {
  readonly ready: boolean;
  readonly issue: 'none' | 'missing' | 'legacy_macos_reentry_required';
  readonly activeProvider: string;
  readonly activeModel: string;
  readonly activeCredentialState: CredentialState;
  readonly anyProviderConfigured: boolean;
  /** Whose keys must be entered again. */
  readonly legacyProviders: readonly string[];
}

export interface TestResult {
  readonly ok: boolean;
  readonly message: string;
}

export interface SecretReveal {
  /** Empty when there is a reason. */
  readonly value: string;
  readonly reason?: 'NOT_CONFIGURED' | 'READ_FAILED' | 'BAD_REQUEST' | 'IDENTITY_REQUIRED';
  /** Why the identity check failed. */
  readonly message?: string;
}

export interface GatewayOAuthStatus {
  readonly provider: string;
  /** As it is in force. */
  readonly config: GatewayOAuthConfig;
  readonly state: 'logged_in' | 'expired' | 'reauth_required' | 'logged_out';
  /** Milliseconds since 1970. */
  readonly expiresAt?: number;
  readonly canRefresh: boolean;
  /** The fields of the configuration that the company decides. */
  readonly policyFields: readonly string[];
  /** The company wants people to sign in here. */
  readonly policyForced: boolean;
  /** The browser shows the gateway's sign-in page. */
  readonly loginInProgress: boolean;
  /** Why the last sign-in or renewal failed. */
  readonly lastError?: string;
}

export interface GatewayOAuthConfig {
  /** With an API key, nothing else here matters. */
  readonly mode: 'oauth' | 'api_key';
  readonly authorizeUrl: string;
  readonly tokenUrl: string;
  readonly clientId: string;
  readonly scope: string;
}
