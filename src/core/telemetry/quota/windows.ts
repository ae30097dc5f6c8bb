// How much of each balance, limit and budget is used: what the sources say, as one form.

import { QUOTA_PER_ORVEL } from '../../../base/billing/units.ts';
import { finiteNumber, list, number, numeric, present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { UsageDashboard } from '../../../bridge/requests/billing.ts';
import type { UsageWindow } from '../../../bridge/requests/quota.ts';
import type { Budget, TokenStats } from '../../../bridge/requests/usage.ts';

const USUAL_WARNING = 0.8;
const BALANCE_WARNING = 0.9;

type Consumed = Pick<UsageDashboard, 'quota' | 'totalConsumed' | 'todayConsumed' | 'monthConsumed'>;

/** The beginnings of the next day and the next month, here and in UTC. */
function nextPeriods(now: Date) {
  // Built from calendar parts instead of adding 24 hours, so a local day that is longer or shorter
  // because of a clock change still ends at midnight.
  const [year, month, date] = [now.getFullYear(), now.getMonth(), now.getDate()];
  const [utcYear, utcMonth, utcDate] = [now.getUTCFullYear(), now.getUTCMonth(), now.getUTCDate()];
  // Parts beyond their range roll over: day 32 of December is 1 January of the next year, and so
  // is month index 12.
  return {
    day: new Date(year, month, date + 1).getTime(),
    month: new Date(year, month + 1, 1).getTime(),
    utcDay: Date.UTC(utcYear, utcMonth, utcDate + 1),
    utcMonth: Date.UTC(utcYear, utcMonth + 1, 1),
  };
}

/**
 * Yields up to three windows. An amount that can't be read drops its window instead of showing as
 * zero, and the balance needs both of its amounts.
 */
export function serverWindows(dashboard: Consumed, now: Date): readonly UsageWindow[] {
  const next = nextPeriods(now);
  const total = credits(dashboard.totalConsumed);
  // A balance may be below zero. With the usual lower bound of 0 a debt would count as unknown,
  // and the window would vanish just when the account is used up.
  const left = credits(dashboard.quota, Number.NEGATIVE_INFINITY);
  const consumed = (id: string, title: string, spent: string, resetsAt: number): readonly UsageWindow[] => {
    const used = credits(spent);
    return used === undefined ? [] : [{ id, title, used, unit: 'credits', resetsAt, warnAtRatio: USUAL_WARNING }];
  };
  // The limit of the balance is what was spent plus what is left: 3 spent and 7 left show as 3 of
  // 10. A debt counts as 0 left, so the limit never falls below the used amount.
  return [
    ...(total === undefined || left === undefined
      ? []
      : [
          {
            id: 'account-balance',
            title: t('账户余额'),
            used: total,
            limit: total + Math.max(0, left),
            unit: 'credits' as const,
            warnAtRatio: BALANCE_WARNING,
          },
        ]),
    ...consumed('account-today', t('今日消耗'), dashboard.todayConsumed, next.day),
    ...consumed('account-month', t('本月消耗'), dashboard.monthConsumed, next.month),
  ];
}

/** The quota behind a decimal text, in Orvel. Nothing when it is unknown or not to be believed. */
function credits(quota: string, atLeast = 0): number | undefined {
  const units = numeric(quota);
  // `isSafeInteger` turns away undefined, fractions and numbers too large to be exact, so the
  // division only sees whole units.
  return Number.isSafeInteger(units) && Number(units) >= atLeast ? Number(units) / Number(QUOTA_PER_ORVEL) : undefined;
}

/** Limits of the model providers' own, as the runtime service knows them. */
export function providerWindows(body: unknown): readonly UsageWindow[] {
  const { available, snapshot } = record(body);
  if (available !== true) return [];
  const { provider, windows } = record(snapshot);
  // `position` is that in the source's list. An entry without a percentage is skipped but keeps
  // its number, so the second entry is "provider-1" even when it is the only one shown.
  return list(windows).flatMap((each, position) => {
    const { label, used_percent, reset_at } = record(each);
    const percent = finiteNumber(used_percent);
    if (percent === undefined) return [];
    // An entry without a label goes by its place counted from 1, such as "acme 2".
    const name = [text(provider), text(label) || String(position + 1)].filter(Boolean).join(' ');
    return present({
      id: `provider-${position}`,
      title: t('{p0} 限额', { p0: name }),
      used: Math.min(100, Math.max(0, Math.round(percent))),
      limit: 100,
      unit: 'percent' as const,
      resetsAt: timeIn(reset_at),
      warnAtRatio: USUAL_WARNING,
    });
  });
}

/** Seconds since 1970, or a date's text. */
function timeIn(value: unknown): number | undefined {
  const seconds = numeric(value);
  // Numbers are seconds and become milliseconds; other values are parsed as a date. Text that is
  // no date gives NaN, which leaves the window without a reset time.
  const time = seconds === undefined ? Date.parse(text(value)) : seconds * 1000;
  return Number.isNaN(time) ? undefined : time;
}

/**
 * These quotas reset by the UTC calendar, unlike the windows of the account and of this device,
 * which follow local time.
 */
export function agentQuotaWindows(body: unknown, now: Date): readonly UsageWindow[] {
  const { spec, usage_today, usage_this_month } = record(body);
  const { daily_tokens, monthly_tokens } = record(spec);
  const next = nextPeriods(now);
  const quota = (id: string, title: string, limit: unknown, usage: unknown, resetsAt: number) => {
    const used = number(record(usage).total_tokens);
    const window = { id, title, used, limit: number(limit), unit: 'tokens', resetsAt, warnAtRatio: USUAL_WARNING };
    // A limit of 0 means that none is set, so there is no window. Missing usage with a limit of 9
    // still shows, as 0 of 9.
    return window.limit > 0 ? [window as UsageWindow] : [];
  };
  return [
    ...quota('agent-daily-tokens', t('智能体每日 token 配额'), daily_tokens, usage_today, next.utcDay),
    ...quota('agent-monthly-tokens', t('智能体每月 token 配额'), monthly_tokens, usage_this_month, next.utcMonth),
  ];
}

/** What this device has counted. */
export function localWindows(
  { today, thisMonth }: Pick<TokenStats, 'today' | 'thisMonth'>,
  budget: Pick<Budget, 'enabled' | 'dailyLimitUSD' | 'monthlyLimitUSD'> | undefined,
  now: Date,
): readonly UsageWindow[] {
  const next = nextPeriods(now);
  const counted = (id: string, title: string, used: number, resetsAt: number): UsageWindow => ({
    ...{ id, title, used, resetsAt, unit: 'tokens', warnAtRatio: USUAL_WARNING },
  });
  // The default of 0 covers a missing budget, whose limits are undefined, so it ends in the same
  // early return as a limit that isn't set.
  const budgeted = (id: string, title: string, spent: number, limit = 0, resetsAt = 0): readonly UsageWindow[] => {
    if (!budget?.enabled || limit <= 0) return [];
    // Both sides become whole cents, so they stay comparable: 1.234 of 20 dollars is 123 of 2000.
    const amounts = { used: Math.round(spent * 100), limit: Math.round(limit * 100) };
    return [{ id, title, ...amounts, unit: 'credits', resetsAt, warnAtRatio: USUAL_WARNING }];
  };
  const [spentToday, spentThisMonth] = [today.estimatedCostUSD, thisMonth.estimatedCostUSD];
  // The budget is undefined when reading it failed; the token counts are then still returned.
  const { dailyLimitUSD, monthlyLimitUSD } = budget ?? {};
  return [
    counted('local-today-tokens', t('今日 token（本机统计）'), today.totalTokens, next.day),
    counted('local-month-tokens', t('本月 token（本机统计）'), thisMonth.totalTokens, next.month),
    ...budgeted('local-budget-daily', t('今日预算（估算费用）'), spentToday, dailyLimitUSD, next.day),
    ...budgeted('local-budget-monthly', t('本月预算（估算费用）'), spentThisMonth, monthlyLimitUSD, next.month),
  ];
}
