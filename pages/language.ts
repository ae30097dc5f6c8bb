// The language of the page. A new window begins with the one that the main process has settled; a reloaded one keeps what
// the user has chosen since.

import { shallowRef } from 'vue';
import { registerDictionary, setLocale } from '../src/base/texts/translate.ts';
import { isRtl, isSupportedLocale, normLocale, type UiLocale } from '../src/base/texts/uiLocale.ts';
import { LOCALE_STORAGE_KEY } from '../src/bridge/page/pageLocale.ts';
import { quorvane } from './bridge.ts';
import arabic from './texts/ar.json' with { type: 'json' };
import english from './texts/en-US.json' with { type: 'json' };
import malay from './texts/ms.json' with { type: 'json' };
import vietnamese from './texts/vi.json' with { type: 'json' };

/** Each in its own words, so that everybody finds theirs. */
export const LANGUAGE_NAMES: Readonly<Record<UiLocale, string>> = {
  'zh-CN': '简体中文',
  'en-US': 'English',
  ar: 'العربية',
  vi: 'Tiếng Việt',
  ms: 'Bahasa Melayu',
};

/** Whoever shows texts is drawn anew when it changes. */
export const language = shallowRef<UiLocale>('zh-CN');

export function startLanguage(): void {
  registerDictionary('en-US', english);
  registerDictionary('ar', arabic);
  registerDictionary('vi', vietnamese);
  registerDictionary('ms', malay);
  show(sessionStorage.getItem(LOCALE_STORAGE_KEY) ?? quorvane.bootLocale);
  quorvane.locale.onChanged(show);
}

function show(wanted: unknown): void {
  const locale = isSupportedLocale(wanted) ? wanted : normLocale(navigator.language);
  setLocale(locale);
  // The bridge words its errors in the language that it finds in the local storage.
  for (const storage of [sessionStorage, localStorage]) storage.setItem(LOCALE_STORAGE_KEY, locale);
  document.documentElement.lang = locale;
  document.documentElement.dir = isRtl(locale) ? 'rtl' : 'ltr';
  language.value = locale;
}
