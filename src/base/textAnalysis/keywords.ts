// What a text is about, and how much of a question it speaks of.

import { contentTokens } from './words.ts';

export interface Keyword {
  readonly term: string;
  readonly score: number;
}

/** What is known of the other texts: a word that stands in all of them tells little. */
export interface CorpusStatistics {
  readonly totalDocs: number;
  /** In how many texts a term occurs. */
  readonly docFreq: ReadonlyMap<string, number>;
}

/** The best `most` words, best first. Without statistics longer words count for more. */
export function extractKeywords(text: string, most = 12, corpus?: CorpusStatistics): readonly Keyword[] {
  const counts = new Map<string, number>();
  for (const term of contentTokens(text)) counts.set(term, (counts.get(term) ?? 0) + 1);
  const rarity = (term: string): number =>
    corpus && corpus.totalDocs > 1
      ? Math.log(1 + corpus.totalDocs / (1 + (corpus.docFreq.get(term) ?? 0)))
      : 1 + weightOf(term) * 0.25;
  return [...counts]
    .map(([term, count]) => ({ term, score: (1 + Math.log(count)) * rarity(term) }))
    .sort((one, other) => other.score - one.score || other.term.length - one.term.length)
    .slice(0, most);
}

/** The share of the terms that the text holds, from 0 to 1. The terms are in lower case, as `contentTokens` gives them. */
export function keywordHitRatio(terms: readonly string[], text: string): number {
  const searched = text.toLowerCase();
  const total = weightOfAll(terms);
  return total === 0 ? 0 : weightOfAll(terms.filter((term) => searched.includes(term))) / total;
}

/** Longer terms say more. */
export const weightOf = (term: string): number => Math.min(4, term.length);
const weightOfAll = (terms: readonly string[]): number => terms.reduce((sum, term) => sum + weightOf(term), 0);
