// The passages of a graph's documents, ready to be searched: by their words, and by their vectors where there are any. It
// lives in a thread of its own: thousands of documents take seconds to read.

import { weightOf } from '../../../base/textAnalysis/keywords.ts';
import { readDocumentVectors } from '../graphs/vectors.ts';
import { mayHold, pairsIn, placesOf } from './letterPairs.ts';

/** What has changed since the last question. */
export interface PassageNews {
  /** Another graph, or another embedder: everything before is forgotten. */
  readonly graph: string;
  readonly graphFolder: string;
  /** The length of its vectors. */
  readonly dim: number;
  readonly built: readonly { readonly docId: string; readonly hasVectors: boolean }[];
  readonly gone: readonly string[];
}

export interface PassageQuestion {
  /** In lower case. */
  readonly terms: readonly string[];
  readonly vector?: Float32Array | undefined;
  readonly most: number;
}

export interface Passage {
  readonly docId: string;
  readonly chunkIndex: number;
  readonly text: string;
  /** What they are sorted by, from 0 to 1. */
  readonly score: number;
  readonly vectorScore: number;
  readonly keywordScore: number;
}

interface Indexed {
  readonly index: number;
  readonly text: string;
  readonly searched: string;
  readonly pairs: Uint32Array;
  readonly vector: Float32Array | undefined;
  readonly length: number;
}

/** Vectors find the same meaning in other words; the words themselves are surer. */
const VECTOR_SHARE = 0.4;
export const hybridScore = (vectorScore: number, keywordScore: number): number =>
  VECTOR_SHARE * Math.max(0, vectorScore) + (1 - VECTOR_SHARE) * keywordScore;

export class Passages {
  #graph = '';
  readonly #documents = new Map<string, readonly Indexed[]>();

  /** A document whose files are missing or don't belong together has no passages. */
  learn({ graph, graphFolder, dim, built, gone }: PassageNews): void {
    if (graph !== this.#graph) this.#documents.clear();
    this.#graph = graph;
    for (const docId of gone) this.#documents.delete(docId);
    for (const { docId, hasVectors } of built) {
      const { chunks = [], vectors = [] } = readDocumentVectors(graphFolder, docId, hasVectors ? dim : undefined) ?? {};
      const indexed = chunks.map(({ i, text }, at) => {
        const vector = vectors[at];
        const lower = text.toLowerCase();
        const searched = lower === text ? text : lower;
        const length = vector ? lengthOf(vector) : 0;
        return { index: i, text, searched, pairs: pairsIn(searched), vector, length };
      });
      this.#documents.set(docId, indexed);
    }
  }

  /** The best ones, best first. */
  find({ terms, vector, most }: PassageQuestion): readonly Passage[] {
    const keywordScoreOf = keywordScores(terms);
    const vectorScoreOf = vector && closenessTo(vector);
    const best: Passage[] = [];
    let worst = 0;
    for (const [docId, passages] of this.#documents) {
      for (const passage of passages) {
        const keywordScore = keywordScoreOf(passage);
        const isCompared = vectorScoreOf && passage.vector?.length === vector.length;
        if (isCompared && hybridScore(1, keywordScore) <= worst) continue;
        const vectorScore = isCompared ? vectorScoreOf(passage) : 0;
        const score = isCompared ? hybridScore(vectorScore, keywordScore) : keywordScore;
        if (score <= worst) continue;
        const { index: chunkIndex, text } = passage;
        const place = best.findLastIndex((one) => one.score >= score) + 1;
        best.splice(place, 0, { docId, chunkIndex, text, score, vectorScore, keywordScore });
        if (best.length > most) best.pop();
        if (best.length === most) worst = best.at(-1)?.score ?? 0;
      }
    }
    return best;
  }
}

/** How much of the terms a passage has, from 0 to 1. */
function keywordScores(terms: readonly string[]): (passage: Indexed) => number {
  const sought = terms.map((term) => ({ term, weight: weightOf(term), places: placesOf(term) }));
  const total = sought.reduce((sum, { weight }) => sum + weight, 0);
  return ({ pairs, searched }) => {
    let found = 0;
    for (const { term, weight, places } of sought) {
      if (mayHold(pairs, places) && searched.includes(term)) found += weight;
    }
    return total === 0 ? 0 : found / total;
  };
}

const lengthOf = (vector: Float32Array): number => Math.sqrt(vector.reduce((sum, value) => sum + value * value, 0));

/** The cosine to this vector. Those of short questions are almost empty: only what stands in them is looked at. */
function closenessTo(asked: Float32Array): (passage: Indexed) => number {
  const places = Int32Array.from(asked.keys()).filter((at) => asked[at] !== 0);
  const length = lengthOf(asked);
  return ({ vector, length: own }) => {
    if (!vector || own === 0 || length === 0) return 0;
    let product = 0;
    for (const at of places) product += (asked[at] ?? 0) * (vector[at] ?? 0);
    return product / (own * length);
  };
}
