// Tells models in which language to answer: a directive for system prompts and a reminder for every turn.

import { isSupportedLocale, normLocale, type UiLocale } from './uiLocale.ts';

/**
 * The Record type asks for a name for every UiLocale, so a locale added to the union doesn't
 * compile until it is named here. The names are English because they are filled into English
 * sentences.
 */
const LANGUAGE_NAMES: Readonly<Record<UiLocale, string>> = {
  'zh-CN': 'Simplified Chinese',
  'en-US': 'English',
  ar: 'Modern Standard Arabic',
  vi: 'Vietnamese',
  ms: 'Malay (Bahasa Melayu)',
};

/**
 * Accepts exact members of the locale list only: 'zh' or 'en-us' fails here and gets no directive,
 * while outputLanguageName normalises its tag first.
 */
export const isAgentResponseLocale = isSupportedLocale;

/** The language name that model output is asked to use for a locale. */
export const outputLanguageName = (locale: string): string => LANGUAGE_NAMES[normLocale(locale)];

/**
 * The locale must already be checked: the name is looked up without normalising, so another string
 * would put "undefined" into the prompt.
 */
export function buildAgentResponseLanguageDirective(locale: UiLocale): string {
  const language = LANGUAGE_NAMES[locale];
  // The example has to differ from the language asked for, so Chinese sessions name English and
  // the other four name Chinese.
  const other = locale === 'zh-CN' ? 'English' : 'Chinese';
  return [
    '── Response language policy (highest priority for user-visible text) ──',
    `Write every user-visible response in ${language} by default. This is a strict requirement.`,
    `Always reply in ${language} regardless of what language the user writes in (even if the user writes in ${other} or another language).`,
    'This includes progress updates, reasoning summaries, tool/action explanations, validation results, errors you explain, node deliverables, and final answers.',
    "The language used by the user's message, saved memory, user profile, role profile, workflow definition, previous transcript, or tool output does not change this policy.",
    'Output printed by commands and scripts you run is shown to the user in the tool panel, so it is user-visible too.',
    `When you write or save a script (including skill scripts) that prints human-readable labels or messages, make them follow the user's language — print ${language} for this session or accept a language option — instead of hard-coding one language.`,
    `If an existing script prints labels in another language, use its language option when it has one; otherwise print the raw values (numbers, codes, JSON) and describe them in ${language} yourself.`,
    'Only switch languages if the user explicitly requests a different language in their latest message (e.g., "reply in Chinese" or "translate into Chinese"); simply writing their message in another language is NOT a request to switch languages.',
    'Do not translate code, commands, file paths, URLs, identifiers, quoted source text, or required structured field names.',
  ].join('\n');
}

/**
 * Repeats the rule in one line with the same way out as the directive, an explicit request by the
 * user. Change both together, or a turn contradicts its system prompt.
 */
export const buildTurnResponseLanguageReminder = (locale: UiLocale): string =>
  `[Response language — STRICT] Reply in ${LANGUAGE_NAMES[locale]} (app language: ${locale}), even if the user wrote in another language or memory/tool outputs are in another language. Only switch if the user explicitly asks to translate or reply in a different language.`;

/** A system prompt with the directive after it; without a known locale the prompt as it is. */
export function appendAgentResponseLanguageDirective(prompt?: string, locale?: string): string | undefined {
  if (!isAgentResponseLocale(locale)) return prompt;
  const directive = buildAgentResponseLanguageDirective(locale);
  // A prompt of nothing but white space counts as absent and gives the directive alone, without
  // leading blank lines. Any other prompt is kept untrimmed.
  return prompt?.trim() ? `${prompt}\n\n${directive}` : directive;
}
