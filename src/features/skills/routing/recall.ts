// Finds the skills that fit a request, by their words alone: no model, no file, a few milliseconds for thousands of them.

import { localEmbed } from '../../../base/textAnalysis/embedding.ts';
import type { RoutingDoc } from './metadata.ts';
import { type RoutingIndex, VECTOR_DIMENSIONS } from './searchIndex.ts';
import { bestOverlap, type Overlap, routingTerms, scenarioGrams } from './searchTerms.ts';

/** Below this, nothing is recommended unless a model chose it. */
export const PICK_MIN_SCORE = 0.28;
export const QUERY_MAX_CHARS = 500;
/**
 * Used when the caller gives no topK.
 */
const USUAL_TOP = 10;
/**
 * How soon repeating a word stops helping: the gain per word nears rarity * 2.2 and never reaches
 * it.
 */
const SATURATION = 1.2;
/**
 * At 0 the length of a doc wouldn't matter, at 1 it would count in full.
 */
const LENGTH_INFLUENCE = 0.75;
/**
 * The other 0.4 of the base comes from the likeness of the vectors.
 */
const WORDS_SHARE = 0.6;
/**
 * How many of the best bases go on to triggers and penalties. A skill behind them isn't lifted by
 * its triggers, however well they fit.
 */
const CANDIDATES = 60;
const TRIGGER_WEIGHT = 0.3;
/**
 * Weaker trigger matches add no bonus, though they are still reported as triggerHit and
 * matchedTrigger.
 */
const TRIGGER_MIN_COVERAGE = 0.34;
const NOT_FOR_MIN_OVERLAP = 0.5;
const NOT_FOR_PENALTY = 0.3;

/** Greetings, thanks and nods, and nothing else. */
export const SMALL_TALK_RE = new RegExp(
  `^(?:${[
    ...['你好', '您好', '嗨', '哈喽', '哈啰', 'hello', 'hi', 'hey', '在吗', '在不在', '谢谢', '多谢', '感谢', '谢啦'],
    ...['thanks', 'thankyou', 'thx', '好的', '好滴', '好', '行', '嗯', '哦', 'okay', 'ok', '收到', '明白', '了解'],
    ...['知道了', '早上好', '早安', '中午好', '下午好', '晚上好', '晚安', '再见', '拜拜', 'bye', '辛苦了', '继续'],
    ...['接着来', '没事了', '不用了'],
  ].join('|')})+[啊呀哈啦了哦呢吧你您么吗]*$`,
  'i',
);

export interface SkillRecallHit {
  readonly doc: RoutingDoc;
  readonly score: number;
  /** Before bonus and penalty. */
  readonly base: number;
  /** How much of the best trigger the request holds, from 0 to 1. */
  readonly triggerHit: number;
  /**
   * The strongest overlap with one of the notFor phrases, reported even when it is too weak for
   * the penalty.
   */
  readonly notForHit: number;
  /** The skill says that it isn't for this. */
  readonly penalized: boolean;
  readonly matchedTrigger?: string;
  readonly matchedNotFor?: string;
}

export interface RecallOptions {
  readonly topK?: number;
  /**
   * Asked before the candidates are cut, so excluded skills take no places from others.
   */
  readonly exclude?: (doc: RoutingDoc) => boolean;
}

/** Best first. */
export function recallSkills(index: RoutingIndex, query: string, options: RecallOptions = {}): SkillRecallHit[] {
  const { topK = USUAL_TOP, exclude } = options;
  const { docs } = index;
  const request = query.slice(0, QUERY_MAX_CHARS);
  const terms = weightedTerms(index, request);
  // Also keeps bestTrigger from taking the maximum of no weights, which would be -Infinity.
  if (terms.size === 0 || docs.length === 0) return [];
  const bases = baseScores(index, request, terms);
  // The place in the index travels along as `at`, because sorting loses it and triggerTerms is
  // read by it.
  const candidates = docs
    .map((doc, at) => ({ doc, at, base: bases[at] ?? 0 }))
    .filter(({ doc, base }) => base > 0 && !exclude?.(doc))
    .sort((one, other) => other.base - one.base)
    .slice(0, Math.max(CANDIDATES, topK));
  const grams = scenarioGrams(request);
  // Bonus and penalty can change the order of the bases, so the hits are sorted again before the
  // cut to topK.
  return candidates
    .map(({ at, ...candidate }) => {
      const trigger = bestTrigger(candidate.doc.triggers, index.triggerTerms[at] ?? [], terms);
      return scored(candidate, trigger, grams);
    })
    .sort((one, other) => other.score - one.score || one.doc.key.localeCompare(other.doc.key))
    .slice(0, topK);
}

