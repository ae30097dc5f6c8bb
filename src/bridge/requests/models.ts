// Models: providers, their keys, the default, and signing in to a company's gateway.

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
  MODELS_ALIGN_RUNTIME: { gets: { readonly ok: true } };
  /** Blank fields are taken from what is stored. */
  MODELS_TEST_PROVIDER: { asks: ProviderSettings; gets: TestResult };
  /** The ids of the models that the endpoint offers. Fields as above. */
  MODELS_FETCH_REMOTE: { asks: Omit<ProviderSettings, 'model'>; gets: readonly string[] };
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

interface Changed {
  readonly reason: string;
  readonly ts: number;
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
