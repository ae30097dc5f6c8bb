// What the employees of the preview have used.

import type { UsageQuota } from '../../src/bridge/requests/quota.ts';
import type { Budget, TokenStats, TokenUsage } from '../../src/bridge/requests/usage.ts';

/**
 * All tokens count as input, so input and output still add up to the total.
 */
const used = (totalTokens: number, estimatedCostUSD: number): TokenUsage => ({
  tokensIn: totalTokens,
  tokensOut: 0,
  totalTokens,
  estimatedCostUSD,
});

/**
 * The splits by role, model and conversation each add up to `total`: 6,000,000 + 3,130,000 =
 * 9,130,000 tokens and 48 + 23.05 = 71.05 dollars. Change one figure and its sum has to be kept.
 */
const stats: TokenStats = {
  today: used(48_200, 0.31),
  thisWeek: used(312_000, 2.4),
  thisMonth: used(2_480_000, 18.72),
  total: used(9_130_000, 71.05),
  byRole: { general_assistant: used(6_000_000, 48), data_analyst: used(3_130_000, 23.05) },
  byModel: { 'quorvane-pro': used(8_130_000, 71.05), 'my-own-model': used(1_000_000, 0) },
  byWorkspace: {},
  byConversation: { 'chat-1': used(5_130_000, 60), gone: used(4_000_000, 11.05) },
};

/**
 * Hour 24 rolls over to the next midnight in local time, given in milliseconds. It is worked out
 * once, when the module loads.
 */
const tomorrow = new Date().setHours(24, 0, 0, 0);
/**
 * The balance stands at 950.5 of 1000, a ratio of 0.95 and past its 0.9; the provider's 0.42 is
 * below its 0.8. The windows without a limit have no such ratio.
 */
export const quota: UsageQuota = {
  fetchedAt: 0,
  source: 'server',
  windows: [
    { id: 'account-balance', title: '账户余额', used: 950.5, limit: 1000, unit: 'credits', warnAtRatio: 0.9 },
    { id: 'account-today', title: '今日消耗', used: 31.2, unit: 'credits', resetsAt: tomorrow, warnAtRatio: 0.8 },
    { id: 'provider-0', title: 'OpenAI 限额', used: 42, limit: 100, unit: 'percent', warnAtRatio: 0.8 },
    { id: 'local-today-tokens', title: '今日 token', used: 48_200, unit: 'tokens', warnAtRatio: 0.8 },
  ],
};

export function usage(hear: (name: string) => (callback: (payload: never) => void) => () => void) {
  let budget: Budget = { enabled: false, dailyLimitUSD: 0, weeklyLimitUSD: 0, monthlyLimitUSD: 0 };
  return {
    getTokenStats: async () => stats,
    getTokenDailySeries: async () =>
      Array.from({ length: 30 }, (_, index) => {
        // Five days with use, then two without. Day 1 has 37 % 11 = 4, so 40,000 + 4 × 9000 =
        // 76,000 tokens and a cost of 0.76; no day goes above 130,000.
        const tokens = index % 7 < 5 ? 40_000 + ((index * 37) % 11) * 9000 : 0;
        // Month 8 is September, so the 30 entries run from 2026-09-01 to 2026-09-30. Date.UTC
        // matches toISOString(); a local date could slip to the day before.
        return {
          date: new Date(Date.UTC(2026, 8, 1 + index)).toISOString().slice(0, 10),
          tokens,
          costUSD: tokens / 1e5,
        };
      }),
    getTokenPricingDetail: async (models: readonly string[]) =>
      models.map((model) => ({ tier: model === 'my-own-model' ? 'unsupported' : 'velmaro', pricing: null })),
    getTokenBudget: async () => budget,
    setTokenBudget: async (wanted: Budget) => {
      // The new budget replaces the old one as a whole, so the caller has to send all limits.
      budget = wanted;
      return budget;
    },
    onTokenBudgetAlert: hear('budget'),
  };
}
