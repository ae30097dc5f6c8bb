/*
 * Feeds made-up sources to `collectUsageQuota` and checks which windows come out. Most tests are
 * rows of a table, named by their key, with the sources and the expected windows as short texts.
 * The last test stands apart because it needs mocked timers and looks at reset times instead of
 * amounts. All of them share one fixed moment and one time zone, so the ends of days and months
 * don't depend on the machine.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { UsageDashboard } from '../../../bridge/requests/billing.ts';
import { collectUsageQuota, type QuotaNeeds } from './collect.ts';

// The next local midnight is another one than in UTC.
process.env.TZ = 'Asia/Shanghai';
/**
 * In Shanghai this is already 04:00 on 1 January 2027, while UTC is still in 2026, so mixing up
 * the two calendars shows in the result.
 */
const now = new Date('2026-12-31T20:00:00Z').getTime();

const amounts = { quota: '', totalConsumed: '', todayConsumed: '', monthConsumed: '' };
const dashboard = (more: Partial<UsageDashboard>) => async () => ({ ...amounts, ...more }) as UsageDashboard;
/**
 * A path without a reply makes `getRaw` reject, which the collector treats like any source that
 * fails.
 */
const service = (replies: Readonly<Record<string, unknown>>) => () => ({
  getRaw: async (path: string) => replies[path] ?? assert.fail('Not offered'),
});
const usage = (totalTokens: number, estimatedCostUSD: number) => ({
  ...{ tokensIn: 0, tokensOut: totalTokens, totalTokens, estimatedCostUSD },
});
const localStats = () => ({ today: usage(5, 0.1), thisMonth: usage(50, 1.234) });

/** Each window as "id used/limit". */
async function windowsOf(needs: QuotaNeeds): Promise<readonly string[]> {
  // `needs` is spread last, so a case could bring its own clock.
  const { windows } = await collectUsageQuota({ now: () => now, ...needs });
  return windows.map(({ id, used, limit }) => `${id} ${used}/${limit ?? ''}`);
}

/**
 * Sources that a case doesn't name add no windows. In the first case the debt adds nothing to the
 * limit, which stays at the 2 already used. In the budget case 1.234 dollars become 123 cents of
 * 2000.
 */
const cases: Readonly<Record<string, readonly [QuotaNeeds, readonly string[]]>> = {
  'a debt is no limit': [
    { fetchServerDashboard: dashboard({ quota: '-500', totalConsumed: '2000' }) },
    ['account-balance 2/2'],
  ],
  'an unknown amount is left out, not zero': [
    { fetchServerDashboard: dashboard({ quota: '500', todayConsumed: '1500' }) },
    ['account-today 1.5/'],
  ],
  'limits of a provider are shares of a hundred': [
    {
      client: service({
        '/v1/usage/provider-account': {
          available: true,
          snapshot: { provider: 'acme', windows: [{ label: 'week' }, { used_percent: 130 }] },
        },
      }),
    },
    ['provider-1 100/100'],
  ],
  'an agent without a daily limit has only the monthly one': [
    {
      client: service({
        '/v1/cap/quota/default': { spec: { daily_tokens: 0, monthly_tokens: 9 }, usage_this_month: {} },
      }),
    },
    ['agent-monthly-tokens 0/9'],
  ],
  'a budget shows where a limit is set': [
    { localStats, localBudget: () => ({ enabled: true, dailyLimitUSD: 0, monthlyLimitUSD: 20 }) },
    ['local-today-tokens 5/', 'local-month-tokens 50/', 'local-budget-monthly 123/2000'],
  ],
  'whoever fails is left out': [
    {
      fetchServerDashboard: () => Promise.reject(new Error('down')),
      // This throws at once instead of returning a rejected promise; the collector calls it inside
      // an async function, so both kinds of failure end alike.
      client: () => assert.fail('not ready'),
      localStats,
      // Losing the budget must not cost the token counts, which come from another call.
      localBudget: () => assert.fail('unreadable'),
    },
    ['local-today-tokens 5/', 'local-month-tokens 50/'],
  ],
};
for (const [what, [needs, expected]] of Object.entries(cases)) {
  test(what, async () => assert.deepEqual(await windowsOf(needs), expected));
}

test('a day ends at midnight, here or where the quota is counted, and who is silent is not waited for', async (t) => {
  // Only `setTimeout` is mocked; the `setImmediate` below has to stay real.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const quota = { spec: { daily_tokens: 9 } };
  const asked = collectUsageQuota({
    now: () => now,
    fetchServerDashboard: () => new Promise(() => {}),
    client: service({ '/v1/cap/quota/default': quota }),
    localStats,
  });
  // Gives the service's replies time to arrive before the clock jumps, since the jump also passes
  // their shorter time limit.
  await new Promise(setImmediate);
  // As long as the collector waits for the dashboard, which never answers here.
  t.mock.timers.tick(6000);
  const { windows, source } = await asked;
  const ends = Object.fromEntries(windows.map(({ id, resetsAt = 0 }) => [id, new Date(resetsAt).toISOString()]));
  assert.deepEqual(
    [source, ends['agent-daily-tokens'], ends['local-today-tokens']],
    ['local', '2027-01-01T00:00:00.000Z', '2027-01-01T16:00:00.000Z'],
  );
});
