// Sums over the records of calls. Costs follow today's prices, whatever they were at the time of the call.

import type { DayOfUse, TokenStats, TokenUsage, TokenUsageEntry, UsageByName } from '../../../bridge/requests/usage.ts';
import { costOf, type ModelPrices } from '../prices/modelPrices.ts';

type Prices = Pick<ModelPrices, 'resolvePricingDetailed'>;

/**
 * The cost is handed in by the caller, not taken from the record's own `costUSD`, so a sum follows
 * the prices that were looked up for it.
 */
class Sum {
  tokensIn = 0;
  tokensOut = 0;
  cost = 0;

  add({ tokensIn, tokensOut }: TokenUsageEntry, cost: number): void {
    this.tokensIn += tokensIn;
    this.tokensOut += tokensOut;
    this.cost += cost;
  }

  usage(): TokenUsage {
    const { tokensIn, tokensOut, cost } = this;
    return { tokensIn, tokensOut, totalTokens: tokensIn + tokensOut, estimatedCostUSD: cost };
  }
}

class SumsByName {
  readonly #sums = new Map<string, Sum>();

  /**
   * A missing and an empty name share the sum 'unknown', which is also the name that the tracker
   * records for a call without a model.
   */
  of(name: string | undefined): Sum {
    const key = name || 'unknown';
    const known = this.#sums.get(key) ?? new Sum();
    this.#sums.set(key, known);
    return known;
  }

  usage(): UsageByName {
    return Object.fromEntries([...this.#sums].map(([name, sum]) => [name, sum.usage()]));
  }
}

/** When the day, the week (on Sunday) and the month began, in local time. */
export function periodsAt(now: number): {
  readonly today: number;
  readonly thisWeek: number;
  readonly thisMonth: number;
} {
  const day = new Date(now);
  const [year, month, date] = [day.getFullYear(), day.getMonth(), day.getDate()];
  // The Date constructor rolls a day below 1 back into the month before. On Wednesday, 1 April
  // 2026, the week begins at day 1 - 3 = -2, which is Sunday, 29 March.
  return {
    today: new Date(year, month, date).getTime(),
    thisWeek: new Date(year, month, date - day.getDay()).getTime(),
    thisMonth: new Date(year, month, 1).getTime(),
  };
}

export function statisticsOf(entries: readonly TokenUsageEntry[], prices: Prices, now: number): TokenStats {
  const began = periodsAt(now);
  const [today, thisWeek, thisMonth, total] = [new Sum(), new Sum(), new Sum(), new Sum()];
  const [roles, workspaces, models, conversations] = Array.from({ length: 4 }, () => new SumsByName()) as [
    SumsByName,
    SumsByName,
    SumsByName,
    SumsByName,
  ];
  const liveCost = liveCosts(prices);
  for (const entry of entries) {
    const { timestamp, roleId, workspaceId, model, conversationId, sessionId } = entry;
    const cost = liveCost(entry);
    total.add(entry, cost);
    // Each period is tested by itself, since a week may begin before its month. There is no upper
    // bound: a record with a timestamp after `now` counts in all three.
    if (timestamp >= began.today) today.add(entry, cost);
    if (timestamp >= began.thisWeek) thisWeek.add(entry, cost);
    if (timestamp >= began.thisMonth) thisMonth.add(entry, cost);
    roles.of(roleId).add(entry, cost);
    workspaces.of(workspaceId).add(entry, cost);
    models.of(model).add(entry, cost);
    // A call outside a conversation is listed under its session, so the keys here may be ids of
    // either kind.
    conversations.of(conversationId || sessionId).add(entry, cost);
  }
  return {
    today: today.usage(),
    thisWeek: thisWeek.usage(),
    thisMonth: thisMonth.usage(),
    total: total.usage(),
    byRole: roles.usage(),
    byWorkspace: workspaces.usage(),
    byModel: models.usage(),
    byConversation: conversations.usage(),
  };
}

export function usageOf(entries: readonly TokenUsageEntry[], prices: Prices): TokenUsage {
  const liveCost = liveCosts(prices);
  const sum = new Sum();
  for (const entry of entries) sum.add(entry, liveCost(entry));
  return sum.usage();
}

/** The days up to today, oldest first. */
export function daysOf(
  entries: readonly TokenUsageEntry[],
  prices: Prices,
  { days, now }: { readonly days: number; readonly now: number },
): readonly DayOfUse[] {
  const today = new Date(now);
  // Counted in the calendar: a day may have 23 or 25 hours. The last one is tomorrow.
  const begins = Array.from(
    { length: days + 1 },
    (_, index) => new Date(today.getFullYear(), today.getMonth(), today.getDate() - days + 1 + index),
  );
  // Ascending, which the search below relies on. For three days up to 30 March these are the
  // midnights of the 28th, 29th, 30th and 31st.
  const times = begins.map((day) => day.getTime());
  const sums = begins.map(() => new Sum());
  const liveCost = liveCosts(prices);
  for (const entry of entries) {
    // A record older than the first day gets index -1, finds no sum and is skipped. One from
    // tomorrow or later lands in the last sum, which isn't returned.
    sums[times.findLastIndex((time) => entry.timestamp >= time)]?.add(entry, liveCost(entry));
  }
  // Only the end is cut off, so each index still fits its sum. A day without calls stays in the
  // series with zeros.
  return begins.slice(0, -1).map((day, index) => {
    const { totalTokens = 0, estimatedCostUSD = 0 } = sums[index]?.usage() ?? {};
    return { date: dateOf(day), tokens: totalTokens, costUSD: estimatedCostUSD };
  });
}

const twoDigits = (value: number) => String(value).padStart(2, '0');
/**
 * Built from local parts, since an ISO string is in UTC: midnight of 29 March in Berlin would read
 * as the 28th. Months count from 0, hence the 1.
 */
const dateOf = (day: Date) => [day.getFullYear(), twoDigits(day.getMonth() + 1), twoDigits(day.getDate())].join('-');

/** Looks each model's price up once. */
function liveCosts(prices: Prices): (entry: TokenUsageEntry) => number {
  // Lives as long as the returned function. Callers make a new one for each calculation, so
  // changed prices count from the next one on.
  const known = new Map<string, ReturnType<Prices['resolvePricingDetailed']>['pricing']>();
  return (entry) => {
    let price = known.get(entry.model);
    if (price === undefined) {
      price = prices.resolvePricingDetailed(entry.model).pricing;
      known.set(entry.model, price);
    }
    // Without a price the cost is 0, but the caller still adds the tokens.
    return price ? costOf(entry, price) : 0;
  };
}
