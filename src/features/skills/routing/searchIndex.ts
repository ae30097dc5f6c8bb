// An index of skills in memory: which words each has, and a vector that lies near those of similar texts.

import { setImmediate } from 'node:timers/promises';
import { localEmbed } from '../../../base/textAnalysis/embedding.ts';
import type { RoutingDoc } from './metadata.ts';
import { termsOfEach } from './searchTerms.ts';

export const VECTOR_DIMENSIONS = 256;
const NAME_WEIGHT = 3;
const TAG_WEIGHT = 2;
const TEXT_WEIGHT = 1;
/** Longer, and a reply that streams meanwhile would stutter. */
const AT_A_STRETCH_MS = 5;

/** The skills that have a word. Two lists of numbers instead of one of pairs: there are hundreds of thousands of them. */
export interface Postings {
  /** The skills' positions in the index. */
  readonly at: readonly number[];
  /** How often each has the word, weighted. */
  readonly frequency: readonly number[];
}

export interface RoutingIndex {
  readonly docs: readonly RoutingDoc[];
  readonly postings: ReadonlyMap<string, Postings>;
  /** The weighted number of each one's words. */
  readonly docLen: Float32Array;
  readonly avgLen: number;
  readonly vecs: readonly Float32Array[];
  /** The words of each skill's triggers. */
  readonly triggerTerms: readonly (readonly (readonly string[])[])[];
}

export interface IndexBuilder {
  readonly add: (doc: RoutingDoc) => void;
  readonly size: number;
  readonly finish: () => RoutingIndex;
}

export function createIndexBuilder(): IndexBuilder {
  const docs: RoutingDoc[] = [];
  const postings = new Map<string, { readonly at: number[]; readonly frequency: number[] }>();
  const lengths: number[] = [];
  const vecs: Float32Array[] = [];
  const triggerTerms: string[][][] = [];
  /** Thousands of triggers share their words. */
  const words = new Map<string, string>();
  const shared = (word: string) => {
    const known = words.get(word);
    if (known === undefined) words.set(word, word);
    return known ?? word;
  };
  return {
    add(doc) {
      const { name, title, triggers, tags, summary, description, categoryPath } = doc;
      const names = [title, name.replace(/[-_]+/g, ' ')].join('\n');
      const texts = [summary, description, ...categoryPath].join('\n');
      const [ofNames = [], ofTags = [], ofTexts = [], ...ofTriggers] = termsOfEach([
        ...[names, tags.join('\n'), texts],
        ...triggers,
      ]);
      const fields = [
        [[...ofNames, ...ofTriggers.flat()], NAME_WEIGHT],
        [ofTags, TAG_WEIGHT],
        [ofTexts, TEXT_WEIGHT],
      ] as const;
      const frequencies = new Map<string, number>();
      let length = 0;
      for (const [terms, weight] of fields) {
        for (const term of terms) {
          frequencies.set(term, (frequencies.get(term) ?? 0) + weight);
          length += weight;
        }
      }
      for (const [term, frequency] of frequencies) {
        const known = postings.get(term) ?? { at: [], frequency: [] };
        if (known.at.length === 0) postings.set(term, known);
        known.at.push(docs.length);
        known.frequency.push(frequency);
      }
      docs.push(doc);
      lengths.push(length);
      triggerTerms.push(ofTriggers.map((terms) => [...new Set(terms.map(shared))]));
      const all = [title, ...triggers, summary, description, tags.join(' ')].join('\n');
      vecs.push(localEmbed(all, VECTOR_DIMENSIONS));
    },
    get size() {
      return docs.length;
    },
    finish() {
      const total = lengths.reduce((sum, length) => sum + length, 0);
      const avgLen = total / docs.length || 1;
      return { docs, postings, docLen: Float32Array.from(lengths), avgLen, vecs, triggerTerms };
    },
  };
}

/** For thousands of skills this takes seconds; whatever else the application has to do goes on meanwhile. */
export async function buildIndexInSteps(docs: Iterable<RoutingDoc>): Promise<RoutingIndex> {
  const builder = createIndexBuilder();
  let since = performance.now();
  for (const doc of docs) {
    builder.add(doc);
    if (performance.now() - since < AT_A_STRETCH_MS) continue;
    await setImmediate();
    since = performance.now();
  }
  return builder.finish();
}
