// Finds the destination whose examples are clearly closest to a sentence. It counts common characters and words, the rare
// ones most: no model and no network, a few hundred microseconds. In doubt it finds nothing.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { tokenize } from '../../../base/textAnalysis/words.ts';
import { plainArabic } from '../../../base/texts/plainArabic.ts';
import type { DestinationClass } from '../../../bridge/requests/intentRoutes.ts';
import { DEFAULT_EXAMPLE_FILES } from './examples/index.ts';
import type { RouteGate } from './gate.ts';
import { HAN } from './rules/matchWords.ts';
import { instructionOf, mentionedInPassing, staysHere } from './rules/namedPlace.ts';

export interface ExampleFile {
  readonly class: DestinationClass;
  /** `target`: an employee's id or department, or a solution's path. */
  readonly groups: readonly { readonly target?: string; readonly examples: readonly string[] }[];
}

interface Example {
  readonly classId: DestinationClass;
  readonly target: string;
  readonly text: string;
  readonly vector: Vector;
}

/** By feature; its length is one. */
type Vector = ReadonlyMap<string, number>;

export interface DestinationScore {
  readonly classId: DestinationClass;
  /** Empty when its examples have none. */
  readonly target: string;
  readonly score: number;
  readonly nearest: string;
}

export interface SemanticMatch {
  readonly classId: DestinationClass;
  /** Only when it is clear. */
  readonly targetId?: string;
  /** From 0 to 1. */
  readonly confidence: number;
  /**
   * Distance to the best score of another class, or the whole score where no other class was
   * scored.
   */
  readonly margin: number;
  /** The closest example. */
  readonly evidence: string;
}

export interface MatcherOptions {
  readonly examples?: readonly ExampleFile[];
  readonly minSimilarity?: number;
  readonly minMargin?: number;
  readonly minTargetMargin?: number;
  readonly log?: Log;
}

/**
 * Held against the blend of up to three examples, not against one similarity: a destination with a
 * single example needs about 0.42 there, since 0.75 × 0.42 = 0.315.
 */
export const MIN_SIMILARITY = 0.31;
export const MIN_MARGIN = 0.08;
export const MIN_TARGET_MARGIN = 0.1;

const CJK_RUN = /[\u3400-\u9fff\uf900-\ufaff]+/g;
/**
 * The lone 0 lets through what `featuresOf` puts in place of numbers, so 8 and 12.5 count as the
 * same word.
 */
