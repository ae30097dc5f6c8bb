// What the account has and what it spent. An amount that the service didn't send is unknown, never zero.

import { list, number, record } from '../../../base/loose.ts';
import type { BillingSummary, UsageDashboard } from '../../../bridge/requests/billing.ts';
import { fieldText, identityKeyOf } from '../userRecord.ts';
import { isSignInExpired, unlessUnavailable } from './billingErrors.ts';
import type { SignedInClient } from './signedInRequests.ts';

interface AskedMe {
  readonly epoch: number;
  readonly identity: string;
  readonly reply: Promise<unknown>;
  /** Infinite while it runs. */
  finishedAt: number;
}

export function balanceOperations({ readSession, requireBearer, sessionEpoch, tokenWebRequest }: SignedInClient) {
  let lastMe: AskedMe | undefined;

  /** Callers share one request, and its reply for as long as they allow. */
  async function fetchTokenWebMe(maxAgeMs = 0): Promise<unknown> {
    requireBearer();
    const [epoch, identity] = [sessionEpoch(), identityKeyOf(readSession()?.user)];
    const isSame = lastMe?.epoch === epoch && lastMe.identity === identity;
    if (lastMe && isSame && performance.now() - lastMe.finishedAt < maxAgeMs) return lastMe.reply;
    const asked: AskedMe = {
      epoch,
      identity,
      reply: tokenWebRequest('GET', '/api/auth/me'),
      finishedAt: Number.POSITIVE_INFINITY,
    };
    lastMe = asked;
    try {
      const reply = await asked.reply;
      asked.finishedAt = performance.now();
      return reply;
    } catch (error) {
      if (lastMe === asked) lastMe = undefined;
      throw error;
    }
  }

  async function askSummary(): Promise<BillingSummary> {
    const reply = record(await fetchTokenWebMe());
    const quota = digits(reply.quota);
    if (!quota) throw new Error('the reply holds no balance');
    return {
      balance: fieldText(reply.balance) || '0',
      quota,
      bonusQuota: digits(reply.bonusQuota),
      usedQuota: fieldText(reply.usedQuota) || undefined,
      defaultApiKey: readSession()?.defaultApiKey,
    };
  }

  async function askDashboard(): Promise<UsageDashboard | null> {
    const reply = record(await tokenWebRequest('GET', '/api/dashboard/me'));
    const quota = fieldText(reply.quota);
    if (!/^-?\d+$/.test(quota)) return null;
    return {
      balance: fieldText(reply.balance) || '0',
      coins: fieldText(reply.coins) || '0',
      bonusCoins: fieldText(reply.bonusCoins),
      bonusQuota: fieldText(reply.bonusQuota) || undefined,
      quota,
      totalConsumed: fieldText(reply.totalConsumed),
      todayConsumed: fieldText(reply.todayConsumed),
      monthConsumed: fieldText(reply.thisMonthConsumed) || fieldText(reply.monthConsumed),
      requestCount: number(reply.requestCount),
      settlementRounding: reply.settlementRounding === 'ceil' ? 'ceil' : undefined,
      settlementUnitQuota: fieldText(reply.settlementUnitQuota) || undefined,
      billingDate: fieldText(reply.billingDate) || undefined,
      dailyConsumption: Array.isArray(reply.dailyConsumption) ? reply.dailyConsumption : undefined,
      recentLogs: list(reply.recentLogs),
    };
  }

  return {
    fetchTokenWebMe,
    /** Nothing when signed out or unavailable. Fails when the sign-in has expired. */
    getBillingSummary: async () => readSession() && unlessUnavailable('getBillingSummary', askSummary, isSignInExpired),
    /** Nothing when signed out or unavailable. Never fails. */
    fetchUsageDashboard: async () => readSession() && unlessUnavailable('fetchUsageDashboard', askDashboard),
  };
}

function digits(value: unknown): string | undefined {
  const written = fieldText(value);
  return /^\d+$/.test(written) ? written : undefined;
}
