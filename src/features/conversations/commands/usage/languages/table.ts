// How a language asks about the ways to work here. Patterns are written for texts that `normalize` has brought into one form.

/** Plain chats, super tasks, project workbenches, or all three named together. */
export type Feature = 'office' | 'super-task' | 'workbench' | 'all';
export type Intent = 'switch' | 'results' | 'cost' | 'howStart' | 'compare' | 'when' | 'what';

export interface LanguageTable {
  readonly lang: 'zh-CN' | 'en-US' | 'ar' | 'vi' | 'ms';
  readonly normalize: (text: string) => string;
  /** Longer texts are no question about the application. */
  readonly maxLength: number;
  /** In this order: what one has found is "§" for all that come later. */
  readonly aliases: readonly (readonly [Feature, RegExp])[];
  /** Loose words for a workbench, which count only beside a super task. */
  readonly weakWorkbench?: RegExp;
  readonly intents: readonly (readonly [Intent, RegExp])[];
  readonly question: RegExp;
  /** Somebody wants work done. */
  readonly task: readonly RegExp[];
  /** A failure, or one thing of theirs. */
  readonly other: readonly RegExp[];
}

/** Whole words, in a language that puts blanks between them. */
export const phrase = (...alternatives: readonly string[]): RegExp =>
  new RegExp(`(?<![\\p{L}\\p{N}])(?:${alternatives.join('|')})(?![\\p{L}\\p{N}])`, 'u');

const collapse = (text: string) => text.replace(/\s+/g, ' ').trim();

/** `marks` become blanks. */
export const normalizer =
  (marks: RegExp, letters = (text: string) => text) =>
  (text: string): string =>
    collapse(letters(text.normalize('NFKC').toLowerCase()).replace(marks, ' '));
