// What a run may cost before a person is asked. Amounts are Orvel.

import { QUOTA_PER_CNY, QUOTA_PER_ORVEL } from '../../../base/billing/units.ts';
import { finiteNumber, number, record } from '../../../base/loose.ts';

export const DEFAULT_SPEND_LIMIT_ORVEL = 2000;

const ORVEL_PER_CNY = Number(QUOTA_PER_CNY / QUOTA_PER_ORVEL);

export interface SpendCap {
  /** 0 is no limit. */
  readonly limitOrvel: number;
  readonly usedOrvel: number;
  /** How often somebody allowed the limit once more. */
  readonly grants: number;
}

/** What a run has taken, as its trace tells it. */
export interface SpentInAll {
  readonly tokensIn: number;
  readonly tokensOut: number;
  readonly costCny: number;
}

/** Up to where the run may go at present. */
export const spendCapNow = ({ limitOrvel, grants }: SpendCap): number => limitOrvel * (1 + grants);

export const spendCapReached = (cap: SpendCap): boolean => cap.limitOrvel > 0 && cap.usedOrvel >= spendCapNow(cap);

export const accrueSpend = (cap: SpendCap, costCny: number): SpendCap => ({
  ...cap,
  usedOrvel: cap.usedOrvel + costCny * ORVEL_PER_CNY,
});

/** Somebody said yes. The run then has room again, also when a step went far beyond the limit before it could be stopped. */
export function withGrant(cap: SpendCap): SpendCap {
  const steps = Math.floor(cap.usedOrvel / cap.limitOrvel);
  return { ...cap, grants: Math.max(cap.grants + 1, steps) };
}

/** Older versions counted tokens. They are worth what the run's own tokens cost on average. */
export function migrateLegacySpendLimit(limitTokens: unknown, trace: Partial<SpentInAll> | undefined): number {
  const tokens = number(limitTokens);
  const { used, costCny } = spentIn(trace);
  if (!(tokens > 0 && used > 0 && costCny > 0)) return DEFAULT_SPEND_LIMIT_ORVEL;
  return Math.max(1, Math.round(((tokens * costCny) / used) * ORVEL_PER_CNY));
}

/** What a run kept of its spending, also in the older form; nothing when it is neither. */
export function migrateLegacySpendCap(stored: unknown, trace: Partial<SpentInAll> | undefined): SpendCap | undefined {
  const { limitOrvel, limitTokens, usedTokens, usedOrvel, grants } = record(stored);
  const times = Math.max(0, Math.floor(number(grants)));
  if (finiteNumber(limitOrvel) !== undefined) {
    return { limitOrvel: number(limitOrvel), usedOrvel: number(usedOrvel), grants: times };
  }
  if (finiteNumber(limitTokens) === undefined) return undefined;
  const { used, costCny } = spentIn(trace);
  return {
    limitOrvel: migrateLegacySpendLimit(limitTokens, trace),
    usedOrvel: used > 0 && costCny > 0 ? ((number(usedTokens) * costCny) / used) * ORVEL_PER_CNY : 0,
    grants: times,
  };
}

const spentIn = ({ tokensIn, tokensOut, costCny }: Partial<SpentInAll> = {}) => ({
  used: number(tokensIn) + number(tokensOut),
  costCny: number(costCny),
});
