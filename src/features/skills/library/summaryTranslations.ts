// Some skills name and describe themselves in several languages, in fields such as `title_en` or `description-zh-hans`.

import { text } from '../../../base/loose.ts';
import { getLocale } from '../../../base/texts/translate.ts';

/**
 * The keys are in the form that localeOf looks up, lower case with a hyphen. Several tags may lead
 * to one locale, so SummaryI18n is keyed by the values and not by the tags.
 */
const localeOfTag = {
  en: 'en',
  'en-us': 'en',
  zh: 'zh-CN',
  'zh-cn': 'zh-CN',
  'zh-hans': 'zh-CN',
  ar: 'ar',
  ms: 'ms',
  vi: 'vi',
} as const;

export type SummaryI18n = Partial<Record<(typeof localeOfTag)[keyof typeof localeOfTag], string>>;

/**
 * The language is required, so a plain `description` or `title` doesn't match and is never taken
 * for a translation.
 */
const translatedField = /^(description|title)[_-]([a-z]{2}(?:[_-][a-z]{2,4})?)$/i;
const isDescription = (field: string) => /^description/i.test(field) && translatedField.test(field);
/** Left behind when a block of text couldn't be read. */
const bareBlockMark = /^[|>][+\-\d]*$/;

function localeOf(field: string, translated: string): keyof SummaryI18n | undefined {
  const [, name = '', language = ''] = translatedField.exec(field) ?? [];
  // `description_zh_Hans` gives `zh_Hans`, which becomes `zh-hans`. One replacement is enough, as
  // the pattern allows a single separator within the language.
  const tag = language.toLowerCase().replace('_', '-');
  const isMeant = name.toLowerCase() === translated && Object.hasOwn(localeOfTag, tag);
  return isMeant ? localeOfTag[tag as keyof typeof localeOfTag] : undefined;
}

/** Nothing when there is no translation. */
export function summaryI18nFromFields(
  fields: Readonly<Record<string, unknown>>,
  translated: 'description' | 'title' = 'description',
): SummaryI18n | undefined {
  const summaries: SummaryI18n = {};
  for (const [field, value] of Object.entries(fields)) {
    const locale = localeOf(field, translated);
    const summary = text(value).trim();
    // The first usable text for a locale wins: with `title_zh` before `title-zh-cn`, both zh-CN,
    // the second is ignored. A blank text or a bare mark such as `>-` doesn't take the place, so a
    // later field can still fill it.
    if (locale && summary !== '' && !bareBlockMark.test(summary)) summaries[locale] ??= summary;
  }
  return Object.keys(summaries).length > 0 ? summaries : undefined;
}

/** A catalog's item with its translations gathered in one field. */
export function withCatalogSummaryI18n<Item extends { readonly description: string }>(
  item: Item,
): Item & { readonly summaryI18n?: SummaryI18n } {
  // Goes by the shape of the field, not by the table of locales: `description_fr` is dropped from
  // the item too. Translated titles stay.
  const rest = Object.fromEntries(Object.entries(item).filter(([field]) => !isDescription(field))) as Item;
  const summaryI18n = item.description.trim() === '' ? undefined : summaryI18nFromFields({ ...item });
  return summaryI18n ? { ...rest, summaryI18n } : rest;
}

export function inUiLanguage(texts: SummaryI18n | undefined): string | undefined {
  const locale = getLocale();
  // The interface says `en-US` where the table's locale is `en`; without this step English texts
  // would never be found.
  return texts?.[locale === 'en-US' ? 'en' : locale];
}
