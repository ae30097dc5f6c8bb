// Cuts texts at the ends of their sentences.

/**
 * After the mark that ends a sentence come its closing quotes, brackets and blanks. An ASCII mark counts only before a blank
 * or the end, and not after the number of a list ("1. "); the next entry of a list ends a sentence too.
 */
const SENTENCE_END_RE =
  /(?:[。！？；…؟]+|(?<!(?:^|\s)\d{1,3})[.!?;](?=[\s"'”’」』）)\]]|$|\p{Script=Han}))["'”’」』）)\]】]*\s*|\n(?=[ \t]*(?:[-*+•|>#]|\d{1,3}[.)、）]))/gu;

/** Untrimmed; joined they are the text without its blank pieces. */
export function splitSentences(text: string): string[] {
  const sentences: string[] = [];
  let from = 0;
  const closeAt = (end: number) => {
    const sentence = text.slice(from, end);
    if (sentence.trim() !== '') sentences.push(sentence);
    from = end;
  };
  for (const { index, 0: end } of text.matchAll(SENTENCE_END_RE)) closeAt(index + end.length);
  closeAt(text.length);
  return sentences;
}

/** What joins two paragraphs. */
const GAP = '\n\n';

export interface SqueezedText {
  readonly text: string;
  /** The paragraphs that lost some of theirs, counted from 1. */
  readonly cut: readonly number[];
}

/**
 * Shortens a text to about `budget` characters and keeps the beginning of every paragraph. Each keeps a character at least,
 * so that very many paragraphs may take more.
 */
export function squeezeParagraphs(text: string, budget: number): SqueezedText {
  const paragraphs = text
    .split(/\n[ \t]*\n/)
    .map((paragraph) => splitSentences(paragraph.trim()))
    .filter(({ length }) => length > 0);
  const all = paragraphs.map((_, index) => index + 1);
  if (paragraphs.length === 0 || budget <= 0) return { text: '', cut: all };
  const joins = GAP.length * (paragraphs.length - 1);
  let used = joins + paragraphs.reduce((sum, [first = '']) => sum + first.length, 0);
  if (used > budget) {
    const share = Math.max(1, Math.floor((budget - joins) / paragraphs.length));
    const starts = paragraphs.map(([first = '']) => first.slice(0, share));
    const isCut = (at: number) => (paragraphs[at]?.length ?? 0) > 1 || starts[at] !== paragraphs[at]?.[0];
    return { text: joined(starts), cut: all.filter((number) => isCut(number - 1)) };
  }
  const kept = paragraphs.map(() => 1);
  for (let hasGrown = true; hasGrown; ) {
    hasGrown = false;
    for (const [at, sentences] of paragraphs.entries()) {
      const next = sentences[kept[at] ?? 0];
      if (next === undefined || used + next.length > budget) continue;
      used += next.length;
      kept[at] = (kept[at] ?? 0) + 1;
      hasGrown = true;
    }
  }
  return {
    text: joined(paragraphs.map((sentences, at) => sentences.slice(0, kept[at]).join(''))),
    cut: all.filter((number) => (kept[number - 1] ?? 0) < (paragraphs[number - 1]?.length ?? 0)),
  };
}

const joined = (paragraphs: readonly string[]) => paragraphs.map((paragraph) => paragraph.trim()).join(GAP);
