// How rules of regions and the regulations behind them are shown. The text in its own language always counts.

import { i18nKey, t, translateIn } from '../../../base/texts/translate.ts';
import { SOURCE_LOCALE } from '../../../base/texts/uiLocale.ts';
import type { RegulationRef } from '../definition/definition.ts';
import { pickLocaleTranslation } from '../definition/localize.ts';
import { isChineseUi, localizeClause } from './clauses.ts';
import type { RegionRule, RuleSource } from './rules.ts';

/**
 * From an issuer as rules write it to the Chinese text that serves as the key for translations.
 * The name must match exactly, case included; issuerDisplay trims it before looking.
 */
const ISSUER_KEYS: ReadonlyMap<string, string> = new Map([
  ['ZATCA', i18nKey('沙特天课、税务和海关总局')],
  ['UAE Federal Tax Authority', i18nKey('阿联酋联邦税务局')],
  ['Capital Market Authority (CMA)', i18nKey('沙特资本市场管理局')],
  ['UAE Ministry of Finance', i18nKey('阿联酋财政部')],
  ['UAE Cabinet', i18nKey('阿联酋内阁')],
]);

const isThere = (part: string | undefined): part is string => Boolean(part);
/**
 * Parts that are missing or empty are dropped first, so that no separator stands alone.
 */
const cited = (parts: readonly (string | undefined)[]): string => parts.filter(isThere).join(' · ');

/**
 * The label, value and source follow the reader's locale; only the original keeps the regulation's
 * own words.
 */
export interface RuleDisplay {
  readonly label: string;
  readonly value: string;
  readonly source: string;
  /** As the regulation writes it. */
  readonly sourceOriginal: string;
}

export function regionRuleDisplay(rule: RegionRule, locale?: string): RuleDisplay {
  const { issuer, title, clause, originalText } = rule.source;
  // The original text goes on a line above the title, unless both are the same and one is enough.
  const untranslated = originalText && originalText !== title ? `${originalText}\n${title}` : title;
  return {
    label: ruleField(rule, 'label', locale) || rule.label,
    value: shownValue(rule, locale),
    source: cited([issuerDisplay(issuer, locale), titleOf(rule.source, locale), localizeClause(clause, locale)]),
    sourceOriginal: cited([issuer, untranslated, clause]),
  };
}

/** The rule's text in the locale, if it has one. */
export const ruleField = (rule: RegionRule, field: 'label' | 'value', locale?: string): string | undefined =>
  pickLocaleTranslation(rule.translations, locale)?.[field];

function shownValue(rule: RegionRule, locale?: string): string {
  const { value, unit } = rule;
  // Only a text can have a translation. A single number and a list take the same way: 5 becomes
  // "5", and 5 with 15 becomes "5, 15".
  const said = typeof value === 'string' ? ruleField(rule, 'value', locale) || value : [value].flat().join(', ');
  return unit ? `${said} ${unit}` : said;
}

/**
 * A Chinese reader, or one without a locale, gets the Chinese translation. Others get the original
 * if it is in their language, then a translation; the title is the last resort for all.
 */
function titleOf({ title, language, originalText, translations }: RuleSource, locale?: string): string {
  if (isChineseUi(locale)) return translations?.[SOURCE_LOCALE] || title;
  // Only the language part is compared, so a reader of "ar-SA" counts as one of "ar".
  if (originalText && locale?.slice(0, 2) === language) return originalText;
  return pickLocaleTranslation(translations, locale) || title;
}

/**
 * The issuer's name for the reader; without a locale, in Chinese.
 */
export function issuerDisplay(given: string, locale: string = SOURCE_LOCALE): string {
  const issuer = given.trim();
  const key = ISSUER_KEYS.get(issuer);
  // An issuer outside the table is its own key for translation. Chinese readers see it as given,
  // and an empty name isn't looked up.
  if (key === undefined) return isChineseUi(locale) || issuer === '' ? issuer : translateIn(locale, issuer);
  // The default covers only a locale that is undefined; an empty one is replaced here.
  const translated = translateIn(locale || SOURCE_LOCALE, key);
  // Getting the key back means that the locale has no translation. The name as given then serves
  // better than Chinese text: "ZATCA" stays "ZATCA" in French.
  return translated === key && !isChineseUi(locale) ? issuer : translated;
}

/** For a step's text: the value, and in brackets where it comes from. */
export function ruleValueText(rule: RegionRule, locale?: string): string {
  // Issuer, title and clause stay as the rule gives them; only the value follows the locale.
  const { issuer, title, clause } = rule.source;
  const source = [issuer, title, clause].filter(isThere).join(' ');
  return `${shownValue(rule, locale)}（${[rule.label, source, `v${rule.version}`].join('，')}）`;
}

export interface RegulationDisplay {
  readonly citation: string;
  readonly original?: string;
  readonly translation?: string;
  readonly note: string;
}

/**
 * The citation is not translated. The original and the translation are left out entirely when
 * there is none, rather than set to undefined.
 */
export function regulationDisplay(regulation: RegulationRef, locale?: string): RegulationDisplay {
  const { issuer, title, clause, versionDate, language, originalText, translations } = regulation;
  // Who reads the regulation's own language gets no translation, even if one is listed for it.
  const translation = locale?.slice(0, 2) === language ? undefined : pickLocaleTranslation(translations, locale);
  return {
    citation: cited([issuer, title, clause, versionDate]),
    ...(originalText && { original: originalText }),
    ...(translation && { translation }),
    note: t('译文仅供参考，以原文为准'),
  };
}
