// What windows are shown of the knowledge.

import { docKindOf } from '../../base/documents/extract/document.ts';
import { localMediaAddress } from '../../base/localMedia.ts';
import { present } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type {
  InsertableKnowledge,
  KnowledgeAsset,
  KnowledgeDocument,
  KnowledgeFact,
  KnowledgeGraph,
  KnowledgeGraphDetail,
  KnowledgeOverview,
} from '../../bridge/requests/knowledge.ts';
import type { KnowledgeBuilder } from './building/queue.ts';
import { FIELDS, fieldLabel } from './company/fields.ts';
import type { KnowledgeFolder } from './folder.ts';
import { docStateIn } from './graphs/builds.ts';
import { type Fact, factDisplayLabel } from './graphs/facts.ts';
import { bestOfEach, rankFacts, trustIn } from './graphs/trust.ts';
import { type AssetRecord, type DocumentRecord, type GraphRecord, graphName } from './library/library.ts';
import { insertableFacts } from './search/facts.ts';

/**
 * Applied after sorting, so the terms with the lowest scores are the ones dropped.
 */
const MOST_KEYWORDS = 60;

/**
 * What the rows are made from. `missing` is handed in from the service's last look, so making a
 * row doesn't check the disk for the file; before the first look the set is empty.
 */
export interface Viewed {
  readonly folder: KnowledgeFolder;
  readonly builder: Pick<KnowledgeBuilder, 'stateOf'>;
  /** Documents whose file is gone. */
  readonly missing: ReadonlySet<string>;
}

/**
 * The builder's state goes before the stored one, so a paper in work shows as such even if an
 * earlier build is on record. Facts are counted in the graph once the paper is built; until then
 * the number kept in its state, or 0, is shown.
 */
export function documentRow(
  { folder, builder, missing }: Viewed,
  graphId: string,
  doc: DocumentRecord,
): KnowledgeDocument {
  const state = folder.graphState(graphId).docs.get(doc.id);
  const isBuilt = (id: string) => Boolean(folder.graphState(id).docs.get(doc.id)?.builtAt);
  return present({
    ...{ id: doc.id, name: doc.name, path: folder.absPath(doc.file) ?? '', ext: doc.ext, size: doc.size },
    addedAt: doc.addedAt,
    missing: missing.has(doc.id) || undefined,
    buildable: docKindOf(doc.name) !== 'unsupported',
    state: builder.stateOf(graphId, doc.id) ?? docStateIn(folder, graphId, doc),
    graphIds: folder.lib().graphs.flatMap(({ id }) => (isBuilt(id) ? [id] : [])),
    builtAt: state?.builtAt || undefined,
    chunkCount: state?.chunkCount ?? 0,
    factCount: state?.builtAt ? factCount(folder.facts(graphId), doc.id) : (state?.factCount ?? 0),
    keywords: state?.keywords ?? [],
    summary: state?.summary,
    message: state?.message,
  }) as KnowledgeDocument;
}

/**
 * Papers with `builtAt` 0 have a state but count neither as documents nor with their chunks. The
 * facts are the graph's whole list, whichever paper they come from.
 */
export function graphRow(folder: KnowledgeFolder, graph: GraphRecord): KnowledgeGraph {
  const built = [...folder.graphState(graph.id).docs.values()].filter(({ builtAt }) => builtAt > 0);
  return {
    ...graph,
    name: graphName(graph),
    docCount: built.length,
    chunkCount: built.reduce((sum, { chunkCount }) => sum + chunkCount, 0),
    factCount: folder.facts(graph.id).length,
  };
}

/**
 * `file`, `ext` and `hash` are taken out here so that they don't reach the window. The name of the
 * source paper is left out when that paper is no longer in the library.
 */
export function assetRow(folder: KnowledgeFolder, { file, ext: _, hash: __, ...asset }: AssetRecord): KnowledgeAsset {
  const path = folder.absPath(file) ?? '';
  const sourceDocName = folder.doc(asset.sourceDocId ?? '')?.name;
  return { ...asset, path, previewUrl: localMediaAddress(path), ...(sourceDocName && { sourceDocName }) };
}

