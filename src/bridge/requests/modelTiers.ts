// Tiers: kinds of work that have a model of their own, picked by health checks or by people.

export interface ModelTierRequests {
  MODEL_TIERS_STATE: { gets: ModelTiersView };
  /** An empty model is taken away; absent fields stay. What is pinned, no health check changes. */
  MODEL_TIERS_SET: {
    asks: {
      readonly tier: string;
      readonly primary?: string;
      readonly fallback?: string;
      readonly pinned?: boolean;
    };
    gets: ModelTiersView;
  };
  /** Asks the model, named as "provider/model", eight short questions. */
  MODEL_TIERS_BENCHMARK: {
    asks: { readonly model: string };
    gets: {
      readonly state: ModelTiersView;
      /** Tiers that went back to an earlier model, and why. */
      readonly reverted: readonly { readonly tier: string; readonly to: string; readonly reason: string }[];
      /** Sentences for people. */
      readonly warnings: readonly string[];
    };
  };
  /** Whether models are checked anew when they or the agent have changed. */
  MODEL_TIERS_AUTO_REGRESSION: { asks: { readonly enabled: boolean }; gets: ModelTiersView };
}

export interface ModelTiersView {
  readonly tiers: readonly TierView[];
  /** Those that were checked. */
  readonly models: readonly CheckedModel[];
  /** All that can be chosen for a tier, named as "provider/model". */
  readonly candidates: readonly string[];
  readonly autoRegression: boolean;
  /** The main account chose the models. */
  readonly isFromTeam: boolean;
}

export interface TierView {
  readonly tier: string;
  /** For people. */
  readonly name: string;
  readonly primary?: string;
  readonly fallback?: string;
  readonly pinned: boolean;
}

export interface CheckedModel {
  readonly model: string;
  /** Milliseconds since 1970. */
  readonly at: number;
  /** The tiers that it is good enough for. */
  readonly passes: readonly string[];
}
