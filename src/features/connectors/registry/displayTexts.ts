// A published connector's name and description in the reader's language. The vendor gives Chinese and English; what is
// translated here counts only as long as its source text stays the same.

import { sha256Hex } from '../../../base/digest.ts';
import { containsHanText } from '../../../base/texts/hanText.ts';
import { appTranslation, getLocale } from '../../../base/texts/translate.ts';
import type { McpRegistryItem } from './items.ts';
import { MCP_REGISTRY_I18N, type TranslationTable } from './translations.ts';

export const catalogTextHash = (source: string): string => sha256Hex(source).slice(0, 8);

/** By a connector's name; a second wording stands beside the first, under the name, "#" and its hash. */
export function lookupCatalogTranslation(
  table: TranslationTable | undefined,
  id: string | undefined,
  sourceText: string | undefined,
): string | null {
  if (!table || !id || !sourceText?.trim()) return null;
  const hash = catalogTextHash(sourceText);
  const found = [id, `${id}#${hash}`]
    .filter((key) => Object.hasOwn(table, key))
    .map((key) => table[key])
    .find((entry) => entry?.d && entry.h === hash);
  return found?.d ?? null;
}

type Lookup = (text: string) => string | null | undefined;

export interface RegistryTextOptions {
  readonly locale?: string;
  /** Of a Chinese text into the reader's language. */
  readonly lookup?: Lookup;
  /** Of a Chinese text into English. */
  readonly lookupEnglish?: Lookup;
}

type ItemTexts = Pick<McpRegistryItem, 'description' | 'descriptionZh' | 'displayName' | 'displayNameEn' | 'name'>;

const isEnglish = (text: string) => /[a-z]/i.test(text) && !containsHanText(text);

export function registryTexts(
  item: ItemTexts,
  isChinese: boolean,
  options: RegistryTextOptions = {},
): { readonly name: string; readonly description: string } {
  const { description: raw, descriptionZh, displayName, displayNameEn } = item;
  const { locale = getLocale() } = options;
  const { lookup = (text) => appTranslation(locale, text), lookupEnglish = (text) => appTranslation('en-US', text) } =
    options;
  const stored = (language: string, text: string) =>
    lookupCatalogTranslation(MCP_REGISTRY_I18N[language], item.name, text);
  if (isChinese) {
    return {
      name: displayName || displayNameEn,
      description: descriptionZh || (isEnglish(raw) && stored('zh', raw)) || raw,
    };
  }
  const name = isEnglish(displayNameEn) ? displayNameEn : lookup(displayName) || displayNameEn || displayName;
  const chinese = descriptionZh || raw;
  const english = isEnglish(raw) ? raw : '';
  const translated = () => lookup(chinese);
  const toEnglish = () => stored('en', chinese);
  const description =
    locale === 'en-US' || locale === 'en'
      ? english || toEnglish() || translated()
      : stored(locale, english || chinese) || translated() || english || toEnglish() || lookupEnglish(chinese);
  return { name, description: description || english || chinese || raw };
}
