// The knowledge base and distilled memory.

import { plainClone } from '../page/plainClone.ts';
import { ask, copied, fields, hear, listOrNone, type MethodGroup, unchanged } from './row.ts';

/** Without a list the user is asked. */
const chosenOrAsked = (paths?: readonly string[]) =>
  plainClone({ paths: listOrNone(paths) }) as { readonly paths?: readonly string[] };

/**
 * Ties the knowledge base to its messages, with documents, graphs, facts, links and assets each
 * addressed by an id. cancelBuild and unbuild take docId and graphId together, because a build
 * concerns one document in one graph; renameDoc and removeDoc need the document alone. importDocs
 * and importAssets share chosenOrAsked: with a list of paths the request carries them, and without
 * one it names no paths. Changes come back through the single listener onEvent.
 */
export const knowledge = {
  preview: ask('KNOWLEDGE_PREVIEW', copied),
  saveLink: ask('KNOWLEDGE_LINK_SAVE', copied),
  removeLink: ask('KNOWLEDGE_LINK_REMOVE', fields('id')),
  overview: ask('KNOWLEDGE_OVERVIEW', unchanged),
  pickRoot: ask('KNOWLEDGE_PICK_ROOT'),
  setRoot: ask('KNOWLEDGE_SET_ROOT', copied),
  importDocs: ask('KNOWLEDGE_DOC_IMPORT', chosenOrAsked),
  removeDoc: ask('KNOWLEDGE_DOC_REMOVE', fields('docId')),
  renameDoc: ask('KNOWLEDGE_DOC_RENAME', fields('docId', 'name')),
  reveal: ask('KNOWLEDGE_REVEAL', copied),
  build: ask('KNOWLEDGE_BUILD', copied),
  cancelBuild: ask('KNOWLEDGE_BUILD_CANCEL', fields('docId', 'graphId')),
  unbuild: ask('KNOWLEDGE_UNBUILD', fields('docId', 'graphId')),
  createGraph: ask('KNOWLEDGE_GRAPH_CREATE', copied),
  updateGraph: ask('KNOWLEDGE_GRAPH_UPDATE', copied),
  deleteGraph: ask('KNOWLEDGE_GRAPH_DELETE', fields('graphId')),
  setCurrentGraph: ask('KNOWLEDGE_GRAPH_SET_CURRENT', fields('graphId')),
  graphDetail: ask('KNOWLEDGE_GRAPH_DETAIL', fields('graphId', 'most')),
  saveFact: ask('KNOWLEDGE_FACT_SAVE', copied),
  deleteFact: ask('KNOWLEDGE_FACT_DELETE', fields('factId', 'graphId')),
  search: ask('KNOWLEDGE_SEARCH', copied),
  suggest: ask('KNOWLEDGE_SUGGEST', fields('labels', 'graphId')),
  insertable: ask('KNOWLEDGE_INSERTABLE', fields('graphId')),
  importAssets: ask('KNOWLEDGE_ASSET_IMPORT', chosenOrAsked),
  updateAsset: ask('KNOWLEDGE_ASSET_UPDATE', copied),
  removeAsset: ask('KNOWLEDGE_ASSET_REMOVE', fields('assetId')),
  setSettings: ask('KNOWLEDGE_SETTINGS_SET', copied),
  onEvent: hear('KNOWLEDGE_EVENT'),
} satisfies MethodGroup;

/**
 * Spread onto the bridge object, hence the word memory in each name. Distilling is asked for by
 * conversationId, and its completion has a message of its own, onMemoryDistillCompleted, apart
 * from onMemoryFragmentAdded. The group has no message for a deleted fragment, so a page that
 * shows the list has to update it after deleteMemoryFragment.
 */
export const knowledgeMethods = {
  distillMemory: ask('MEMORY_DISTILL', fields('conversationId')),
  getMemoryFragments: ask('MEMORY_GET_FRAGMENTS'),
  getRelevantMemories: ask('MEMORY_GET_RELEVANT', unchanged),
  saveMemoryFragment: ask('MEMORY_SAVE_FRAGMENT', unchanged),
  deleteMemoryFragment: ask('MEMORY_DELETE_FRAGMENT', fields('id')),
  getMemoryStats: ask('MEMORY_STATS'),
  onMemoryDegraded: hear('MEMORY_DEGRADED'),
  onMemoryDistillCompleted: hear('MEMORY_DISTILL_COMPLETED'),
  onMemoryFragmentAdded: hear('MEMORY_FRAGMENT_ADDED'),
} satisfies MethodGroup;
