// Credits of the signed-in account: what is left, what was used, and buying more.

import { checkPaidSpend, refresh } from '../../../base/billing/spendGuard.ts';
import { CodedError } from '../../../base/codedError.ts';
import { number } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { BrandChannel } from '../brandChannel/brandChannel.ts';
import type { ServiceAuth } from '../service/serviceAuth.ts';
import type { DefineCommand } from './accountCommand.ts';

export const TOPUP_MIN_YUAN = 1;
export const TOPUP_MAX_YUAN = 50_000;

/** What is wrong with an amount in yuan; nothing when it may be paid. */
export function topupAmountError(value: unknown): string | null {
  if (typeof value !== 'number' || !Number.isFinite(value)) return t('请输入充值金额');
  if (value < TOPUP_MIN_YUAN || value > TOPUP_MAX_YUAN) {
    return t('充值金额需在 {p0} ~ {p1} 元之间', { p0: TOPUP_MIN_YUAN, p1: TOPUP_MAX_YUAN });
  }
  return value === Number(value.toFixed(2)) ? null : t('充值金额最多精确到分（两位小数）');
}

export function registerBillingCommands(
  registrar: Registrar,
  command: DefineCommand,
  brandChannel?: Pick<BrandChannel, 'credits'>,
): void {
  /** Who keeps the balance and sells credits. */
  const seller = (client: ServiceAuth) => brandChannel?.credits ?? client;
  registrar.handle('BILLING_SPEND_CHECK', () => checkPaidSpend());

  // Keys stay in the main process.
  command('BILLING_ENSURE_DEFAULT_KEY', {}, async (client) => ({ ok: (await client.ensureDefaultApiKey()) !== null }));
  command('BILLING_GET_SUMMARY', {}, async (client) => {
    const summary = await seller(client).getBillingSummary();
    if (!summary) return null;
    const { defaultApiKey, ...shown } = summary;
    return shown;
  });

  command('BILLING_LIST_MODELS', {}, (client) => client.fetchAvailableModels());
  command('BILLING_USAGE_DASHBOARD', {}, (client) => client.fetchUsageDashboard());
  // Only credits are for sale; nobody offers memberships.
  command('BILLING_PAYMENT_METHODS', {}, (client, { scope }) =>
    scope === 'topup' ? seller(client).fetchPaymentMethods() : { enabled: [] },
  );
  command('BILLING_CREATE_TOPUP', {}, (client, payload) => {
    const refusal = topupAmountError(payload.amount);
    if (refusal) throw new CodedError('TOPUP_AMOUNT_INVALID', refusal);
    return seller(client).createTopup(payload);
  });
  command('BILLING_POLL_TOPUP', { texts: ['externalOrderId'] }, async (client, payload) => {
    const topup = await seller(client).pollTopup(payload.externalOrderId);
    // Or the next paid work would still warn of an empty balance.
    if (topup && topup.status !== 'pending') void refresh();
    return topup;
  });
  command('BILLING_LIST_TOPUPS', {}, (client, { page, size }) =>
    seller(client).listTopups(number(page, 1), number(size, 10)),
  );
}
