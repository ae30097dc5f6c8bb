// The interface language of the main process: settled at start, changed when the user picks another one. A choice that the
// agent runtime couldn't be told yet waits here.

import { getLocale, setLocale } from './translate.ts';
import { formatterLocale, type LocaleSignals, normLocale, resolveDefaultUiLocale, type UiLocale } from './uiLocale.ts';

export interface MainLocaleState {
  readonly locale: UiLocale;
  /** Whether the user set the language or the system decided. */
  readonly source: 'config' | 'os';
}

/** What the desktop can tell; each may be missing or fail. */
export interface SystemLocales {
  preferredLanguages?(): readonly unknown[];
  applicationLocale?(): unknown;
  systemLocale?(): unknown;
}

let source: MainLocaleState['source'] = 'os';
let pendingUserLocale: UiLocale | undefined;

export const getMainLocaleState = (): MainLocaleState => ({ locale: getLocale(), source });

/** `system` is what the system signals, or a single tag of its language. */
export function initMainLocale(configuredLocale: unknown, system: LocaleSignals | string): MainLocaleState {
  const signals = typeof system === 'string' ? { languages: [system] } : system;
  const resolution = resolveDefaultUiLocale(configuredLocale, signals);
  setLocale(resolution.locale);
  source = resolution.source === 'explicit' ? 'config' : 'os';
  return getMainLocaleState();
}

export function markLocaleFromConfig(locale: UiLocale): void {
  setLocale(locale);
  source = 'config';
}

export function readSystemLocaleSignals(system: SystemLocales): LocaleSignals {
  const languages = system.preferredLanguages
    ? attempt(() => system.preferredLanguages?.(), [])
    : [attempt(() => system.applicationLocale?.(), '')];
  const regionLocales = [attempt(() => system.systemLocale?.(), ''), formatterLocale()];
  return {
    languages: languages.filter((tag) => typeof tag === 'string'),
    regionLocales: regionLocales.filter((tag) => tag !== ''),
  };
}

/** A query that fails changes only its own signal. */
function attempt<Answer>(query: () => Answer | undefined, otherwise: Answer): Answer {
  try {
    return query() ?? otherwise;
  } catch {
    return otherwise;
  }
}

/** The language that the system asks for now, whatever the user has set. */
export const observeOsUiLocale = (system: SystemLocales): UiLocale =>
  resolveDefaultUiLocale(undefined, readSystemLocaleSignals(system)).locale;

export const hostLocaleStateFromOs = (osLocale: string): MainLocaleState => ({
  locale: normLocale(osLocale),
  source: 'os',
});

export function markPendingUserLocale(locale: UiLocale): void {
  pendingUserLocale = locale;
}

export function clearPendingUserLocale(): void {
  pendingUserLocale = undefined;
}

/** Delivers a waiting choice; it goes on waiting when `deliver` fails or answers nothing. */
export async function flushPendingUserLocale<Answer>(
  deliver: (state: MainLocaleState) => Promise<Answer | null | undefined>,
): Promise<Answer | undefined> {
  const locale = pendingUserLocale;
  if (!locale) return undefined;
  const answer = await deliver({ locale, source: 'config' });
  if (answer == null) return undefined;
  if (pendingUserLocale === locale) clearPendingUserLocale(); // unless the user has picked another one meanwhile
  return answer;
}
