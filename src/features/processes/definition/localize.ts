// A process in the language of whoever reads it.

import { languageOf } from '../../../base/texts/uiLocale.ts';
import type { ProcessDefinition, ProcessStep } from './definition.ts';

/** The entry of the locale, else one of the same language. */
export function pickLocaleTranslation<Entry>(
  translations: Readonly<Record<string, Entry>> | undefined,
  locale: string | undefined,
): Entry | undefined {
  if (!translations || !locale) return undefined;
  if (Object.hasOwn(translations, locale)) return translations[locale];
  const language = languageOf(locale);
  // Written Chinese isn't the same everywhere.
  if (language === undefined || language === 'zh') return undefined;
  const near = Object.keys(translations)
    .toSorted()
    .find((other) => languageOf(other) === language);
  return near === undefined ? undefined : translations[near];
}

/** The process itself where there is no translation. People find it by its phrases in both languages. */
export function localizeProcessDefinition(definition: ProcessDefinition, locale: string): ProcessDefinition {
  const translation = pickLocaleTranslation(definition.translations, locale);
  if (!translation) return definition;
  const { title, description, intents, params, slots, steps } = translation;
  const localized = (step: ProcessStep) => withTexts(step, own(steps, step.id));
  return {
    ...withTexts(definition, { title, description }),
    intents: [...definition.intents, ...(intents ?? [])],
    params: definition.params.map((param) => withTexts(param, own(params, param.key))),
    slots: definition.slots.map((slot) => withTexts(slot, own(slots, slot.id))),
    steps: definition.steps.map(localized),
    ...(definition.catalog && { catalog: definition.catalog.map(localized) }),
  };
}

/** What is said of one thing, by its id. */
export const own = <Entry>(entries: Readonly<Record<string, Entry>> | undefined, name: string): Entry | undefined =>
  entries && Object.hasOwn(entries, name) ? entries[name] : undefined;

/** What a translation may replace: never what a step does. */
const TEXTS = ['title', 'description', 'label', 'capability', 'goal', 'citation'];

/** Empty texts change nothing. */
function withTexts<Holder extends object>(holder: Holder, translated: object = {}): Holder {
  const texts = Object.entries(translated).filter(([field, text]) => TEXTS.includes(field) && text);
  return { ...holder, ...Object.fromEntries(texts) };
}
