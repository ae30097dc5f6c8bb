// The knowledge base and distilled memory.

import { plainClone } from '../page/plainClone.ts';
import { copied, fields, hear, listOrNone, type MethodGroup, planned, unchanged } from './row.ts';

export const knowledge = {
  preview: planned.ask('KNOWLEDGE_PREVIEW', copied),
  saveLink: planned.ask('KNOWLEDGE_LINK_SAVE', copied),
  removeLink: planned.ask('KNOWLEDGE_LINK_REMOVE', fields('id')),
  overview: planned.ask('KNOWLEDGE_OVERVIEW', unchanged),
  pickRoot: planned.ask('KNOWLEDGE_PICK_ROOT'),
  setRoot: planned.ask('KNOWLEDGE_SET_ROOT', copied),
  importDocs: planned.ask('KNOWLEDGE_DOC_IMPORT', (paths) => plainClone({ paths: listOrNone(paths) })),
  removeDoc: planned.ask('KNOWLEDGE_DOC_REMOVE', fields('docId')),
  renameDoc: planned.ask('KNOWLEDGE_DOC_RENAME', fields('docId', 'name')),
  reveal: planned.ask('KNOWLEDGE_REVEAL', copied),
  build: planned.ask('KNOWLEDGE_BUILD', copied),
  cancelBuild: planned.ask('KNOWLEDGE_BUILD_CANCEL', fields('docId', 'graphId')),
  unbuild: planned.ask('KNOWLEDGE_UNBUILD', fields('docId', 'graphId')),
  createGraph: planned.ask('KNOWLEDGE_GRAPH_CREATE', copied),
  updateGraph: planned.ask('KNOWLEDGE_GRAPH_UPDATE', copied),
  deleteGraph: planned.ask('KNOWLEDGE_GRAPH_DELETE', fields('graphId')),
  setCurrentGraph: planned.ask('KNOWLEDGE_GRAPH_SET_CURRENT', fields('graphId')),
  graphDetail: planned.ask('KNOWLEDGE_GRAPH_DETAIL', fields('graphId')),
  saveFact: planned.ask('KNOWLEDGE_FACT_SAVE', copied),
  deleteFact: planned.ask('KNOWLEDGE_FACT_DELETE', fields('factId', 'graphId')),
  search: planned.ask('KNOWLEDGE_SEARCH', copied),
  suggest: planned.ask('KNOWLEDGE_SUGGEST', fields('labels', 'graphId')),
  insertable: planned.ask('KNOWLEDGE_INSERTABLE', fields('graphId')),
  importAssets: planned.ask('KNOWLEDGE_ASSET_IMPORT', (paths) => plainClone({ paths: listOrNone(paths) })),
  updateAsset: planned.ask('KNOWLEDGE_ASSET_UPDATE', copied),
  removeAsset: planned.ask('KNOWLEDGE_ASSET_REMOVE', fields('assetId')),
  setSettings: planned.ask('KNOWLEDGE_SETTINGS_SET', copied),
  onEvent: planned.hear('KNOWLEDGE_EVENT'),
} satisfies MethodGroup;

export const knowledgeMethods = {
  distillMemory: planned.ask('MEMORY_DISTILL', unchanged),
  getMemoryFragments: planned.ask('MEMORY_GET_FRAGMENTS'),
  getRelevantMemories: planned.ask('MEMORY_GET_RELEVANT', unchanged),
  saveMemoryFragment: planned.ask('MEMORY_SAVE_FRAGMENT', unchanged),
  deleteMemoryFragment: planned.ask('MEMORY_DELETE_FRAGMENT', unchanged),
  getMemoryStats: planned.ask('MEMORY_STATS'),
  onMemoryDegraded: hear('MEMORY_DEGRADED'),
  onMemoryDistillCompleted: planned.hear('MEMORY_DISTILL_COMPLETED'),
  onMemoryFragmentAdded: planned.hear('MEMORY_FRAGMENT_ADDED'),
} satisfies MethodGroup;
