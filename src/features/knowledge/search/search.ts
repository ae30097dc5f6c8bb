// Finds the passages of the company's papers that speak of a question, by words and by meaning.

import { CallThread } from '../../../base/callThread.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { LOCAL_EMBEDDER_DIM, LOCAL_EMBEDDER_ID, localEmbed } from '../../../base/textAnalysis/embedding.ts';
import { extractKeywords } from '../../../base/textAnalysis/keywords.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import { workQueue } from '../../../base/workQueue.ts';
import type { KnowledgeHit, KnowledgeSearchResult } from '../../../bridge/requests/knowledge.ts';
import type { RemoteEmbedders } from '../embedders.ts';
import type { DocumentState, GraphState } from '../graphs/builds.ts';
import { embedderFingerprint } from '../library/embedderSpec.ts';
import type { GraphRecord } from '../library/library.ts';
import type { KnowledgeReading } from '../reading.ts';
import type { Passages } from './passages.ts';

const MOST_HITS = 50;
/** A long message speaks of many things: its best words say what it is about. */
const MOST_TERMS = 12;
const MAX_REASON = 120;

/**
 * Single characters are dropped after the best twelve are chosen, so fewer terms may remain, or
 * none. Without terms every passage has a keyword score of 0.
 */
export const queryTerms = (text: string): readonly string[] =>
  extractKeywords(text, MOST_TERMS).flatMap(({ term }) => (term.length > 1 ? term : []));

/**
 * Stands between the callers and the thread that holds the passages. Before each question it works
 * out what has changed in the graph since the last one and sends just that. The thread holds one
 * graph at a time, so asking about another one makes it read that one from the start.
 */
export class PassageSearch implements Disposable {
  readonly #embedQuery: RemoteEmbedders['embedQuery'];
  readonly #thread = new CallThread<Passages>(new URL('./passageWorker.ts', import.meta.url));
  /** What the thread has of which graph. */
  #known: { readonly name: string; readonly docs: GraphState['docs'] } | undefined;
  /**
   * News is the difference to #known. Two runs at once would both compare with the same state and
   * could mix two graphs in the thread.
   */
  readonly #oneAtATime = workQueue();

  constructor(embedQuery: RemoteEmbedders['embedQuery']) {
    this.#embedQuery = embedQuery;
  }

  [Symbol.dispose](): void {
    this.#thread.stop();
  }

  /** Reads a graph's passages ahead, so that the first question needn't wait for that. */
  prepare(reading: KnowledgeReading, graphId: string): Promise<void> {
    return this.#inTurn(() => this.#tellNews(reading, reading.graph(graphId)));
  }

  async searchGraph(
    reading: KnowledgeReading,
    graphId: string,
    query: string,
    most: number,
  ): Promise<KnowledgeSearchResult> {
    const graph = reading.graph(graphId);
    const { docs } = reading.graphState(graph.id);
    // Nothing to find, so neither the embedder nor the thread is troubled.
    if (!isAnyBuilt(docs)) return { hits: [] };
    // Done before joining the queue, so a slow embedder holds up only its own question.
    const { vector, degraded } = await this.#vectorOf(graph, query);
    // Keeps the number between 1 and 50: 0 becomes 1, 200 becomes 50.
    const question = { terms: queryTerms(query), vector, most: Math.max(1, Math.min(MOST_HITS, most)) };
    // News and question share one turn. Otherwise a search in another graph could come between
    // them and the answer would be from its passages.
    const passages = await this.#inTurn(async () => {
      await this.#tellNews(reading, graph);
      return this.#thread.ask(undefined, 'find', question);
    });
    // A failed embedder is reported first. Outdated papers matter only when there is a vector they
    // could have been compared with.
    const reason = degraded ?? (vector && isAnyOutdated(docs, graph) ? outdated() : undefined);
    // A paper may have left the library while its passages are still known. Its hits are dropped,
    // so there can be fewer than asked for.
    const hits = passages.flatMap((passage): KnowledgeHit[] => {
      const doc = reading.doc(passage.docId);
      return doc ? [{ ...passage, docName: doc.name }] : [];
    });
    return { hits, ...(reason && { degraded: reason }) };
  }

  async #vectorOf(
    { embedder }: GraphRecord,
    query: string,
  ): Promise<{ readonly vector?: Float32Array; readonly degraded?: string }> {
    // An embedder without a length of its own, 0, gets the default one, as in #tellNews. Both must
    // agree, because passages are compared only with vectors of the same length.
    if (embedder.id === LOCAL_EMBEDDER_ID) return { vector: localEmbed(query, embedder.dim || LOCAL_EMBEDDER_DIM) };
    try {
      return { vector: Float32Array.from(await this.#embedQuery(embedder, query)) };
    } catch (error) {
      const m = headOf(messageOf(error), MAX_REASON);
      return { degraded: t('向量模型暂时不可用（{m}），本次只按关键词检索', { m }) };
    }
  }

  async #tellNews(reading: KnowledgeReading, graph: GraphRecord): Promise<void> {
    const { docs } = reading.graphState(graph.id);
    const dim = graph.embedder.dim || LOCAL_EMBEDDER_DIM;
    const graphFolder = reading.graphFolder(graph.id);
    // The embedder is part of the name, so choosing another one counts as another graph and all
    // its papers are learned again.
    const name = [graphFolder, embedderFingerprint(graph.embedder), dim].join('\n');
    const before = this.#known?.name === name ? this.#known.docs : undefined;
    // States are compared by identity here and below. This relies on each change giving a new map
    // and a new state; one changed in place would go unnoticed.
    if (docs === before || (!before && !isAnyBuilt(docs))) return;
    const built: { docId: string; hasVectors: boolean }[] = [];
    // A paper that was read anew has a new state.
    for (const [docId, state] of docs) {
      if (state.builtAt > 0 && before?.get(docId) !== state) built.push({ docId, hasVectors: isCurrent(state, graph) });
    }
    // Papers that were there before and are now missing or no longer built.
    const gone = [...(before?.keys() ?? [])].filter((docId) => !docs.get(docId)?.builtAt);
    await this.#thread.ask(undefined, 'learn', { graph: name, graphFolder, dim, built, gone });
    // Set only after the thread has answered, so #known never runs ahead of what it has learned.
    this.#known = { name, docs };
  }

  /** One question after the other. A failure ends the thread, and the next one begins anew. */
  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#oneAtATime(() =>
      work().catch((error) => {
        // With nothing known, the next news lists all built papers instead of a difference to what
        // the failed thread had. The error still reaches the caller.
        this.#known = undefined;
        throw error;
      }),
    );
  }
}

const outdated = (): string => t('部分文档的向量模型已更换，重新形成图谱前只按关键词检索');

/**
 * Vectors of different embedders can't be compared, so a paper's own count only while its
 * fingerprint is that of the graph.
 */
const isCurrent = ({ embedderId }: DocumentState, { embedder }: GraphRecord): boolean =>
  embedderId === embedderFingerprint(embedder);

const isAnyBuilt = (docs: GraphState['docs']): boolean => docs.values().some(({ builtAt }) => builtAt > 0);
const isAnyOutdated = (docs: GraphState['docs'], graph: GraphRecord): boolean =>
  docs.values().some((state) => state.builtAt > 0 && !isCurrent(state, graph));
