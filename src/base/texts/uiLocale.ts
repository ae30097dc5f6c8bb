// Chooses the interface language: what the user set wins, then the first language that the system prefers, then the
// region. Page-safe, so that windows and the main process decide alike. Nothing here ever fails.

export const SUPPORTED_LOCALES = ['zh-CN', 'en-US', 'ar', 'vi', 'ms'] as const;
export type UiLocale = (typeof SUPPORTED_LOCALES)[number];

/** The language of the source texts. */
export const SOURCE_LOCALE: UiLocale = 'zh-CN';

const CHINESE_LANGUAGES = 'zh cmn yue wuu nan hak gan hsn cjy cdo cpx czh mnp'.split(' ');
const UI_LOCALES: ReadonlyMap<string, UiLocale> = new Map<string, UiLocale>([
  ...CHINESE_LANGUAGES.map((language) => [language, 'zh-CN'] as const),
  ['en', 'en-US'],
  ['ar', 'ar'],
  ['vi', 'vi'],
  ['ms', 'ms'],
]);

export interface LocaleSignals {
  /** Language tags in order of preference. */
  readonly languages?: readonly unknown[];
  /** Locale tags of which only the region counts. */
  readonly regionLocales?: readonly unknown[];
}

export interface UiLocaleResolution {
  readonly locale: UiLocale;
  readonly source: 'explicit' | 'system-language' | 'unsupported-language' | 'region' | 'fallback';
}

export const isSupportedLocale = (value: unknown): value is UiLocale => SUPPORTED_LOCALES.some((one) => one === value);

export const isRtl = (locale: string): boolean => languageOf(locale) === 'ar';

/** The pieces of a tag such as "zh-Hans-CN" or "zh_CN.UTF-8". */
export function splitTag(tag: unknown): string[] {
  if (typeof tag !== 'string') return [];
  const [name = ''] = tag.trim().split(/[.@]/, 1);
  return name.split(/[-_]/).filter((piece) => piece !== '');
}

export function languageOf(tag: unknown): string | undefined {
  const language = splitTag(tag)[0]?.toLowerCase() ?? '';
  return /^[a-z]{2,3}$/.test(language) && language !== 'und' ? language : undefined;
}

export const mapLanguage = (language: string): UiLocale | undefined => UI_LOCALES.get(language);

export function regionOfLocale(tag: unknown): string | undefined {
  const [first = '', ...rest] = splitTag(tag);
  if (rest.length === 0) return /^[A-Z]{2}$/.test(first) ? first : undefined;
  const afterScript = rest.find((piece) => !/^[a-z]{4}$/i.test(piece)) ?? '';
  return /^([a-z]{2}|\d{3})$/i.test(afterScript) ? afterScript.toUpperCase() : undefined;
}

export function resolveDefaultUiLocale(
  explicitLocale: unknown,
  { languages = [], regionLocales = [] }: LocaleSignals = {},
): UiLocaleResolution {
  if (isSupportedLocale(explicitLocale)) return { locale: explicitLocale, source: 'explicit' };

  const language = languages.map(languageOf).find((one) => one !== undefined);
  if (language !== undefined) {
    const locale = mapLanguage(language);
    return locale ? { locale, source: 'system-language' } : { locale: 'en-US', source: 'unsupported-language' };
  }

  const region = [...regionLocales, ...languages].map(regionOfLocale).find((one) => one !== undefined);
  if (region !== undefined) return { locale: region === 'CN' ? 'zh-CN' : 'en-US', source: 'region' };
  return { locale: 'en-US', source: 'fallback' };
}

/** The locale of a page that knows no setting. */
export function resolveBrowserDefaultUiLocale(navigator: {
  readonly languages?: readonly string[];
  readonly language?: string;
}): UiLocale {
  const languages = navigator.languages?.length ? navigator.languages : [navigator.language];
  return resolveDefaultUiLocale(undefined, { languages, regionLocales: [formatterLocale()] }).locale;
}

/** The locale of dates and times on this machine; empty when it can't be read. */
export function formatterLocale(): string {
  try {
    return new Intl.DateTimeFormat().resolvedOptions().locale;
  } catch {
    return ''; // a machine with broken locale settings still gets an interface
  }
}

/** The interface language for any tag that a caller or a file names. */
export const normLocale = (tag: unknown): UiLocale => resolveDefaultUiLocale(tag, { languages: [tag] }).locale;

/** A simpler mapping by the tag alone: Chinese for whatever isn't one of the other four. */
export function mapOsLocale(tag: unknown): UiLocale {
  const [language = ''] = typeof tag === 'string' ? tag.toLowerCase().split('-', 1) : [];
  return SUPPORTED_LOCALES.find((locale) => locale.split('-', 1)[0] === language) ?? SOURCE_LOCALE;
}
