// What became of each document in a graph. A build counts from the moment when its state is written.

import { rm } from 'node:fs/promises';
import { renameWithRetrySync } from '../../../base/files/atomicWrite.ts';
import { type Loose, list, number, present, text } from '../../../base/loose.ts';
import type { EmbedderSpec } from '../../../bridge/requests/knowledge.ts';
import type { KnowledgeFolder } from '../folder.ts';
import { embedderFingerprint } from '../library/embedderSpec.ts';
import type { Layout } from '../library/indexFile.ts';
import type { DocumentRecord } from '../library/library.ts';
import { type NewFact, withFactsOf, withoutDocument } from './facts.ts';
import { chunkFile, STAGED, vectorFile } from './vectors.ts';

export interface DocumentState {
  /** 0 for a document whose first build failed. */
  readonly builtAt: number;
  /** Of the content that was read. */
  readonly hash: string;
  /** The fingerprint of the embedder that made its vectors. */
  readonly embedderId: string;
  readonly chunkCount: number;
  readonly charCount: number;
  /** Best first. */
  readonly keywords: readonly string[];
  readonly factCount: number;
  readonly summary?: string;
  /** A sentence for people. */
  readonly message?: string;
  readonly failed?: true;
}

export interface GraphState {
  readonly version: 1;
  /** By the document's id, in the order of their first builds. */
  readonly docs: ReadonlyMap<string, DocumentState>;
}

export interface Build extends Pick<DocumentState, 'hash' | 'chunkCount' | 'charCount' | 'keywords'> {
  /** What made its vectors, with their length. */
  readonly embedder: EmbedderSpec;
  readonly facts: readonly NewFact[];
  readonly summary?: string | undefined;
  readonly message?: string | undefined;
}

export const graphStateLayout: Layout<GraphState> = {
  records: { docs: (state) => stateOf(state) },
  whole: ({ docs }) => ({ version: 1, docs: (docs as GraphState['docs'] | undefined) ?? new Map() }),
  mode: 0o644,
};

const stateOf = (state: Loose): DocumentState =>
  present({
    builtAt: number(state.builtAt),
    hash: text(state.hash),
    embedderId: text(state.embedderId),
    chunkCount: number(state.chunkCount),
    charCount: number(state.charCount),
    keywords: list(state.keywords).map((term) => text(term)),
    factCount: number(state.factCount),
    summary: text(state.summary) || undefined,
    message: text(state.message) || undefined,
    failed: state.failed === true || undefined,
  }) as DocumentState;

/** Whether the graph knows the document as it is now. */
export function docStateIn(
  folder: KnowledgeFolder,
  graphId: string,
  { id, hash }: DocumentRecord,
): 'none' | 'failed' | 'stale' | 'built' {
  const state = folder.graphState(graphId).docs.get(id);
  if (!state) return 'none';
  if (state.failed) return 'failed';
  const isCurrent = state.hash === hash && state.embedderId === embedderFingerprint(folder.graph(graphId).embedder);
  return isCurrent ? 'built' : 'stale';
}

/** Takes over what `stageDocument` has written. All at once, so that no cancelling comes between. */
export function commitBuild(
  folder: KnowledgeFolder,
  graphId: string,
  docId: string,
  { embedder, facts, hash, chunkCount, charCount, keywords, summary, message }: Build,
): void {
  for (const file of filesOf(folder, graphId, docId)) renameWithRetrySync(file + STAGED, file);
  const { embedder: current } = folder.graph(graphId);
  // Somebody may have chosen another one meanwhile.
  const isCurrent = embedderFingerprint(current) === embedderFingerprint(embedder);
  if (isCurrent && current.dim !== embedder.dim) folder.changeGraph(graphId, { embedder });
  let factCount = 0;
  folder.changeFacts(graphId, (known) => {
    const merged = withFactsOf(docId, known, facts);
    factCount = merged.touched;
    return merged.facts;
  });
  const state = {
    ...{ builtAt: Date.now(), hash, embedderId: embedderFingerprint(embedder) },
    ...{ chunkCount, charCount, keywords, factCount, summary, message },
  };
  folder.changeState(graphId, docId, present(state) as DocumentState);
}

/** An earlier build stays usable: only its message tells of the failure. */
export function markFailed(folder: KnowledgeFolder, graphId: string, docId: string, message: string): void {
  const before = folder.graphState(graphId).docs.get(docId);
  const failed: DocumentState = {
    ...{ builtAt: 0, hash: folder.doc(docId)?.hash ?? '', failed: true },
    embedderId: embedderFingerprint(folder.graph(graphId).embedder),
    ...{ chunkCount: 0, charCount: 0, keywords: [], factCount: 0, message },
  };
  folder.changeState(graphId, docId, before && !before.failed ? { ...before, message } : failed);
}

/** The graph forgets the document, not what people entered or confirmed. */
export async function unbuild(folder: KnowledgeFolder, graphId: string, docId: string): Promise<void> {
  if (folder.graphState(graphId).docs.has(docId)) folder.changeState(graphId, docId, undefined);
  folder.changeFacts(graphId, (facts) => withoutDocument(docId, facts));
  for (const file of filesOf(folder, graphId, docId)) {
    for (const path of [file, file + STAGED]) await rm(path, { force: true }).catch(() => {});
  }
}

const filesOf = (folder: KnowledgeFolder, graphId: string, docId: string): readonly string[] =>
  [chunkFile, vectorFile].map((fileOf) => fileOf(folder.graphFolder(graphId), docId));
