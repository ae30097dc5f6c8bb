// Credits: whole quota units, sent as decimal texts and kept as big integers; 1000 of them are one Orvel.

import { getLocale } from '../texts/translate.ts';

export const QUOTA_PER_ORVEL = 1000n;
export const QUOTA_PER_CNY = 100_000n;

/** The quota behind such a text; nothing when it is unknown. */
export function parseQuota(value: unknown): bigint | undefined {
  return typeof value === 'string' && /^-?\d+$/.test(value) ? BigInt(value) : undefined;
}

/** A quota text as Orvel, in the way people write numbers in the interface language. */
export function formatQuotaOrvel(value: unknown): string {
  const quota = parseQuota(value);
  if (quota === undefined) return '—';
  const digits = String(quota < 0n ? -quota : quota).padStart(4, '0');
  const orvel = `${quota < 0n ? '-' : ''}${digits.slice(0, -3)}.${digits.slice(-3)}` as `${number}`;
  return formatOrvelAmount(orvel);
}

export const formatOrvelAmount = (orvel: number | `${number}`): string =>
  new Intl.NumberFormat(getLocale(), { maximumFractionDigits: 3, numberingSystem: 'latn' }).format(orvel);
