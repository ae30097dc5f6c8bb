// Turns text into a vector without any model: texts that share words, or parts of words, lie close to each other.
// The same text always gives the same vector. Vectors are kept on disk, so a change here needs a new id.

import { STOP } from './stopWords.ts';
import { CJK_RUN_RE, contentTokens } from './words.ts';

export const LOCAL_EMBEDDER_ID = 'local-hash-v1';
export const LOCAL_EMBEDDER_DIM = 512;

const WORD_WEIGHT = 1.5;
/** Long enough to be a stem, short enough to be in all of a word's forms; Arabic roots have three letters. */
const partLength = (word: string): number => (/[\u0600-\u06FF]/.test(word) ? 3 : 4);
/** Vowel signs and stretched letters, which Arabic writes or leaves out. */
const ARABIC_DECORATION_RE = /[\u0640\u064B-\u065F\u0670]/g;

export function localEmbed(text: string, dim: number = LOCAL_EMBEDDER_DIM): Float32Array {
  const vector = new Float32Array(dim);
  for (const [feature, count] of vectorFeatures(text)) {
    const hash = fnv1a(feature);
    const weight = (feature.startsWith('w:') ? WORD_WEIGHT : 1) * (1 + Math.log(count));
    const bucket = hash % dim;
    vector[bucket] = (vector[bucket] ?? 0) + (hash >>> 31 === 1 ? -weight : weight);
  }
  return normalized(vector);
}

/** From -1 to 1; 0 when one of them is empty or their lengths differ. */
export function cosine(one: ArrayLike<number>, other: ArrayLike<number>): number {
  if (one.length !== other.length) return 0;
  let product = 0;
  let oneSquared = 0;
  let otherSquared = 0;
  for (let at = 0; at < one.length; at++) {
    const [a = 0, b = 0] = [one[at], other[at]];
    product += a * b;
    oneSquared += a * a;
    otherSquared += b * b;
  }
  return product === 0 ? 0 : product / Math.sqrt(oneSquared * otherSquared);
}

/** How often each word occurs (`w:`), each pair of neighbouring Chinese characters and each part of a longer word (`p:`). */
function vectorFeatures(text: string): ReadonlyMap<string, number> {
  const plain = text.normalize('NFKC').replace(ARABIC_DECORATION_RE, '');
  const counts = new Map<string, number>();
  const count = (feature: string) => counts.set(feature, (counts.get(feature) ?? 0) + 1);
  for (const word of contentTokens(plain)) {
    count(`w:${word}`);
    if (word.search(CJK_RUN_RE) >= 0) continue;
    const length = partLength(word);
    for (let at = 0; at <= word.length - length; at++) count(`p:${word.slice(at, at + length)}`);
  }
  for (const [run] of plain.matchAll(CJK_RUN_RE)) {
    for (let at = 0; at < run.length - 1; at++) {
      if (!STOP.has(run.charAt(at)) && !STOP.has(run.charAt(at + 1))) count(`p:${run.slice(at, at + 2)}`);
    }
  }
  return counts;
}

/** Over the two bytes of each character. */
function fnv1a(text: string): number {
  let hash = 2166136261;
  for (let at = 0; at < text.length; at++) {
    const character = text.charCodeAt(at);
    hash = Math.imul(hash ^ (character & 0xff), 16777619);
    hash = Math.imul(hash ^ (character >>> 8), 16777619);
  }
  return hash >>> 0;
}

function normalized(vector: Float32Array): Float32Array {
  const length = Math.hypot(...vector);
  return length === 0 ? vector : vector.map((value) => value / length);
}
