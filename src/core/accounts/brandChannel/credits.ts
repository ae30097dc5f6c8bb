// Credits under a brand: its channel keeps the balance and sells them, in the place of the vendor's own billing.

import { QUOTA_PER_ORVEL } from '../../../base/billing/units.ts';
import { numeric, record } from '../../../base/loose.ts';
import type { BillingSummary } from '../../../bridge/requests/billing.ts';
import { isSignInExpired, unlessUnavailable } from '../service/billingErrors.ts';
import type { SignedInClient } from '../service/signedInRequests.ts';
import { topupOperations } from '../service/topups.ts';
import { fieldText } from '../userRecord.ts';
import { failureReason } from './failures.ts';
import type { ChannelState } from './state.ts';

const ORVEL_PER_YUAN = 100;

/**
 * Callers pick this seller over the service client when a brand channel exists, so both must offer
 * the same billing calls.
 */
export function creditOperations(state: ChannelState, client: SignedInClient) {
  const { apiPrefix } = state.brand.channel;

  /** In Orvel. */
  async function brandChannelAccount() {
    // The reply is read loosely. Without a usable balance the request fails instead of showing
    // zero, while a missing bonus counts as 0.
    const { availableOrvel, bonusOrvel } = record(await client.tokenWebRequest('GET', `${apiPrefix}/account`));
    const available = numeric(availableOrvel);
    if (available === undefined) throw new Error('the reply holds no balance');
    return { available, bonus: numeric(bonusOrvel) ?? 0 };
  }

  async function askSummary(): Promise<BillingSummary> {
    const { available, bonus } = await brandChannelAccount();
    // The balance is shown in yuan but the quotas in the billing service's unit: 250 Orvel give
    // balance "2.5" and a quota of 250 × QUOTA_PER_ORVEL.
    return { balance: String(available / ORVEL_PER_YUAN), quota: quotaOf(available), bonusQuota: quotaOf(bonus) };
  }

  // Top-ups take the shared operations with the channel's own paths, and their failures name the
  // channel.
  return {
    ...topupOperations(
      client,
      { methods: `${apiPrefix}/payment/methods`, topup: `${apiPrefix}/topup`, orders: `${apiPrefix}/orders` },
      (error) => failureReason(error, state.name),
    ),
    /** Nothing when signed out or unavailable. Fails when the sign-in has expired. */
    getBillingSummary: async () =>
      client.readSession() && unlessUnavailable('brandChannelAccount', askSummary, isSignInExpired),
  };
}

/**
 * Rounds first, so that the text holds a whole number.
 */
const quotaOf = (orvel: number) => fieldText(Math.round(orvel * Number(QUOTA_PER_ORVEL)));
