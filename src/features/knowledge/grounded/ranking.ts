// Which pages speak most of what somebody looks for (BM25).

import { indexPage, type Page, type PageIndex } from './pages.ts';

const K1 = 1.2;
const B = 0.75;
/**
 * A page flagged as a table of contents keeps 0.3 of its score: 10 becomes 3.
 */
const TOC_WEIGHT = 0.3;

export interface RankedPage {
  readonly page: Page;
  readonly index: PageIndex;
  readonly score: number;
}

/** Best first, without those that hold none of the terms. */
export function rank(pages: readonly Page[], terms: readonly string[]): readonly RankedPage[] {
  const indexed = pages.map((page) => ({ page, index: indexPage(page) }));
  // No pages give 0 / 0 and empty pages give 0; the fallback to 1 covers both, so that fullness
  // never divides by zero.
  const average = indexed.reduce((sum, { index }) => sum + index.len, 0) / pages.length || 1;
  const rarity = new Map(
    [...new Set(terms)].map((term) => {
      const holding = indexed.filter(({ index }) => index.tf.has(term)).length;
      // Rare terms weigh more: on 1 of 22 pages ln(1 + 21.5 / 1.5) is about 2.73. The added 1
      // keeps the weight above zero even for a term on every page.
      return [term, Math.log(1 + (pages.length - holding + 0.5) / (holding + 0.5))];
    }),
  );
  return indexed
    .map(({ page, index }) => {
      const fullness = K1 * (1 - B + (B * index.len) / average);
      let score = 0;
      for (const [term, weight] of rarity) {
        const count = index.tf.get(term) ?? 0;
        score += (weight * count * (K1 + 1)) / (count + fullness);
      }
      return { page, index, score: index.toc ? score * TOC_WEIGHT : score };
    })
    .filter(({ score }) => score > 0)
    .toSorted((one, other) => other.score - one.score);
}
