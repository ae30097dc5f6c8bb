// What search and turns read of the knowledge base. `KnowledgeBaseStore` is what they get.

import type { DocumentState } from './graphs/builds.ts';
import type { Fact } from './graphs/facts.ts';
import type { AssetRecord, DocumentRecord, GraphRecord } from './library/library.ts';

export interface KnowledgeReading {
  currentGraphId(): string;
  /** The current graph, unless another one is named. */
  graph(id?: string): GraphRecord;
  doc(id: string): DocumentRecord | undefined;
  assets(): readonly AssetRecord[];
  defaultLogo(): AssetRecord | undefined;
  /** Where a record's file lies; nothing when the record leads out of the root. */
  absPath(file: string): string | undefined;
  /** By document, in the order of their first builds. A rebuild gives a document a new state. */
  graphState(graphId: string): { readonly docs: ReadonlyMap<string, DocumentState> };
  facts(graphId: string): readonly Fact[];
  /** Where `readDocumentVectors` (`graphs/vectors.ts`) finds the graph's chunks and vectors. */
  graphFolder(graphId: string): string;
}
