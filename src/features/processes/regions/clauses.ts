// Article numbers of regulations in the reader's language.

import { numeralValue } from '../../../base/texts/numerals.ts';
import { translateIn } from '../../../base/texts/translate.ts';
import { SOURCE_LOCALE } from '../../../base/texts/uiLocale.ts';

const ARTICLE = /^(?:第\s*(\S+?)\s*条|article\s+(\d+))$/i;

/** No article has the number 0. */
export const chineseOrdinal = (text: string): number | undefined => numeralValue(text) || undefined;

export const isChineseUi = (locale: string | undefined): boolean => !locale || locale === SOURCE_LOCALE;

/** "第十二条" and "Article 12" in other languages; any other clause stays as it is. */
export function localizeClause(clause: string | undefined, locale?: string): string {
  const written = clause?.trim() ?? '';
  if (locale === undefined || isChineseUi(locale)) return written;
  const [, chinese, english] = ARTICLE.exec(written) ?? [];
  const number = chineseOrdinal(chinese ?? english ?? '');
  return number === undefined ? written : translateIn(locale, '法规第 {p0} 条', { p0: number });
}
