// A document's pieces of text and their vectors, in two files of the graph's folder. Threads read and write them: nothing
// here needs more than that folder.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { list, number, record, text } from '../../../base/loose.ts';

export interface Chunk {
  /** Its index in the document, from 0. */
  readonly i: number;
  readonly text: string;
}

export interface DocumentVectors {
  readonly chunks: readonly Chunk[];
  /** One for each chunk; none when they come from an embedder that the graph no longer uses. */
  readonly vectors: readonly Float32Array[];
}

export const chunkFile = (graphFolder: string, docId: string): string => join(graphFolder, 'chunks', `${docId}.json`);
export const vectorFile = (graphFolder: string, docId: string): string => join(graphFolder, 'vectors', `${docId}.f32`);

/** Behind the name of a file that `commitBuild` will put in place. */
export const STAGED = '.new';

export function stageDocument(
  graphFolder: string,
  docId: string,
  { chunks, vectors }: DocumentVectors,
  hash: string,
): void {
  const [chunksTo, vectorsTo] = [chunkFile(graphFolder, docId), vectorFile(graphFolder, docId)];
  for (const file of [chunksTo, vectorsTo]) mkdirSync(dirname(file), { recursive: true });
  writeFileSync(chunksTo + STAGED, JSON.stringify({ hash, chunks }), { mode: 0o644 });
  const dim = vectors[0]?.length ?? 0;
  const floats = new Float32Array(dim * vectors.length);
  for (const [at, vector] of vectors.entries()) floats.set(vector, at * dim);
  writeFileSync(vectorsTo + STAGED, new Uint8Array(floats.buffer));
}

/** Nothing when a file is missing or both don't belong together. Without `dim` the vectors are of no use: only texts are read. */
export function readDocumentVectors(graphFolder: string, docId: string, dim?: number): DocumentVectors | undefined {
  try {
    const stored = record(JSON.parse(readFileSync(chunkFile(graphFolder, docId), 'utf8')));
    const chunks = list(stored.chunks)
      .map(record)
      .map((chunk) => ({ i: number(chunk.i), text: text(chunk.text) }));
    if (dim === undefined) return { chunks, vectors: [] };
    const bytes = readFileSync(vectorFile(graphFolder, docId));
    if (bytes.length !== chunks.length * dim * 4) return undefined;
    const floats = new Float32Array(new Uint8Array(bytes).buffer);
    return { chunks, vectors: chunks.map((_, at) => floats.subarray(at * dim, (at + 1) * dim)) };
  } catch {
    return undefined;
  }
}
