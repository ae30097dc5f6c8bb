// The word for "workbench" (工作台) is the same wherever the application speaks a language.

import type { TranslationLanguage } from './language.ts';

export const WORKBENCH_TERM: Readonly<Record<TranslationLanguage, string>> = {
  zh: '工作台',
  en: 'workbench',
  ar: 'منصة العمل',
  ms: 'meja kerja',
  vi: 'bàn làm việc',
};

/** The English word standing free: not in a file name, a path or another word. */
export const STRAY_WORKBENCH_RE = /(?<![\p{L}\p{N}_./'-])workbench(?![\p{L}\p{N}_'-]|[./][\p{L}\p{N}_*])/iu;

/** "MySQL Workbench" is a name. */
const productName = /(?<!\p{L})\p{Lu}[\p{L}\p{N}.+-]{0,40} Workbench\b/gu;

/** A sentence for a system prompt; empty where no language needs one. */
export function workbenchGlossaryLine(languages: readonly TranslationLanguage[]): string {
  const terms = languages
    .filter((language) => language !== 'zh' && language !== 'en')
    .map((language) => `"${WORKBENCH_TERM[language]}" (${language})`);
  if (terms.length === 0) return '';
  return `Terminology: translate "工作台" / "workbench" as ${terms.join(', ')}; never leave the English word "Workbench" in a non-English translation.`;
}

/** Whether a text in this language holds the English word. Names that the source has may stay. */
export function hasStrayEnglishWorkbench(language: string, text: string, source = ''): boolean {
  if (language === 'en') return false;
  const names = source.match(productName) ?? [];
  return STRAY_WORKBENCH_RE.test(names.reduce((rest, name) => rest.replaceAll(name, ' '), text));
}
