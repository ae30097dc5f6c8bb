// The interface language that the page shows at this moment: the stored choice, else the one that the main process chose
// for the window, else what the browser prefers.

import { isSupportedLocale, resolveBrowserDefaultUiLocale, type UiLocale } from '../../base/texts/uiLocale.ts';
import { argumentAfter, BOOT_LOCALE_ARG_PREFIX } from './launchArguments.ts';

/** Under which the page keeps the language that it shows. */
export const LOCALE_STORAGE_KEY = 'ui-locale';

export function pageLocale(args: readonly unknown[]): UiLocale {
  const candidates = [storedLocale(), argumentAfter(args, BOOT_LOCALE_ARG_PREFIX)];
  return candidates.find(isSupportedLocale) ?? resolveBrowserDefaultUiLocale(navigator);
}

function storedLocale(): string | null {
  try {
    return localStorage.getItem(LOCALE_STORAGE_KEY);
  } catch {
    return null; // storage may be switched off; the other signs then decide
  }
}
