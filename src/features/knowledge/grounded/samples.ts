// Questions to begin with: some that the pages answer, and one that they can't.

import { contentTokens, tokenize } from '../../../base/textAnalysis/words.ts';
import { t } from '../../../base/texts/translate.ts';
import { decide } from './gate.ts';
import type { Page } from './pages.ts';
import { EDGE_CHARS, LATIN_STOP, STOP_TERMS } from './sampleWords.ts';

const MAX_SAMPLE = 200;
/** Of each page: a text file may be a single one. */
const MAX_CHARS = 5000;
const SMALL_SAMPLE = 5;
const USUAL_COUNT = 4;
const MAX_WORDS = 4;
const [SHORTEST_TERM, LONGEST_TERM, LONGEST_RUN] = [2, 12, 24];
/** A term is only a piece of a longer one that stands on nearly as many pages. */
const FRAGMENT_SHARE = 0.8;

const HAN_RUN_RE = new RegExp(`[\\u4E00-\\u9FFF]{${SHORTEST_TERM},${LONGEST_RUN}}`, 'g');
const HAN_RE = /[\u4E00-\u9FFF]/;
const LATIN_TERM_RE = /\b[A-Z][a-z]{2,}(?:\s+[A-Z][a-z]{2,}){0,3}\b/g;

export const suggestQuestions = (pages: readonly Page[], limit = USUAL_COUNT): readonly string[] => {
  const sample = sampleOf(pages);
  const [chinese, latin] = [mineChineseTerms(...sample), mineLatinTerms(...sample)];
  return answerable(pages, chinese.length >= latin.length ? [...chinese, ...latin] : [...latin, ...chinese], limit);
};

export const suggestLatinQuestions = (pages: readonly Page[], limit = USUAL_COUNT): readonly string[] =>
  answerable(pages, mineLatinTerms(...sampleOf(pages)), limit);

function answerable(pages: readonly Page[], terms: readonly string[], limit: number): readonly string[] {
  const used = new Map<string, string>();
  for (const term of terms) {
    if (used.size >= limit) break;
    if (!isName(term) || [...used.keys()].some((other) => other.includes(term) || term.includes(other))) continue;
    const question = HAN_RE.test(term) ? t('什么是{term}？', { term }) : `What is ${term}?`;
    if (decide(pages, question).allowed) used.set(term, question);
  }
  return [...used.values()];
}

/** A few words, each of which says something: a piece of a sentence is no subject. */
function isName(term: string): boolean {
  const words = tokenize(term);
  return (
    words.length <= MAX_WORDS &&
    contentTokens(term).length === words.length &&
    !words.some((word) => STOP_TERMS.has(word))
  );
}

/** Pages from all over the documents, and on how few and how many of them a term must stand to say something. */
function sampleOf(pages: readonly Page[]): [sample: readonly Page[], fewest: number, most: number] {
  const step = Math.max(1, Math.floor(pages.length / MAX_SAMPLE));
  const sample = pages.filter((_, position) => position % step === 0).slice(0, MAX_SAMPLE);
  const { length } = sample;
  if (length <= SMALL_SAMPLE) return [sample, 1, length];
  return [sample, Math.max(2, Math.floor(0.03 * length)), 0.5 * length];
}

/** Pieces of text that stand on many pages, the most telling first. */
export function mineChineseTerms(sample: readonly Page[], fewest: number, most: number): readonly string[] {
  const runs = sample.map(({ text }) => text.slice(0, MAX_CHARS).match(HAN_RUN_RE) ?? []);
  const isWhole = (term: string) => !EDGE_CHARS.has(term.charAt(0)) && !EDGE_CHARS.has(term.charAt(term.length - 1));
  const terms = new Map<string, number>();
  let shorter = countPieces(runs, SHORTEST_TERM, () => true);
  for (let length = SHORTEST_TERM; length <= LONGEST_TERM && shorter.size > 0; length++) {
    // A longer term stands on no more pages than its pieces, and what stands on too few makes nothing a fragment.
    const isFrequent = (term: string) => (shorter.get(term) ?? 0) >= FRAGMENT_SHARE * fewest;
    const longer =
      length === LONGEST_TERM
        ? new Map<string, number>()
        : countPieces(runs, length + 1, (term) => isFrequent(term.slice(0, -1)) && isFrequent(term.slice(1)));
    const fragments = new Set<string>();
    for (const [term, count] of longer) {
      for (const piece of [term.slice(0, -1), term.slice(1)]) {
        if (count >= FRAGMENT_SHARE * (shorter.get(piece) ?? 0)) fragments.add(piece);
      }
    }
    for (const [term, count] of shorter) {
      const isTelling = count >= fewest && count <= most && !STOP_TERMS.has(term);
      if (isTelling && isWhole(term) && !fragments.has(term)) terms.set(term, count);
    }
    shorter = longer;
  }
  return mostTelling(terms);
}

/** On how many pages each piece of this length stands. */
function countPieces(
  pages: readonly (readonly string[])[],
  length: number,
  isWanted: (piece: string) => boolean,
): Map<string, number> {
  const counts = new Map<string, number>();
  for (const runs of pages) {
    const pieces = new Set<string>();
    for (const run of runs) {
      for (let at = 0; at + length <= run.length; at++) {
        const piece = run.slice(at, at + length);
        if (isWanted(piece)) pieces.add(piece);
      }
    }
    for (const piece of pieces) counts.set(piece, (counts.get(piece) ?? 0) + 1);
  }
  return counts;
}

/** Names of things, as English capitalises them. */
export function mineLatinTerms(sample: readonly Page[], fewest: number, most: number): readonly string[] {
  const counts = new Map<string, number>();
  for (const { text } of sample) {
    const phrases = (text.slice(0, MAX_CHARS).match(LATIN_TERM_RE) ?? []).map((phrase) => phrase.replace(/\s+/g, ' '));
    for (const phrase of new Set(phrases)) {
      if (!LATIN_STOP.has(phrase.toLowerCase())) counts.set(phrase, (counts.get(phrase) ?? 0) + 1);
    }
  }
  return mostTelling(new Map([...counts].filter(([, count]) => count >= fewest && count <= most)));
}

const mostTelling = (terms: ReadonlyMap<string, number>): readonly string[] =>
  [...terms]
    .toSorted(([one, count], [other, otherCount]) => otherCount * other.length - count * one.length)
    .map(([term]) => term);

type ProbeLanguage = 'zh' | 'en' | 'ar';

const PROBES: Readonly<Record<ProbeLanguage, readonly string[]>> = {
  zh: ['今天的股市行情怎么样？', '明天本地天气如何？', '最近的机票价格是多少？'],
  en: ["What is today's stock market price?", "What is tomorrow's local weather?", 'What is the current airfare?'],
  ar: ['ما هو سعر سوق الأسهم اليوم؟', 'كيف سيكون طقس اليوم؟', 'كم سعر تذاكر الطيران حاليًا؟'],
};

/** Shows people that nothing is made up. Nothing when the pages speak of all such subjects. */
export function pickOutOfScopeQuestion(pages: readonly Page[], language: ProbeLanguage = 'zh'): string | undefined {
  const probes = [...PROBES[language], ...PROBES[language === 'zh' ? 'en' : 'zh']];
  return probes.find((question) => {
    const decision = decide(pages, question);
    return !decision.allowed && decision.reason === 'no_evidence';
  });
}
