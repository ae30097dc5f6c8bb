// Every text for people is written in Chinese and passes through here where it is produced: `t` gives it in the current
// interface language, with its placeholders filled. A text without a translation is shown as it was written.

import { implicitPluralCount, pickPluralForm, type TextValues } from './plural.ts';
import { SOURCE_LOCALE, SUPPORTED_LOCALES, type UiLocale } from './uiLocale.ts';

export type { TextValues } from './plural.ts';

/** Translations by source text. */
export type Dictionary = Readonly<Record<string, string>>;

export const SOLUTION_DICT_LOCALES = ['en-US', 'ar', 'vi', 'ms'] as const satisfies readonly UiLocale[];
export type DictionaryLocale = (typeof SOLUTION_DICT_LOCALES)[number];

let currentLocale: UiLocale = SOURCE_LOCALE;
let outputFilter: ((text: string) => string) | undefined;
let valueFrame = (value: string, _locale: string): string => value;
let solutionTranslation: (locale: string, key: string) => string | undefined = () => undefined;
const dictionaries = new Map<string, Dictionary | (() => Dictionary)>();

export const t = (key: string, values?: TextValues): string => tIn(currentLocale, key, values);

/** `t` in a given language. */
export function tIn(locale: string, key: string, values?: TextValues): string {
  const translation = appTranslation(locale, key) ?? solutionTranslation(locale, key) ?? key;
  const form = translation === key ? key : formFor(translation, locale, key, values);
  // Names and paths that are filled in stay as they are.
  return interpolate(outputFilter ? outputFilter(form) : form, values, (value) => valueFrame(value, locale));
}

export { tIn as translateIn };

function formFor(translation: string, locale: string, key: string, values?: TextValues): string {
  if (!translation.includes('|')) return translation;
  const count = implicitPluralCount(key, values);
  return pickPluralForm(translation, locale, count === undefined ? values : { ...values, n: count });
}

/** Fills placeholders in one pass, so that braces inside a value stay; an unknown name stays, an absent value is empty. */
export function interpolate(text: string, values: TextValues = {}, frame = (value: string) => value): string {
  const [head = '', ...pieces] = text.split('{');
  return pieces.reduce((filled, piece) => {
    const end = piece.indexOf('}');
    const name = piece.slice(0, Math.max(end, 0));
    const rest = piece.slice(end + 1);
    if (end > 0 && Object.hasOwn(values, name)) return `${filled}${frame(String(values[name] ?? ''))}${rest}`;
    return name === "'@'" || name === "'|'" ? `${filled}${name[1]}${rest}` : `${filled}{${piece}`;
  }, head);
}

/** Marks a source text in a table whose entries are translated where they are shown. */
export const i18nKey = <Key extends string>(key: Key): Key => key;

/** A source text in every interface language. */
export const localeForms = (key: string): string[] => SUPPORTED_LOCALES.map((locale) => tIn(locale, key));

/** Every form in which people may write or read one of these texts. */
export const matchTokens = (keys: readonly string[]): string[] => [...new Set(keys.flatMap(localeForms))];

export const getLocale = (): UiLocale => currentLocale;

export function setLocale(locale: UiLocale): void {
  currentLocale = locale;
}

/** Installs a language's dictionary; one given as a function is read when the language is first asked for. */
export function registerDictionary(locale: DictionaryLocale, dictionary: Dictionary | (() => Dictionary)): void {
  dictionaries.set(locale, dictionary);
}

/** The application's own translation of a text. */
export function appTranslation(locale: string, key: string): string | undefined {
  let dictionary = dictionaries.get(locale);
  if (typeof dictionary === 'function') {
    dictionary = dictionary();
    dictionaries.set(locale, dictionary);
  }
  return dictionary && Object.hasOwn(dictionary, key) ? dictionary[key] : undefined;
}

/** Installs the translations of solutions; they serve only texts that the application doesn't translate. */
export function setSolutionOverlay(lookUp: typeof solutionTranslation): void {
  solutionTranslation = lookUp;
}

/** Everything translated passes the filter before its placeholders are filled; an absent one removes it. */
export function setOutputFilter(filter?: ((text: string) => string) | null): void {
  outputFilter = filter ?? undefined;
}

/** What stands around each value that is filled in. Only for texts that are read by people and by nothing else. */
export function setValueFrame(frame: typeof valueFrame): void {
  valueFrame = frame;
}
