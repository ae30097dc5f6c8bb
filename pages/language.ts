// The language of the page. A new window begins with the one that the main process has settled; a reloaded one keeps what
// the user has chosen since.

import { shallowRef } from 'vue';
import { isolated } from '../src/base/texts/direction.ts';
import { registerDictionary, setLocale, setOutputFilter, setValueFrame } from '../src/base/texts/translate.ts';
import { isRtl, isSupportedLocale, normLocale, type UiLocale } from '../src/base/texts/uiLocale.ts';
import { LOCALE_STORAGE_KEY } from '../src/bridge/page/pageLocale.ts';
import sharedArabic from '../src/bridge/vocabulary/texts/ar.json' with { type: 'json' };
import sharedEnglish from '../src/bridge/vocabulary/texts/en-US.json' with { type: 'json' };
import sharedMalay from '../src/bridge/vocabulary/texts/ms.json' with { type: 'json' };
import sharedVietnamese from '../src/bridge/vocabulary/texts/vi.json' with { type: 'json' };
import { quorvane } from './bridge.ts';
import arabic from './texts/ar.json' with { type: 'json' };
import english from './texts/en-US.json' with { type: 'json' };
import malay from './texts/ms.json' with { type: 'json' };
import vietnamese from './texts/vi.json' with { type: 'json' };

/** Whoever shows texts is drawn anew when it changes: what was typed and where the focus was stays. */
export const language = shallowRef<UiLocale>('zh-CN');

export function startLanguage(): void {
  registerDictionary('en-US', { ...sharedEnglish, ...english });
  registerDictionary('ar', { ...sharedArabic, ...arabic });
  registerDictionary('vi', { ...sharedVietnamese, ...vietnamese });
  registerDictionary('ms', { ...sharedMalay, ...malay });
  setOutputFilter((text) => {
    void language.value; // read, so that what shows the text depends on it
    return text;
  });
  setValueFrame(isolated);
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
