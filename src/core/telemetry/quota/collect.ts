// Asks everybody who knows of a balance, a limit or a budget, all at once. Whoever fails or takes too long is left out.

import { setTimeout as wait } from 'node:timers/promises';
import type { UsageDashboard } from '../../../bridge/requests/billing.ts';
import type { UsageQuota, UsageWindow } from '../../../bridge/requests/quota.ts';
import type { Budget, TokenStats } from '../../../bridge/requests/usage.ts';
import { agentQuotaWindows, localWindows, providerWindows, serverWindows } from './windows.ts';

const DASHBOARD_MS = 6000;
const SERVICE_MS = 3000;
/** The service's client ends its request by itself. */
const SPARE_MS = 500;

export interface QuotaNeeds {
  readonly now?: () => number;
  readonly fetchServerDashboard?: () => Promise<UsageDashboard | null>;
  /** Of the runtime service. Fails while there is none. */
  readonly client?: () => { getRaw(path: string, timeoutMs: number): Promise<unknown> };
  readonly localStats?: () => Pick<TokenStats, 'today' | 'thisMonth'>;
  readonly localBudget?: () => Pick<Budget, 'enabled' | 'dailyLimitUSD' | 'monthlyLimitUSD'>;
}

export async function collectUsageQuota(needs: QuotaNeeds): Promise<UsageQuota> {
  const fetchedAt = (needs.now ?? Date.now)();
  const now = new Date(fetchedAt);
  const service = (path: string) =>
    inTime(SERVICE_MS + SPARE_MS, async () => needs.client?.().getRaw(path, SERVICE_MS));
  const [dashboard, providerAccount, agentQuota] = await Promise.all([
    inTime(DASHBOARD_MS, async () => needs.fetchServerDashboard?.()),
    service('/v1/usage/provider-account'),
    service('/v1/cap/quota/default'),
  ]);
  const windows = [
    ...(dashboard ? serverWindows(dashboard, now) : []),
    ...providerWindows(providerAccount),
    ...agentQuotaWindows(agentQuota, now),
    ...(await ownWindows(needs, now)),
  ];
  return { windows, fetchedAt, source: dashboard ? 'server' : 'local' };
}

async function ownWindows({ localStats, localBudget }: QuotaNeeds, now: Date): Promise<readonly UsageWindow[]> {
  const stats = await unlessFailed(async () => localStats?.());
  return stats ? localWindows(stats, await unlessFailed(async () => localBudget?.()), now) : [];
}

/** Nothing when the work fails or takes longer. */
async function inTime<Result>(milliseconds: number, work: () => Promise<Result>): Promise<Result | undefined> {
  const done = new AbortController();
  const tooLate = wait(milliseconds, undefined, { signal: done.signal }).catch(() => undefined);
  try {
    return await Promise.race([unlessFailed(work), tooLate]);
  } finally {
    done.abort();
  }
}

const unlessFailed = <Result>(work: () => Promise<Result>): Promise<Result | undefined> =>
  work().catch(() => undefined);
