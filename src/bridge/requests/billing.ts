// Credits of the signed-in account: what is left, what was used, and buying more.

import type { PaidSpendCheckDTO } from '../../base/billing/spendGuard.ts';

export interface BillingRequests {
  BILLING_SPEND_CHECK: { gets: PaidSpendCheckDTO };
  BILLING_ENSURE_DEFAULT_KEY: { gets: { readonly ok: boolean } };
  /** These five answer null when signed out or unavailable. */
  BILLING_GET_SUMMARY: { gets: BillingSummary | null };
  BILLING_USAGE_DASHBOARD: { gets: UsageDashboard | null };
  BILLING_CREATE_TOPUP: { asks: { readonly amount: number; readonly method?: string }; gets: TopupOrder | null };
  BILLING_POLL_TOPUP: { asks: { readonly externalOrderId: string }; gets: TopupStatus | null };
  BILLING_LIST_TOPUPS: { asks: { readonly page: number; readonly size: number }; gets: TopupHistory | null };
  /** The models that the account's key may call. */
  BILLING_LIST_MODELS: { gets: readonly PublicModelPrice[] };
  /** Only credits are for sale: a subscription can't be paid. */
  BILLING_PAYMENT_METHODS: {
    asks: { readonly scope: 'topup' | 'subscription' };
    gets: { readonly enabled: readonly string[]; readonly error?: string };
  };
}

/** Quotas are decimal texts in quota units. */
export interface BillingSummary {
  readonly balance: string;
  readonly quota: string;
  readonly bonusQuota?: string;
  readonly usedQuota?: string;
  readonly defaultApiKey?: string;
}

export interface UsageDashboard {
  readonly balance: string;
  /** Orvel. */
  readonly coins: string;
  /** Empty means unknown. */
  readonly bonusCoins: string;
  readonly bonusQuota?: string;
  /** May be below zero. */
  readonly quota: string;
  readonly totalConsumed: string;
  readonly todayConsumed: string;
  readonly monthConsumed: string;
  readonly requestCount: number;
  /** The service rounds each charge up to `settlementUnitQuota`. */
  readonly settlementRounding?: 'ceil';
  readonly settlementUnitQuota?: string;
  readonly billingDate?: string;
  readonly dailyConsumption?: readonly unknown[];
  readonly recentLogs: readonly unknown[];
}

export interface TopupOrder {
  readonly topupId: string;
  readonly externalOrderId: string;
  /** To be shown as a code that one scans to pay. */
  readonly codeUrl?: unknown;
  /** A page on which one pays. */
  readonly redirectUrl?: unknown;
}

export interface TopupStatus {
  readonly status: string;
  readonly amount?: string;
  readonly paidAt?: unknown;
  readonly failReason?: unknown;
}

export interface TopupRecord {
  readonly kind: 'topup' | 'register_bonus' | 'admin_gift';
  readonly externalOrderId: string;
  /** Yuan. */
  readonly amount: number;
  /** Orvel. */
  readonly coins: number;
  readonly method: string;
  readonly status: string;
  readonly createdAt: unknown;
  readonly paidAt?: unknown;
  readonly failReason?: unknown;
  /** Why it was given. */
  readonly reason?: unknown;
}

export interface TopupHistory {
  readonly items: readonly TopupRecord[];
  readonly total: number;
  readonly page: number;
  readonly size: number;
}

/** Prices are in yuan. */
export interface PublicModelPrice {
  readonly modelName: string;
  /** Absent when the service didn't say. */
  readonly available?: boolean;
  readonly vendorName?: unknown;
  readonly inputPriceCnyPer1M?: number;
  readonly outputPriceCnyPer1M?: number;
  readonly cachedInputPriceCnyPer1M?: number;
  readonly pricePerRequestCny?: number;
  /** Tells chat models from those for pictures and films. */
  readonly modality?: string;
  readonly endpointTypes?: readonly unknown[];
  readonly enableGroups?: readonly unknown[];
  /** A factor on the prices. */
  readonly discount?: unknown;
}
