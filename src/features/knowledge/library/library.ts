// What the knowledge folder holds: documents, pictures, graphs and the relations that people drew.

import { randomUUID } from 'node:crypto';
import { type Loose, list, number, present, record, text } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import type { EmbedderSpec, KnowledgeLink } from '../../../bridge/requests/knowledge.ts';
import { embedderSpec } from './embedderSpec.ts';
import type { Layout } from './indexFile.ts';

export interface DocumentRecord {
  readonly id: string;
  /** With its extension. */
  readonly name: string;
  /** Relative to the root. */
  readonly file: string;
  /** In lower case with its dot, or empty. */
  readonly ext: string;
  readonly size: number;
  readonly mtimeMs: number;
  /** SHA-1 of the content; empty while it isn't computed. */
  readonly hash: string;
  readonly addedAt: number;
}

export interface AssetRecord {
  readonly id: string;
  /** What people call it. */
  readonly name: string;
  readonly file: string;
  readonly ext: string;
  readonly size: number;
  readonly hash: string;
  /** "logo" and "seal" have a meaning. */
  readonly tags: readonly string[];
  /** One at most. */
  readonly isDefaultLogo: boolean;
  /** The document that it was taken from. */
  readonly sourceDocId?: string;
  readonly addedAt: number;
}

/** One index over the documents, with an embedder of its own. */
export interface GraphRecord {
  readonly id: string;
  readonly name: string;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly embedder: EmbedderSpec;
}

export interface Library {
  readonly version: 1;
  readonly docs: readonly DocumentRecord[];
  readonly assets: readonly AssetRecord[];
  /** One at least. */
  readonly graphs: readonly GraphRecord[];
  /** Always one of `graphs`. */
  readonly currentGraphId: string;
  readonly links: readonly KnowledgeLink[];
}

/** Stored as it is, shown in the reader's language. */
const DEFAULT_GRAPH_NAME = i18nKey('默认知识图谱');

export const graphName = ({ name }: Pick<GraphRecord, 'name'>): string =>
  name === DEFAULT_GRAPH_NAME ? t(DEFAULT_GRAPH_NAME) : name;

export const newId = (kind: 'd' | 'a' | 'g' | 'f' | 'link'): string => `${kind}${randomUUID().replaceAll('-', '')}`;

export const newGraph = (embedder: EmbedderSpec, name: string = DEFAULT_GRAPH_NAME, id = newId('g')): GraphRecord => {
  const now = Date.now();
  return { id, name, createdAt: now, updatedAt: now, embedder };
};

/** `graphIds` are those whose folders exist: what was found and confirmed outlives a library that was damaged. */
export const libraryLayout = (defaultEmbedder: string, graphIds: () => readonly string[]): Layout<Library> => ({
  records: { docs: documentOf, assets: assetOf, graphs: graphOf, links: linkOf },
  whole: ({ docs, assets, graphs, links, currentGraphId }) => {
    const embedder = embedderSpec(defaultEmbedder);
    const known = list(graphs) as readonly GraphRecord[];
    const left = known.length > 0 ? known : graphIds().map((id) => newGraph(embedder, undefined, id));
    const all = left.length > 0 ? left : [newGraph(embedder)];
    return {
      version: 1,
      docs: list(docs) as readonly DocumentRecord[],
      assets: list(assets) as readonly AssetRecord[],
      graphs: all,
      currentGraphId: (all.find(({ id }) => id === currentGraphId) ?? all[0])?.id ?? '',
      links: list(links) as readonly KnowledgeLink[],
    };
  },
});

/** Ids become names of files. */
const hasId = ({ id }: Loose): boolean => /^[\w-]+$/.test(text(id));

const fileFields = (item: Loose) => ({
  id: text(item.id),
  name: text(item.name),
  file: text(item.file),
  ext: text(item.ext),
  size: number(item.size),
  hash: text(item.hash),
  addedAt: number(item.addedAt),
});

const documentOf = (item: Loose): DocumentRecord | undefined =>
  hasId(item) ? { ...fileFields(item), mtimeMs: number(item.mtimeMs) } : undefined;

const assetOf = (item: Loose): AssetRecord | undefined =>
  hasId(item)
    ? (present({
        ...fileFields(item),
        tags: list(item.tags).map((tag) => text(tag)),
        isDefaultLogo: item.isDefaultLogo === true,
        sourceDocId: text(item.sourceDocId) || undefined,
      }) as AssetRecord)
    : undefined;

const linkOf = (item: Loose): KnowledgeLink => ({
  id: text(item.id),
  from: text(item.from),
  to: text(item.to),
  label: text(item.label),
});

function graphOf(item: Loose): GraphRecord | undefined {
  if (!hasId(item)) return undefined;
  const { id, dim, backend, model } = record(item.embedder);
  const embedder = present({
    id: text(id),
    dim: number(dim),
    backend: text(backend),
    model: text(model) || undefined,
  }) as EmbedderSpec;
  return {
    id: text(item.id),
    name: text(item.name),
    createdAt: number(item.createdAt),
    updatedAt: number(item.updatedAt),
    embedder: embedder.id ? embedder : embedderSpec(''),
  };
}
