// Balance, top-ups, token statistics, budgets and cost estimates.

import { ask, fields, hear, local, type MethodGroup, unchanged } from './row.ts';

/**
 * Maps balance, top-up and token calls to their messages, and shapes some arguments on the way.
 * billingPaymentMethods sends 'topup' only for exactly that value; anything else, undefined
 * included, becomes 'subscription'. Defaults fill in only for undefined: billingListTopups() sends
 * page 1 and size 10, billingListTopups(undefined, 50) sends page 1 and size 50, but a null would
 * stay null. Likewise getTokenDailySeries() sends 30 days, while 0 stays 0. billingSetSpendConfirm
 * is a local row without a message name, and its type lets a page pass null in place of a
 * function.
 */
export const billingMethods = {
  billingEnsureDefaultKey: ask('BILLING_ENSURE_DEFAULT_KEY'),
  billingGetSummary: ask('BILLING_GET_SUMMARY'),
  billingSpendCheck: ask('BILLING_SPEND_CHECK'),
  billingSetSpendConfirm: local<(confirm: ((check: string) => unknown) | null) => void>('billingSetSpendConfirm'),
  billingListModels: ask('BILLING_LIST_MODELS'),
  billingUsageDashboard: ask('BILLING_USAGE_DASHBOARD'),
  billingPaymentMethods: ask(
    'BILLING_PAYMENT_METHODS',
    (scope: 'topup' | 'subscription') =>
      ({
        scope: scope === 'topup' ? 'topup' : 'subscription',
      }) as const,
  ),
  billingCreateTopup: ask('BILLING_CREATE_TOPUP', unchanged),
  billingPollTopup: ask('BILLING_POLL_TOPUP', fields('externalOrderId')),
  billingListTopups: ask('BILLING_LIST_TOPUPS', (page: number = 1, size: number = 10) => ({ page, size })),
  getTokenStats: ask('TOKEN_STATS'),
  getTokenPricingDetail: ask('TOKEN_PRICING_DETAIL', fields('models')),
  getTokenRecent: ask('TOKEN_RECENT', unchanged),
  getTokenDailySeries: ask('TOKEN_DAILY_SERIES', (days: number = 30) => ({ days })),
  setTokenBudget: ask('TOKEN_SET_BUDGET', unchanged),
  getTokenBudget: ask('TOKEN_GET_BUDGET'),
  onTokenBudgetAlert: hear('TOKEN_BUDGET_ALERT'),
  estimateTokenCost: ask('TOKEN_ESTIMATE', unchanged),
  settleTokenEstimate: ask('TOKEN_ESTIMATE_SETTLE', unchanged),
  getTokenEstimateAccuracy: ask('TOKEN_ESTIMATE_ACCURACY'),
} satisfies MethodGroup;