const WORD = /[\p{L}\p{M}]+(?:['’.-][\p{L}\p{M}]+)*|0/gu;
const NUMBER = /\d+(?:[.,]\d+)*/g;
/** By the kind of a feature: a Chinese word, character or pair of them; a word or pair of words of other languages. */
const KIND_WEIGHT: Readonly<Record<string, number>> = { w: 1.4, c: 0.4, b: 1, e: 1.2, p: 0.8 };
/** The closest example counts most, but one alone may be chance. */
const CLOSEST = [0.75, 0.15, 0.1] as const;
const SHORTEST = { han: 4, other: 10 };

/**
 * Builds its index once, at `warm` or at the first question, and shares it between all later
 * calls. `match` asks `#decide`, which applies the thresholds to the ranking from `scores`. A page
 * or a solution then has further checks to pass: it must be the wish itself, not something named
 * on the way.
 */
export class SemanticMatcher {
  readonly #options: MatcherOptions;
  #index: SemanticIndex | undefined;
  /**
   * Set after a failed build, so that it is neither tried nor logged again.
   */
  #isBroken = false;

  constructor(options: MatcherOptions = {}) {
    this.#options = options;
  }

  /** Ahead of the first question. */
  warm(): void {
    this.#ready();
  }

  match(input: string, gate: RouteGate): SemanticMatch | undefined {
    try {
      const match = this.#decide(input, gate);
      const isJump = (found: SemanticMatch | undefined) => found?.classId === 'page' || found?.classId === 'solution';
      if (!match || !isJump(match)) return match;
      if (staysHere(input)) return undefined;
      const instruction = instructionOf(input);
      // A jump must hold for the bare instruction too. Where that differs from the input it is
      // matched by itself, and if it is too short or leads to no jump, nothing is found. The match
      // returned below is still that of the whole input.
      if (instruction !== input && (isTooShort(instruction) || !isJump(this.#decide(instruction, gate)))) {
        return undefined;
      }
      return mentionedInPassing(input, gate.places).has(match.targetId ?? '') ? undefined : match;
    } catch {
      // Other tiers decide.
      return undefined;
    }
  }

  /** The best first. */
  scores(input: string, gate: RouteGate): readonly DestinationScore[] {
    const index = this.#ready();
    const vector = index?.vectorOf(input);
    if (!index || !vector || vector.size === 0) return [];
    const places = new Set(gate.places.map(({ path }) => path));
    // `single` and `task` need only their class to be allowed; an example of another class needs
    // its target among the gate's places as well.
    const allowed = index.examples.filter(
      ({ classId, target }) =>
        gate.classes.has(classId) && (['single', 'task'].includes(classId) || places.has(target)),
    );
    // The class is part of the key, so that one target under two classes keeps two scores.
    const byTarget = Map.groupBy(allowed, ({ classId, target }) => `${classId} ${target}`);
    return [...byTarget.values()]
      .map((examples) => {
        const alike = examples
          .map((example) => ({ example, similarity: product(vector, example.vector) }))
          .sort((one, other) => other.similarity - one.similarity);
        const { classId = 'single', target = '', text = '' } = alike[0]?.example ?? {};
        // Similarities of 0.8, 0.4 and 0.2 give 0.6 + 0.06 + 0.02 = 0.68. A missing second or
        // third example counts as 0.
        const score = CLOSEST.reduce((sum, weight, at) => sum + weight * (alike[at]?.similarity ?? 0), 0);
        return { classId, target, score, nearest: text };
      })
      .sort(
        (one, other) =>
          other.score - one.score || compare(one.classId, other.classId) || compare(one.target, other.target),
      );
  }

  #decide(input: string, gate: RouteGate): SemanticMatch | undefined {
    const {
      minSimilarity = MIN_SIMILARITY,
      minMargin = MIN_MARGIN,
      minTargetMargin = MIN_TARGET_MARGIN,
    } = this.#options;
    const scores = this.scores(input, gate);
    const [best] = scores;
    if (!best || best.score < minSimilarity) return undefined;
    const { classId, target, score, nearest } = best;
    const margin = score - (scores.find((one) => one.classId !== classId)?.score ?? 0);
    if (margin < minMargin) return undefined;
    const rival = scores.find((one) => one !== best && one.classId === classId);
    // With 0.60 against 0.55 in the same class the gap of 0.05 is under 0.1: the class stands, but
    // the target is left out.
    const isClear = !rival || score - rival.score >= minTargetMargin;
    // A solution is dropped when its target is unclear, whereas the other classes go out without
    // one.
    if (classId === 'solution' && !(isClear && target)) return undefined;
    return {
      classId,
      ...(isClear && target && { targetId: target }),
      confidence: Math.min(score, 1),
      margin,
      evidence: nearest,
    };
  }

  #ready(): SemanticIndex | undefined {
    if (this.#index || this.#isBroken) return this.#index;
    try {
      this.#index = new SemanticIndex(this.#options.examples ?? DEFAULT_EXAMPLE_FILES);
    } catch (error) {
      this.#isBroken = true;
      const reason = { error: messageOf(error) };
      this.#options.log?.warn('intent-router', '[intentRouting] 示例数据不可用，示例相似度层停用', reason);
    }
    return this.#index;
  }
}

class SemanticIndex {
  readonly examples: readonly Example[];
  /** How rare a feature is. */
  readonly #rarity = new Map<string, number>();
  /**
   * The same value as for a feature found in one example only. An unknown word thus lengthens the
   * sentence's vector and lowers its similarity to every example.
   */
  readonly #unseen: number;

  constructor(files: readonly ExampleFile[]) {
    const read = files.flatMap((file) =>
      file.groups.flatMap(({ target = '', examples }) =>
        examples
          .filter((text) => text.trim() !== '')
          .map((text) => ({ classId: file.class, target, text, features: featuresOf(text) })),
      ),
    );
    // `#ready` catches this and switches the matcher off.
    if (read.length === 0) throw new Error('no examples');
    const seen = new Map<string, number>();
    for (const { features } of read) {
      for (const feature of features.keys()) seen.set(feature, (seen.get(feature) ?? 0) + 1);
    }
    // Needs the counts over all examples, hence a pass of its own before any weighing. Of 100
    // examples, a feature in one gets ln 101 ≈ 4.6 and a feature in 50 gets ln 3 ≈ 1.1; one that
    // is in all of them still keeps ln 2.
    for (const [feature, times] of seen) this.#rarity.set(feature, Math.log(1 + read.length / times));
    this.#unseen = Math.log(1 + read.length);
    this.examples = read.map(({ features, ...example }) => ({ ...example, vector: this.#weigh(features) }));
  }

  vectorOf(text: string): Vector {
    return this.#weigh(featuresOf(text));
  }

  #weigh(features: ReadonlyMap<string, number>): Vector {
    const weighed = [...features].map(([feature, times]): [string, number] => {
      const kind = KIND_WEIGHT[feature.slice(0, 1)] ?? 1;
      // Repeats count less and less: twice gives a factor of 1.69, not 2.
      return [feature, (1 + Math.log(times)) * kind * (this.#rarity.get(feature) ?? this.#unseen)];
    });
    const length = Math.hypot(...weighed.map(([, weight]) => weight)) || 1;
    return new Map(weighed.map(([feature, weight]) => [feature, weight / length]));
  }
}

/** How often each stands in the text. */
function featuresOf(text: string): ReadonlyMap<string, number> {
  // NFKC comes first, so that full-width letters and digits are plain ones before the patterns see
  // them.
  const written = plainArabic(text.normalize('NFKC').toLowerCase()).replace(NUMBER, '0');
  const features = new Map<string, number>();
  const add = (feature: string) => features.set(feature, (features.get(feature) ?? 0) + 1);
  for (const word of HAN.test(written) ? tokenize(written) : []) if (HAN.test(word)) add(`w:${word}`);
  for (const [run] of written.matchAll(CJK_RUN)) {
    for (const [at, character] of [...run].entries()) {
      add(`c:${character}`);
      // `CJK_RUN` takes no surrogate pairs, so a character's place in the array is also its place
      // in the string. 合同 gives c:合, c:同 and b:合同.
      if (at > 0) add(`b:${run.slice(at - 1, at + 1)}`);
    }
  }
  // The blank for each Chinese run keeps the words on either side of it apart.
  const words = [...written.replace(CJK_RUN, ' ').matchAll(WORD)].map(([word]) => stem(word));
  for (const [at, word] of words.entries()) {
    add(`e:${word}`);
    if (at > 0) add(`p:${words[at - 1]} ${word}`);
  }
  return features;
}

/** Without the endings of English and Malay, and the articles and conjunctions that Arabic writes in one with the word. */
function stem(word: string): string {
  if (/^[\u0600-\u06ff]/.test(word)) {
    // The article goes only where at least two characters stay behind it.
    const bare = word.replace(/^(?:[وفب]?ال|لل)(?=..)/, '');
    return bare.length > 4 ? bare.replace(/(?:ات|ها|نا|ه)$/, '') : bare;
  }
  if (word.length < 5 || /[^a-z]/.test(word)) return word;
  // One ending at most is cut: contracts becomes contract and so meets the singular.
  return word.replace(/(?:ing|ed|ies|es|s|kan|nya)$/, '');
}

/**
 * Both vectors have length one and no negative weights, so the sum is their cosine, from 0 for
 * nothing in common to 1 for the same features in the same proportions.
 */
function product(one: Vector, other: Vector): number {
  let sum = 0;
  for (const [feature, weight] of one) sum += weight * (other.get(feature) ?? 0);
  return sum;
}

const compare = (one: string, other: string) => (one < other ? -1 : Number(one > other));

const isTooShort = (text: string) => text.trim().length < (HAN.test(text) ? SHORTEST.han : SHORTEST.other);