export function factRow(
  folder: KnowledgeFolder,
  graphId: string,
  fact: Fact,
  most = Number.POSITIVE_INFINITY,
): KnowledgeFact {
  // The company's name may stand in thousands of papers.
  const sources = fact.sources.slice(0, most).map((source) => ({
    ...source,
    docName: folder.doc(source.docId)?.name ?? t('（已删除的文档）'),
  }));
  // Judged against the graph's whole list of facts, not against the shortened sources.
  const isOwn = trustIn(folder.facts(graphId)).isOwn(fact);
  return { ...fact, label: factDisplayLabel(fact), isOwn, sources };
}

export function insertable(folder: KnowledgeFolder, graph: GraphRecord): Omit<InsertableKnowledge, 'autoReference'> {
  const logo = folder.defaultLogo();
  // The empty defaults satisfy the types when there is no logo; they aren't shown, because the
  // last line then leaves `logo` out altogether.
  const { id: assetId = '', name = '', path = '', previewUrl = '' } = logo ? assetRow(folder, logo) : {};
  const facts = insertableFacts(folder.facts(graph.id)).map((fact) => {
    const { id, field, value, confirmed } = fact;
    return { id, field, label: factDisplayLabel(fact), value, confirmed };
  });
  const shown = { graphId: graph.id, graphName: graphName(graph), facts };
  return logo ? { ...shown, logo: { assetId, name, path, previewUrl } } : shown;
}

/**
 * `find` narrows the papers by name; `most` limits the rows that are sent, not the counts beside
 * them.
 */
export interface Wanted {
  readonly find?: string;
  readonly most?: number;
}

/**
 * With 500 papers, 40 of them matching and `most` at 20, this gives 20 rows and a `documentCount`
 * of 40, while `unreadCount` is still taken over all 500. The search therefore doesn't change how
 * much seems left to read.
 */
export function overviewOf(
  viewed: Viewed,
  { find = '', most = Number.POSITIVE_INFINITY }: Wanted = {},
): Omit<KnowledgeOverview, 'root' | 'defaultRoot' | 'isDefaultRoot' | 'settings' | 'embedders'> {
  const { folder } = viewed;
  const { links, currentGraphId, graphs, docs, assets } = folder.lib();
  // A blank search leaves no words and finds every paper. `" Lease  2024 "` becomes `lease` and
  // `2024`, and a name must contain both, in any order.
  const words = find.toLowerCase().split(/\s+/).filter(Boolean);
  const isFound = ({ name }: DocumentRecord) => words.every((word) => name.toLowerCase().includes(word));
  const found = words.length > 0 ? newestFirst(docs).filter(isFound) : newestFirst(docs);
  return {
    links,
    currentGraphId,
    graphs: graphs.map((graph) => graphRow(folder, graph)),
    documents: found.slice(0, most).map((doc) => documentRow(viewed, currentGraphId, doc)),
    documentCount: found.length,
    unreadCount: docs.filter((doc) => isUnread(viewed, currentGraphId, doc)).length,
    assets: assets
      .toSorted((one, other) => Number(other.isDefaultLogo) - Number(one.isDefaultLogo) || other.addedAt - one.addedAt)
      .map((asset) => assetRow(folder, asset)),
    fields: FIELDS.flatMap(({ key, kind }) => (kind === 'image' ? [] : [{ key, label: fieldLabel(key), kind }])),
  };
}

/** It can be read, and isn't known as it is now. One that failed would fail again, unless somebody changes it. */
export function isUnread({ folder, missing }: Viewed, graphId: string, doc: DocumentRecord): boolean {
  const state = docStateIn(folder, graphId, doc);
  if (state === 'built' || missing.has(doc.id) || docKindOf(doc.name) === 'unsupported') return false;
  // A paper that failed with hash `a` stays out while its hash is `a`, and counts as unread again
  // once it is `b`.
  return state !== 'failed' || folder.graphState(graphId).docs.get(doc.id)?.hash !== doc.hash;
}

/**
 * Keyed by the array itself, so a changed library must bring a new array: one altered in place
 * would keep its old order here. Entries go away together with their arrays.
 */
const sorted = new WeakMap<readonly DocumentRecord[], readonly DocumentRecord[]>();

