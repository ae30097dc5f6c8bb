// How much of a question some pages speak of.

import { indexPage, type Page } from './pages.ts';
import { formsOf, parseQuery } from './question.ts';

/** So many Chinese characters in a row that no page explains are a subject that isn't there. */
export const MAX_UNKNOWN_RUN = 3;
/** In a question without Chinese, one such word is. */
const SHORTEST_SUBJECT = 4;

export interface Evidence {
  /** The share of the question that is explained, from 0 to 1. */
  readonly coverage: number;
  /** The longest run of its characters that isn't. */
  readonly gap: number;
}

export function assessEvidence(question: string, pages: readonly Page[]): Evidence {
  const { segs, words } = parseQuery(question);
  const indexes = pages.map(indexPage);
  const isKnown = (term: string) => indexes.some(({ tf }) => tf.has(term));
  const isExplained = (segment: string, at: number) =>
    segment.length === 1
      ? pages.some(({ text }) => text.includes(segment))
      : isKnown(segment.slice(at, at + 2)) || (at > 0 && isKnown(segment.slice(at - 1, at + 1)));
  let [units, explained, gap] = [0, 0, 0];
  for (const segment of segs) {
    let unknown = 0;
    for (let at = 0; at < segment.length; at++) {
      const isHere = isExplained(segment, at);
      units += 1;
      explained += isHere ? 1 : 0;
      unknown = isHere ? 0 : unknown + 1;
      gap = Math.max(gap, unknown);
    }
  }
  for (const word of words) {
    const isHere = formsOf(word).some(isKnown);
    units += 1;
    explained += isHere ? 1 : 0;
    if (!isHere && segs.length === 0 && word.length >= SHORTEST_SUBJECT) gap = Math.max(gap, MAX_UNKNOWN_RUN);
  }
  return { coverage: units === 0 ? 0 : explained / units, gap };
}
