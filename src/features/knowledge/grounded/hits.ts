// The passages that an answer may rest on.

import { assessEvidence } from './evidence.ts';
import type { Page } from './pages.ts';
import { pickSnippet } from './snippets.ts';

/** What a model gets to read of a page. */
const CONTEXT_CHARS = 1600;
const MAX_CONTEXT_PAGES = 6;
const RANK_CONSTANT = 60;

export interface Hit extends Pick<Page, 'docId' | 'docTitle' | 'page'> {
  /** For people. */
  readonly snippet: string;
  /** For a model. */
  readonly context: string;
  readonly score: number;
  /** How much of the question this page alone speaks of, from 0 to 1. */
  readonly coverage: number;
}

export function toHit(page: Page, question: string, score: number): Hit {
  const { docId, docTitle, page: number, text } = page;
  return {
    ...{ docId, docTitle, page: number },
    snippet: pickSnippet(text, question),
    context: pickSnippet(text, question, CONTEXT_CHARS),
    score: rounded(score),
    coverage: rounded(assessEvidence(question, [page]).coverage),
  };
}

const rounded = (value: number): number => Math.round(value * 1000) / 1000;
const isSamePage = (one: Pick<Page, 'docId' | 'page'>, other: Pick<Page, 'docId' | 'page'>): boolean =>
  one.docId === other.docId && one.page === other.page;

/** What several wordings of a question found, as one list: a page that many of them place high comes first. */
export function fuseHits(lists: readonly (readonly Hit[])[], limit = MAX_CONTEXT_PAGES): readonly Hit[] {
  const fused = new Map<string, { hit: Hit; weight: number }>();
  for (const hits of lists) {
    for (const [position, hit] of hits.entries()) {
      const place = JSON.stringify([hit.docId, hit.page]);
      const known = fused.get(place);
      fused.set(place, {
        hit: known && known.hit.score >= hit.score ? known.hit : hit,
        weight: (known?.weight ?? 0) + 1 / (RANK_CONSTANT + position),
      });
    }
  }
  return [...fused.values()]
    .toSorted((one, other) => other.weight - one.weight)
    .slice(0, limit)
    .map(({ hit }) => hit);
}

/** The best passages may go on over the page: behind them stands the next one, where it speaks of the question too. */
export function withNextPages(
  hits: readonly Hit[],
  pages: readonly Page[],
  question: string,
  { head = 3, limit = MAX_CONTEXT_PAGES + 2 } = {},
): readonly Hit[] {
  const all = [...hits];
  for (const hit of hits.slice(0, head)) {
    if (all.length >= limit) break;
    const place = { docId: hit.docId, page: hit.page + 1 };
    const next = pages.find((page) => isSamePage(page, place));
    if (!next || all.some((one) => isSamePage(one, place))) continue;
    const following = toHit(next, question, hit.score);
    if (following.coverage > 0) all.splice(all.indexOf(hit) + 1, 0, following);
  }
  return all.slice(0, limit);
}