function newestFirst(docs: readonly DocumentRecord[]): readonly DocumentRecord[] {
  // `toSorted` copies, which leaves the library's own order untouched.
  const known = sorted.get(docs) ?? docs.toSorted((one, other) => other.addedAt - one.addedAt);
  sorted.set(docs, known);
  return known;
}

/**
 * `most` limits papers, facts and the sources of each fact separately. Keywords are weighed from
 * the papers that remain after the cut, whereas the counts in `graph` cover the whole graph.
 */
export function graphDetail(
  folder: KnowledgeFolder,
  graph: GraphRecord,
  most = Number.POSITIVE_INFINITY,
): KnowledgeGraphDetail {
  const facts = folder.facts(graph.id);
  const states = folder.graphState(graph.id).docs;
  const docs = folder
    .docs()
    .flatMap(({ id: docId, name }) => {
      const state = states.get(docId);
      // Starting from the library's papers, not from the states, keeps out a state whose paper is
      // gone.
      return state?.builtAt ? [{ docId, name, state }] : [];
    })
    .sort((one, other) => other.state.builtAt - one.state.builtAt)
    .slice(0, most)
    .map(({ docId, name, state: { builtAt, chunkCount, keywords, summary, message } }) => {
      const row = { docId, name, builtAt, chunkCount, keywords, factCount: factCount(facts, docId) };
      return { ...row, ...(summary && { summary }), ...(message && { message }) };
    });
  return {
    graph: graphRow(folder, graph),
    facts: inFieldOrder(bestOfEach(facts, most, facts), facts).map((fact) => factRow(folder, graph.id, fact, most)),
    keywords: weighedKeywords(docs.map(({ keywords }) => keywords)),
    docs,
  };
}

const FIELD_ORDER = new Map(FIELDS.map(({ key }, at) => [key, at]));

/** By field as people know them, the most trustworthy value first; memos last. */
function inFieldOrder(facts: readonly Fact[], all: readonly Fact[]): readonly Fact[] {
  // A field that isn't in `FIELDS` gets a place after the last known one.
  const placeOf = ({ field }: Fact) => FIELD_ORDER.get(field) ?? FIELDS.length;
  // Ranking has to come first: the sort by field is stable, so it keeps the ranked order among
  // values of the same field.
  return rankFacts(facts, all).toSorted((one, other) => placeOf(one) - placeOf(other));
}

/** A document's first terms say most about it. */
export function weighedKeywords(lists: readonly (readonly string[])[]): KnowledgeGraphDetail['keywords'] {
  const found = new Map<string, { score: number; docCount: number }>();
  for (const terms of lists) {
    for (const [at, term] of terms.entries()) {
      // In a list of four the terms weigh 1, 0.75, 0.5 and 0.25, whatever the length of other
      // lists. A term that is first in one such list and third in another scores 1.5 with a
      // `docCount` of 2.
      const weight = (terms.length - at) / terms.length;
      const known = found.get(term);
      if (known) {
        known.score += weight;
        known.docCount += 1;
      } else found.set(term, { score: weight, docCount: 1 });
    }
  }
  // Scores are rounded before sorting, so terms that agree to two decimals keep the order in which
  // they were first met.
  return Array.from(found, ([term, { score, docCount }]) => ({ term, score: Math.round(score * 100) / 100, docCount }))
    .sort((one, other) => other.score - one.score)
    .slice(0, MOST_KEYWORDS);
}

/**
 * Holds for one array of facts, as with the sorted papers: changed facts must come as a new array
 * to be counted anew.
 */
const counts = new WeakMap<readonly Fact[], ReadonlyMap<string, number>>();

function factCount(facts: readonly Fact[], docId: string): number {
  let known = counts.get(facts);
  if (!known) {
    // One pass counts for all papers at once, so a list of thousands of rows doesn't walk through
    // the facts again for each.
    const counted = new Map<string, number>();
    for (const { sources } of facts) for (const { docId: id } of sources) counted.set(id, (counted.get(id) ?? 0) + 1);
    counts.set(facts, counted);
    known = counted;
  }
  return known.get(docId) ?? 0;
}
