// Tokens, budgets, balance and top-ups.

export const BILLING_CHANNELS = {
  TOKEN_STATS: 'token:stats',
  TOKEN_PRICING_DETAIL: 'token:pricing-detail',
  TOKEN_RECENT: 'token:recent',
  TOKEN_DAILY_SERIES: 'token:daily-series',
  TOKEN_SET_BUDGET: 'token:set-budget',
  TOKEN_GET_BUDGET: 'token:get-budget',
  TOKEN_ESTIMATE: 'token:estimate',
  TOKEN_ESTIMATE_SETTLE: 'token:estimate-settle',
  TOKEN_ESTIMATE_ACCURACY: 'token:estimate-accuracy',
  BILLING_ENSURE_DEFAULT_KEY: 'billing:ensure-default-key',
  BILLING_GET_SUMMARY: 'billing:get-summary',
  BILLING_LIST_MODELS: 'billing:list-models',
  BILLING_USAGE_DASHBOARD: 'billing:usage-dashboard',
  BILLING_PAYMENT_METHODS: 'billing:payment-methods',
  BILLING_CREATE_TOPUP: 'billing:create-topup',
  BILLING_POLL_TOPUP: 'billing:poll-topup',
  BILLING_LIST_TOPUPS: 'billing:list-topups',
  BILLING_SPEND_CHECK: 'billing:spend-check',
  USAGE_QUOTA_GET: 'usage:quota-get',

  // pushed to pages
  TOKEN_BUDGET_ALERT: 'token:budget-alert',
} as const;
