// The words and pairs of characters by which requests and skills are compared.

import { contentTokens } from '../../../base/textAnalysis/words.ts';

/** A pair of these says nothing. */
const stopCharacters = new Set(
  '我你您他她它们的了吗呢吧啊呀帮请一下个这那是在有么怎样什看给把和与就都也还要能会想用做让被对从到上中里去来过着得地很最多少几点些该可以如何为',
);

/** Stands between texts that are cut into words at once, and in none of them. */
const NEXT_TEXT = 'zzqvnexttextzz';

/** Repeats included. Chinese counts by its words and by each pair of neighbours. */
export const routingTerms = (text: string): readonly string[] => termsOfEach([text])[0] ?? [];

/** The terms of each text. One after the other they would take several times as long. */
export function termsOfEach(texts: readonly string[]): readonly (readonly string[])[] {
  const terms: string[][] = texts.map(() => []);
  let at = 0;
  for (const word of contentTokens(texts.join(`\n${NEXT_TEXT}\n`))) {
    if (word === NEXT_TEXT) at++;
    else terms[at]?.push(word);
  }
  for (const [place, text] of texts.entries()) terms[place]?.push(...tellingPairs(text));
  return terms;
}

function tellingPairs(text: string): readonly string[] {
  const pairs = (text.toLowerCase().match(/[\u3400-\u9FFF\uF900-\uFAFF]{2,}/g) ?? []).flatMap(pairsOf);
  return pairs.filter((pair) => [...pair].some((character) => !stopCharacters.has(character)));
}

export function scenarioGrams(text: string): ReadonlySet<string> {
  const runs = text.toLowerCase().match(/[a-z0-9]{2,}|[\u4E00-\u9FFF]+/g) ?? [];
  return new Set(runs.flatMap((run) => (run.length === 1 || /[a-z0-9]/.test(run) ? [run] : pairsOf(run))));
}

const pairsOf = (run: string): string[] => Array.from({ length: run.length - 1 }, (_, at) => run.slice(at, at + 2));

export interface Overlap {
  /** The share of the phrase that the request holds, from 0 to 1. */
  readonly overlap: number;
  readonly phrase?: string;
}

/** Of equal phrases the first. */
export function bestOverlap(queryGrams: ReadonlySet<string>, phrases: readonly string[]): Overlap {
  let best: Overlap = { overlap: 0 };
  for (const phrase of phrases) {
    const grams = scenarioGrams(phrase);
    if (grams.size === 0) continue;
    const overlap = grams.intersection(queryGrams).size / grams.size;
    if (overlap > best.overlap) best = { overlap, phrase };
  }
  return best;
}
