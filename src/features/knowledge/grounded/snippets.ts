// The passage of a text that speaks most of a question.

import { parseQuery, queryTokens } from './question.ts';

const SNIPPET_CHARS = 220;
const STEP = 60;
const BEGINNING = 1.5 * STEP;

export function pickSnippet(text: string, question: string, width = SNIPPET_CHARS): string {
  const body = text.replace(/\s+/g, ' ').trim();
  if (body.length <= width) return body;
  const terms = queryTokens(parseQuery(question));
  const searched = body.toLowerCase();
  const termsIn = (start: number, length: number) => {
    const part = searched.slice(start, start + length);
    return terms.filter((term) => part.includes(term)).length;
  };
  let best = { start: 0, worth: -1 };
  for (let start = 0; start < body.length; start += STEP) {
    // Answers follow the words of the question: of equal passages, the one that begins with them.
    const worth = termsIn(start, width) + termsIn(start, BEGINNING) / (terms.length + 1);
    if (worth > best.worth) best = { start, worth };
  }
  // A little of what stands before helps to understand it.
  const start = Math.max(0, Math.min(best.start - Math.floor(width / 6), body.length - width));
  return body
    .slice(start, start + width)
    .toWellFormed()
    .trim();
}
