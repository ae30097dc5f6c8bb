// Money and tokens as people read them, in the language of the page.

import { isolated } from '../../src/base/texts/direction.ts';
import { getLocale, t } from '../../src/base/texts/translate.ts';
import type { UsageWindow } from '../../src/bridge/requests/quota.ts';

/** Sums below a cent are usual: they still aren't nothing. */
export function yuan(amount: number): string {
  const digits = amount > 0 && amount < 0.1 ? 4 : 2;
  const locale = getLocale();
  const number = new Intl.NumberFormat(locale, { minimumFractionDigits: 2, maximumFractionDigits: digits });
  // In Arabic sentences, too, the sign stands before the number.
  return isolated(`¥${number.format(amount)}`, locale);
}

export const manyTokens = (count: number): string =>
  new Intl.NumberFormat(getLocale(), { notation: 'compact', maximumFractionDigits: 1 }).format(count);

export function amountOf(amount: number, unit: UsageWindow['unit']): string {
  if (unit === 'tokens') return t('{n} 个 token', { n: manyTokens(amount) });
  const locale = getLocale();
  if (unit === 'percent') return new Intl.NumberFormat(locale, { style: 'percent' }).format(amount / 100);
  const number = new Intl.NumberFormat(locale, { maximumFractionDigits: 2 });
  return isolated(`${number.format(amount)} Orvel`, locale);
}
