// Buying credits: how one can pay, the order, how it stands, and the list of credits bought and given.

import { QUOTA_PER_ORVEL } from '../../../base/billing/units.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { type Loose, list, number, numeric, record, text } from '../../../base/loose.ts';
import { withRetry } from '../../../base/retry.ts';
import type { TopupHistory, TopupOrder, TopupRecord, TopupStatus } from '../../../bridge/requests/billing.ts';
import { fieldText } from '../userRecord.ts';
import { isSignInExpired, unlessUnavailable } from './billingErrors.ts';
import { diagnose } from './diagnostics.ts';
import type { SignedInClient } from './signedInRequests.ts';

const PAYMENT_METHOD_WAITS_MS = [0, 600, 1200];
const USUAL_PAGE_SIZE = 10;
const MAX_PAGE_SIZE = 50;
/** Types of the service's rows that are credits; older services send none. */
const creditTypes: ReadonlySet<unknown> = new Set([undefined, 'credit', 'topup']);

const usualPaths = { methods: '/api/payment/methods', topup: '/api/topup', orders: '/api/topup' };

/** `explain` says why there are no ways to pay. */
export function topupOperations(
  { readSession, tokenWebRequest }: SignedInClient,
  paths = usualPaths,
  explain: (error: unknown) => string = messageOf,
) {
  async function askHistory(page: number, size: number): Promise<TopupHistory> {
    const reply = record(await tokenWebRequest('GET', `${paths.orders}?page=${page}&size=${size}&withGifts=1`));
    return {
      items: list(reply.items).map(record).flatMap(parseTopup),
      total: number(reply.total),
      page: number(reply.page, page),
      size: number(reply.size, size),
    };
  }

  return {
    /** Never fails: without an answer there are none, and `error` says why. */
    async fetchPaymentMethods(): Promise<{ enabled: string[]; error?: string }> {
      const ask = () => tokenWebRequest('GET', paths.methods);
      try {
        const reply = await withRetry(ask, { delaysMs: PAYMENT_METHOD_WAITS_MS, shouldRetry: () => true });
        const { enabled, data } = record(reply);
        const methods = enabled ?? record(data).enabled ?? reply;
        return { enabled: list(methods).filter((method) => typeof method === 'string') };
      } catch (error) {
        diagnose('fetchPaymentMethods 失败（重试 3 次仍不可达/502，降级返空）:', error);
        return { enabled: [], error: explain(error) || 'unknown' };
      }
    },

    /** Nothing when signed out or unavailable. Fails when the service refuses the order. */
    async createTopup(input: Loose): Promise<TopupOrder | null> {
      const order = async () => {
        const reply = record(await tokenWebRequest('POST', paths.topup, { body: input }));
        const { topupId, externalOrderId, codeUrl, redirectUrl } = reply;
        return { topupId: fieldText(topupId), externalOrderId: fieldText(externalOrderId), codeUrl, redirectUrl };
      };
      return readSession() && unlessUnavailable('createTopup', order, () => true);
    },

    /** Nothing when signed out or unavailable. Fails when the sign-in has expired. */
    async pollTopup(externalOrderId: string): Promise<TopupStatus | null> {
      const look = async () => {
        const reply = record(await tokenWebRequest('GET', `${paths.orders}/${encodeURIComponent(externalOrderId)}`));
        const { status, amount, paidAt, failReason } = reply;
        return { status: text(status) || 'pending', amount: fieldText(amount) || undefined, paidAt, failReason };
      };
      return readSession() && unlessUnavailable('pollTopup', look, isSignInExpired);
    },

    /** Newest first. Nothing when signed out or unavailable. Never fails. */
    async listTopups(page?: number, size?: number): Promise<TopupHistory | null> {
      const wantedPage = Math.max(1, Math.trunc(number(page, 1)));
      const wantedSize = Math.min(MAX_PAGE_SIZE, Math.max(1, Math.trunc(number(size, USUAL_PAGE_SIZE))));
      return readSession() && unlessUnavailable('listTopups', () => askHistory(wantedPage, wantedSize));
    },
  };
}

function parseTopup(row: Loose): TopupRecord[] {
  const { type, kind = 'topup', createdAt } = row;
  if (Object.keys(row).length === 0 || !creditTypes.has(type)) return [];
  if (kind === 'register_bonus' || kind === 'admin_gift') {
    const reason = row.reason || undefined;
    const coins = numeric(row.orvel) ?? 0;
    return [{ kind, externalOrderId: '', amount: 0, coins, method: '', status: 'paid', createdAt, reason }];
  }
  if (kind !== 'topup') return [];
  return [
    {
      kind,
      externalOrderId: fieldText(row.externalOrderId),
      // Some services write it as their database does.
      amount: numeric(record(row.amount).$numberDecimal ?? row.amount) ?? 0,
      coins: Math.round((numeric(row.quotaToCredit) ?? 0) / Number(QUOTA_PER_ORVEL)),
      method: text(row.method),
      status: text(row.status) || 'pending',
      createdAt,
      paidAt: row.paidAt || undefined,
      failReason: row.failReason || undefined,
    },
  ];
}
