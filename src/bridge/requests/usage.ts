// What the account's AI employees have used on this device, what that costs by today's prices, and the limit that people
// set for it. Amounts are yuan, also where a field's name says otherwise.

export interface UsageRequests {
  TOKEN_STATS: { gets: TokenStats };
  /** Newest first. */
  TOKEN_RECENT: { asks: { readonly limit?: number }; gets: readonly TokenUsageEntry[] };
  /** Oldest first, today last; a day without use is there, too. */
  TOKEN_DAILY_SERIES: { asks: { readonly days: number }; gets: readonly DayOfUse[] };
  TOKEN_GET_BUDGET: { gets: Budget };
  TOKEN_SET_BUDGET: { asks: Budget; gets: Budget };
  /** One for each name, in the same order. */
  TOKEN_PRICING_DETAIL: { asks: { readonly models: readonly string[] }; gets: readonly PricingDetail[] };
  /** What a task may cost, before it runs. */
  TOKEN_ESTIMATE: { asks: EstimateQuestion; gets: CostEstimate };
  /** What it did cost. Nothing for an estimate that is settled or unknown. */
  TOKEN_ESTIMATE_SETTLE: {
    asks: { readonly estimateId: string; readonly actualCNY: number; readonly actualModel?: string };
    gets: EstimateOutcome | null;
  };
  TOKEN_ESTIMATE_ACCURACY: { gets: EstimateAccuracy };
  MODELS_COST_MULTIPLIERS: {
    /** Without names: all models of the platform. Without a baseline: the model in use. */
    asks: { readonly models?: readonly string[]; readonly baselineModel?: string };
    gets: CostMultipliers;
  };
}

export interface UsagePushes {
  /** Once for each day, week or month. */
  TOKEN_BUDGET_ALERT: BudgetAlert;
}

/** One call of a model, or all calls of a turn. */
export interface TokenUse {
  /** When it ended, in milliseconds since 1970. */
  readonly timestamp: number;
  readonly model: string;
  readonly tokensIn: number;
  readonly tokensOut: number;
  /** Those of `tokensIn` that the provider still had from an earlier call. */
  readonly cachedTokens?: number | undefined;
  /** The employee, or the feature that asked by itself. */
  readonly roleId: string;
  readonly sessionId: string;
  readonly conversationId?: string | undefined;
  readonly runId?: string | undefined;
  readonly nodeId?: string | undefined;
  readonly workspaceId?: string | undefined;
  readonly durationMs: number;
}

export interface TokenUsageEntry extends TokenUse {
  readonly id: string;
  /** By the prices of that moment. What people see follows today's. */
  readonly costUSD: number;
}

export interface TokenUsage {
  readonly tokensIn: number;
  readonly tokensOut: number;
  readonly totalTokens: number;
  readonly estimatedCostUSD: number;
}

export interface TokenStats {
  readonly today: TokenUsage;
  /** Since Sunday. */
  readonly thisWeek: TokenUsage;
  readonly thisMonth: TokenUsage;
  readonly total: TokenUsage;
  readonly byRole: UsageByName;
  readonly byWorkspace: UsageByName;
  readonly byModel: UsageByName;
  readonly byConversation: UsageByName;
}

export type UsageByName = Readonly<Record<string, TokenUsage>>;

export interface DayOfUse {
  /** As "2026-03-29", in local time. */
  readonly date: string;
  readonly tokens: number;
  readonly costUSD: number;
}

/** A limit of 0 is none. */
export interface Budget {
  readonly enabled: boolean;
  readonly dailyLimitUSD: number;
  readonly weeklyLimitUSD: number;
  readonly monthlyLimitUSD: number;
}

export type BudgetPeriod = 'daily' | 'weekly' | 'monthly';

export interface BudgetAlert {
  readonly period: BudgetPeriod;
  readonly limit: number;
  readonly actual: number;
}

/** The kind of work. */
export type EstimateShape = 'chat' | 'workflow' | 'collab' | 'deliverable' | 'cluster';

export interface EstimateQuestion {
  readonly shape: EstimateShape;
  readonly model: string;
  readonly steps?: number;
  /** Machines that each do all steps. */
  readonly clusterNodes?: number;
  /** Of the texts that the task begins with. */
  readonly inputChars?: number;
  /** How often the result is attacked and done again. */
  readonly adversarialRounds?: number;
}

export interface PendingEstimate {
  readonly id: string;
  readonly createdAt: number;
  readonly model: string;
  readonly shape: EstimateShape;
  readonly lowCNY: number;
  readonly highCNY: number;
}

export interface CostEstimate extends PendingEstimate {
  /** Sentences for people: what the figures rest on, and what they take for granted. */
  readonly basis: string;
  readonly assumptions: readonly string[];
}

export interface EstimateOutcome extends Omit<PendingEstimate, 'createdAt'> {
  /** When it was settled. */
  readonly at: number;
  readonly actualCNY: number;
  readonly hit: boolean;
  readonly actualModel?: string;
}

/** All 0 while nothing has been settled. */
export interface EstimateAccuracy {
  readonly samples: number;
  /** 0 to 1. */
  readonly hitRate: number;
  /** The upper end of the range by the lower one. */
  readonly medianWidthRatio: number;
  /** The real cost by the middle of the range: above 1 when estimates are too low. */
  readonly medianBias: number;
}

/** In yuan for a million tokens. */
export interface TokenPrice {
  readonly input: number;
  readonly output: number;
  /** For input that the provider still had. Without it all input costs the same. */
  readonly cachedInput?: number | undefined;
}

export interface PricingDetail {
  /** Whose price it is: the platform's, the provider's own, or none that is known. */
  readonly tier: 'velmaro' | 'official' | 'unsupported';
  readonly pricing: TokenPrice | null;
  /** Where the provider says so, and on which day it did. */
  readonly source?: string;
  readonly verifiedAt?: string;
}

export interface CostMultiplier {
  readonly model: string;
  readonly blendedCNYPer1M: number;
  readonly multiplier: number;
}

export interface CostMultipliers {
  readonly baseline: CostMultiplier | null;
  readonly baselineKind: 'active' | 'median' | 'none';
  readonly byModel: Readonly<Record<string, CostMultiplier>>;
}