/** The request's words, each with how rare it is among the skills. */
function weightedTerms({ docs, postings }: RoutingIndex, request: string): ReadonlyMap<string, number> {
  // Among 100 skills, a word that one holds weighs ln(1 + 99.5 / 1.5), about 4.2, and one that 50
  // hold about 0.69. A word that none holds weighs most, about 5.3: it adds nothing to any score
  // but raises the total they are divided by.
  const rarity = (term: string) => {
    const holders = postings.get(term)?.at.length ?? 0;
    return Math.log(1 + (docs.length - holders + 0.5) / (holders + 0.5));
  };
  return new Map([...new Set(routingTerms(request))].map((term) => [term, rarity(term)]));
}

/**
 * BM25 over the postings, divided by its upper bound so that it stays below 1 and can be mixed
 * with the cosine.
 */
function baseScores(index: RoutingIndex, request: string, terms: ReadonlyMap<string, number>): Float64Array {
  const { docs, postings, docLen, avgLen, vecs } = index;
  const scores = new Float64Array(docs.length);
  let total = 0;
  for (const [term, rarity] of terms) {
    total += rarity;
    const holders = postings.get(term);
    for (const [place, at] of holders?.at.entries() ?? []) {
      const frequency = holders?.frequency[place] ?? 0;
      // 1 for a doc of average length, 1.75 for one twice as long, whose words then gain less.
      const length = 1 - LENGTH_INFLUENCE + (LENGTH_INFLUENCE * (docLen[at] ?? 0)) / avgLen;
      // At average length, one occurrence gains 1 * rarity and three gain 6.6 / 4.2, about 1.57 *
      // rarity.
      const gain = (rarity * frequency * (SATURATION + 1)) / (frequency + SATURATION * length);
      scores[at] = (scores[at] ?? 0) + gain;
    }
  }
  const best = total * (SATURATION + 1);
  const vector = localEmbed(request, VECTOR_DIMENSIONS);
  return scores.map((score, at) => {
    // Opposite vectors count as unrelated, so likeness never lowers the score of the words.
    const likeness = Math.max(0, product(vector, vecs[at]));
    return WORDS_SHARE * (best > 0 ? score / best : 0) + (1 - WORDS_SHARE) * likeness;
  });
}

/** The cosine: both have the length 1. */
function product(one: Float32Array, other: Float32Array | undefined): number {
  let sum = 0;
  if (other) for (let at = 0; at < one.length; at++) sum += (one[at] ?? 0) * (other[at] ?? 0);
  return sum;
}

function scored(
  { doc, base }: Pick<SkillRecallHit, 'doc' | 'base'>,
  trigger: Overlap,
  grams: ReadonlySet<string>,
): SkillRecallHit {
  const notFor = bestOverlap(grams, doc.notFor);
  // A request that fits a trigger as well as it fits a notFor phrase isn't penalized: the
  // exclusion must be the stronger match.
  const penalized = notFor.overlap >= NOT_FOR_MIN_OVERLAP && notFor.overlap > bestOverlap(grams, doc.triggers).overlap;
  // A base of 0.4 with half a trigger held becomes 0.4 + 0.3 * 0.5 = 0.55, or 0.165 when
  // penalized.
  const bonus = trigger.overlap >= TRIGGER_MIN_COVERAGE ? TRIGGER_WEIGHT * trigger.overlap : 0;
  return {
    doc,
    score: (base + bonus) * (penalized ? NOT_FOR_PENALTY : 1),
    base,
    triggerHit: trigger.overlap,
    notForHit: notFor.overlap,
    penalized,
    ...(trigger.phrase !== undefined && { matchedTrigger: trigger.phrase }),
    ...(notFor.phrase !== undefined && { matchedNotFor: notFor.phrase }),
  };
}

/** How much of a trigger the request holds, where rare words count for more. */
function bestTrigger(
  triggers: readonly string[],
  termsOf: readonly (readonly string[])[],
  asked: ReadonlyMap<string, number>,
): Overlap {
  let best: Overlap = { overlap: 0 };
  // Trigger words that the request lacks have no weight in `asked`, so each counts as much as the
  // rarest word asked. A trigger with many missing words thus gets a low share.
  const usual = Math.max(...asked.values());
  for (const [at, phrase] of triggers.entries()) {
    let held = 0;
    let total = 0;
    for (const term of termsOf[at] ?? []) {
      const weight = asked.get(term);
      held += weight ?? 0;
      total += weight ?? usual;
    }
    const overlap = total > 0 ? held / total : 0;
    // The first of equal triggers stays, and without any shared word there is no phrase.
    if (overlap > best.overlap) best = { overlap, phrase };
  }
  return best;
}

export const normalizeRoutingQuery = (query: string): string =>
  query.replace(/\s+/g, ' ').trim().slice(0, QUERY_MAX_CHARS);

/** Whether a request can call for a skill at all. */
export function isRoutableQuery(query: string): boolean {
  // Spaces and punctuation go first, so "Thank you!" is tested as "Thankyou" and "？！" as an empty
  // text.
  const said = query.slice(0, QUERY_MAX_CHARS).replace(/[^\p{L}\p{N}]+/gu, '');
  return said.length > 1 && !SMALL_TALK_RE.test(said);
}
