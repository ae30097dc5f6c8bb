// Several graphs may know the same documents, each with an embedder of its own. One is the current one.

import { rm } from 'node:fs/promises';
import { CodedError } from '../../../base/codedError.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import type { EmbedderSpec } from '../../../bridge/requests/knowledge.ts';
import type { KnowledgeFolder } from '../folder.ts';
import { embedderFingerprint } from '../library/embedderSpec.ts';
import { type GraphRecord, newGraph } from '../library/library.ts';

const LONGEST_NAME = 60;
/**
 * Trimmed before the cut so that blanks in front don't use up the sixty, and again after it, as
 * the cut may end on a blank. Callers put || behind it, so a name of blanks counts as none.
 */
const nameOf = (given = '') => headOf(given.trim(), LONGEST_NAME).trim();

export function createGraph(
  folder: KnowledgeFolder,
  name: string,
  embedder: EmbedderSpec,
  makeCurrent: boolean,
): GraphRecord {
  const graph = newGraph(embedder, nameOf(name) || t('新知识图谱'));
  folder.changeLib((lib) => ({
    ...lib,
    graphs: [...lib.graphs, graph],
    currentGraphId: makeCurrent ? graph.id : lib.currentGraphId,
  }));
  return graph;
}

/** With another embedder its documents have to be built again; until then only words are compared. */
export function updateGraph(
  folder: KnowledgeFolder,
  id: string,
  { name, embedder }: { readonly name?: string | undefined; readonly embedder?: EmbedderSpec | undefined },
): GraphRecord {
  const before = folder.graph(id);
  // Only fingerprints count: with an equal one the stored embedder stays as it is, and spreading
  // undefined or false adds nothing to the change.
  const isOther = embedder && embedderFingerprint(embedder) !== embedderFingerprint(before.embedder);
  return folder.changeGraph(id, { name: nameOf(name) || before.name, ...(isOther && { embedder }) });
}

export function setCurrentGraph(folder: KnowledgeFolder, id: string): void {
  folder.graph(id);
  folder.changeLib((lib) => ({ ...lib, currentGraphId: id }));
}

export async function deleteGraph(folder: KnowledgeFolder, id: string): Promise<void> {
  folder.graph(id);
  const graphs = folder.lib().graphs.filter((graph) => graph.id !== id);
  const [first] = graphs;
  // Checked before anything changes, so a refused deletion leaves the last graph whole.
  if (!first) throw new CodedError('LAST_GRAPH', t('至少要保留一个知识图谱'));
  folder.forgetGraph(id);
  // Deleting the current graph makes the first one left current; deleting another leaves the
  // choice alone.
  folder.changeLib((lib) => ({
    ...lib,
    graphs,
    currentGraphId: lib.currentGraphId === id ? first.id : lib.currentGraphId,
  }));
  // The files go only after saving has succeeded. A failed removal is ignored, as the library no
  // longer lists the graph by then.
  await folder.saved();
  await rm(folder.graphFolder(id), { recursive: true, force: true }).catch(() => {});
}
