// How much room a text takes on a line, in columns: Chinese characters and emoji take two. For titles and lists.

const wide =
  /[\u1100-\u115f\u2e80-\u303e\u3041-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff01-\uff60\uffe0-\uffe6\u{20000}-\u{3fffd}]|\p{Emoji_Presentation}|\ufe0f/u;
/** A wide punctuation mark, or an ASCII one at the end of its word. */
const clauseEnd = /[，。！？；：、）】》”]|[,.!?;:)](?=\s|$)/g;
const trailingJunk = /[\s\p{P}]+$/u;
const wordCharacter = /[\p{L}\p{N}_]/u;
const characters = new Intl.Segmenter(undefined, { granularity: 'grapheme' });

const widthOf = (character: string) => (wide.test(character) ? 2 : 1);

export function displayWidth(text: string): number {
  let width = 0;
  for (const { segment } of characters.segment(text)) width += widthOf(segment);
  return width;
}

/** Shortens a text to this width with "…", at the end of a clause or a word if one is near. */
export function clampByWidth(text: string, maxWidth: number): string {
  if (displayWidth(text) <= maxWidth) return text;
  const head = headOfWidth(text, maxWidth - 1);
  return `${(cutAtClause(head, maxWidth) ?? cutAtWord(text, head, maxWidth) ?? head).replace(trailingJunk, '')}…`;
}

function headOfWidth(text: string, maxWidth: number): string {
  let width = 0;
  for (const { segment, index } of characters.segment(text)) {
    width += widthOf(segment);
    if (width > maxWidth) return text.slice(0, index);
  }
  return text;
}

function cutAtClause(head: string, maxWidth: number): string | undefined {
  const last = [...head.matchAll(clauseEnd)].at(-1);
  const clause = head.slice(0, last?.index ?? 0);
  return displayWidth(clause) >= maxWidth * 0.6 ? clause : undefined;
}

function cutAtWord(text: string, head: string, maxWidth: number): string | undefined {
  const next = text.slice(head.length, head.length + 1);
  const last = head.slice(-1);
  const splitsWord = wordCharacter.test(last) && wordCharacter.test(next) && !wide.test(last) && !wide.test(next);
  const words = head.slice(0, Math.max(0, head.lastIndexOf(' ')));
  return splitsWord && displayWidth(words) >= maxWidth * 0.4 ? words : undefined;
}
