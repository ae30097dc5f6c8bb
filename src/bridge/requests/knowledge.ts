// The company's knowledge: its papers, what was found in them, and from which paper each piece comes.

export interface KnowledgeRequests {
  /**
   * Of the current graph. `refresh`: files that somebody put into the folder are looked for first. `find`: only papers with
   * these words in their names; `most`: no more than so many.
   */
  KNOWLEDGE_OVERVIEW: {
    asks: { readonly refresh?: boolean; readonly find?: string; readonly most?: number };
    gets: KnowledgeOverview;
  };
  /** The user chooses a folder. What can be done with it follows from what lies there. */
  KNOWLEDGE_PICK_ROOT: { gets: PickedRoot };
  KNOWLEDGE_SET_ROOT: { asks: { readonly target: string; readonly mode: RootMode }; gets: KnowledgeOverview };
  /** Without paths the user chooses files. */
  KNOWLEDGE_DOC_IMPORT: { asks: { readonly paths?: readonly string[] }; gets: DocumentImport };
  KNOWLEDGE_DOC_REMOVE: { asks: { readonly docId: string }; gets: { readonly ok: true } };
  KNOWLEDGE_DOC_RENAME: { asks: { readonly docId: string; readonly name: string }; gets: KnowledgeDocument };
  KNOWLEDGE_REVEAL: { asks: KnowledgeItem; gets: { readonly ok: true } };
  KNOWLEDGE_PREVIEW: { asks: KnowledgeItem; gets: KnowledgePreview };
  KNOWLEDGE_LINK_SAVE: { asks: Omit<KnowledgeLink, 'id'>; gets: readonly KnowledgeLink[] };
  KNOWLEDGE_LINK_REMOVE: { asks: { readonly id: string }; gets: readonly KnowledgeLink[] };
  /** Without ids: all papers. Unless `force` is set, those that are known as they are now are left out. */
  KNOWLEDGE_BUILD: {
    asks: InGraph<{ readonly docIds?: readonly string[]; readonly force?: boolean }>;
    gets: { readonly queued: readonly string[] };
  };
  /** Without an id: everything that is being read or waits for it. */
  KNOWLEDGE_BUILD_CANCEL: { asks: InGraph<{ readonly docId?: string }>; gets: { readonly ok: true } };
  /** What was found in the paper alone is forgotten; the paper stays. */
  KNOWLEDGE_UNBUILD: { asks: InGraph<{ readonly docId: string }>; gets: KnowledgeDocument };
  KNOWLEDGE_GRAPH_CREATE: {
    asks: { readonly name?: string; readonly embedderId?: string; readonly makeCurrent?: boolean };
    gets: KnowledgeGraph;
  };
  KNOWLEDGE_GRAPH_UPDATE: {
    asks: { readonly graphId: string; readonly name?: string; readonly embedderId?: string };
    gets: KnowledgeGraph;
  };
  KNOWLEDGE_GRAPH_DELETE: { asks: { readonly graphId: string }; gets: { readonly currentGraphId: string } };
  KNOWLEDGE_GRAPH_SET_CURRENT: { asks: { readonly graphId: string }; gets: { readonly currentGraphId: string } };
  /** `most`: no more than so many values of each field, the best ones, and papers, the newest ones. */
  KNOWLEDGE_GRAPH_DETAIL: { asks: InGraph<{ readonly most?: number }>; gets: KnowledgeGraphDetail };
  KNOWLEDGE_FACT_SAVE: { asks: InGraph<FactInput>; gets: KnowledgeFact };
  KNOWLEDGE_FACT_DELETE: { asks: InGraph<{ readonly factId: string }>; gets: { readonly ok: true } };
  /** Passages that speak of a question, best first; at most 50. */
  KNOWLEDGE_SEARCH: { asks: InGraph<{ readonly query: string; readonly most?: number }>; gets: KnowledgeSearchResult };
  /** What the papers offer for the fields of a form, one answer for each label. */
  KNOWLEDGE_SUGGEST: { asks: InGraph<{ readonly labels: readonly string[] }>; gets: readonly LabelSuggestion[] };
  /** What can be put into a text. */
  KNOWLEDGE_INSERTABLE: { asks: InGraph<object>; gets: InsertableKnowledge };
  /** Without paths the user chooses pictures. */
  KNOWLEDGE_ASSET_IMPORT: { asks: { readonly paths?: readonly string[] }; gets: AssetImport };
  KNOWLEDGE_ASSET_UPDATE: {
    asks: {
      readonly assetId: string;
      readonly name?: string;
      readonly tags?: readonly string[];
      readonly isDefaultLogo?: boolean;
    };
    gets: KnowledgeAsset;
  };
  KNOWLEDGE_ASSET_REMOVE: { asks: { readonly assetId: string }; gets: { readonly ok: true } };
  KNOWLEDGE_SETTINGS_SET: { asks: Partial<KnowledgeSettings>; gets: KnowledgeSettings };
}

export interface KnowledgePushes {
  KNOWLEDGE_EVENT: KnowledgeEvent;
}

/** The current graph, unless it names another one. */
export type InGraph<Asked> = Asked & { readonly graphId?: string };
/** A paper or a picture. */
export type KnowledgeItem = { readonly docId: string } | { readonly assetId: string };

/** Take the library along, use the one that lies there, or begin an empty one there. */
export type RootMode = 'move' | 'open' | 'fresh';

export type PickedRoot =
  | { readonly ok: true; readonly target: string; readonly modes: readonly RootMode[] }
  | { readonly ok: false; readonly canceled: true };

/** Which model turns texts into vectors, so that passages of the same meaning are found. */
export interface EmbedderSpec {
  /** "local-hash-v1", "yelvo:…" or "custom:…". */
  readonly id: string;
  /** 0 until the first build tells. */
  readonly dim: number;
  readonly backend: string;
  readonly model?: string;
}

export interface EmbedderOption {
  readonly id: string;
  readonly label: string;
  readonly backend?: string;
  readonly dim?: number;
}

/** A relation that somebody drew between two papers or pictures. */
export interface KnowledgeLink {
  readonly id: string;
  readonly from: string;
  readonly to: string;
  readonly label: string;
}

export interface KnowledgeSettings {
  /** Employees see in each chat what is known about the matter. */
  readonly autoReference: boolean;
  readonly defaultEmbedder: string;
}

export type KnowledgeDocumentState = 'none' | 'queued' | 'building' | 'built' | 'stale' | 'failed';

/** Times are milliseconds since 1970, here and below. */
export interface KnowledgeDocument {
  readonly id: string;
  readonly name: string;
  readonly path: string;
  /** In lower case, with its dot. */
  readonly ext: string;
  readonly size: number;
  readonly addedAt: number;
  /** The file is gone. */
  readonly missing?: true;
  /** Files of this kind can be read. */
  readonly buildable: boolean;
  readonly state: KnowledgeDocumentState;
  /** The graphs in which it is known. */
  readonly graphIds: readonly string[];
  readonly builtAt?: number;
  readonly chunkCount: number;
  readonly factCount: number;
  readonly keywords: readonly string[];
  /** What it is and says, in a sentence or two. */
  readonly summary?: string;
  /** A sentence for people: what went wrong, or what couldn't be read. */
  readonly message?: string;
}

export interface KnowledgeGraph {
  readonly id: string;
  readonly name: string;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly embedder: EmbedderSpec;
  readonly docCount: number;
  readonly chunkCount: number;
  readonly factCount: number;
}

export interface KnowledgeAsset {
  readonly id: string;
  readonly name: string;
  readonly path: string;
  readonly previewUrl: string;
  readonly size: number;
  /** "logo" and "seal" have a meaning. */
  readonly tags: readonly string[];
  readonly isDefaultLogo: boolean;
  readonly sourceDocId?: string;
  readonly sourceDocName?: string;
  readonly addedAt: number;
}

/** Found by rules, by a model, or entered by a person. */
export type FactOrigin = 'rule' | 'llm' | 'manual';

export interface KnowledgeFact {
  readonly id: string;
  /** A field's key, or "memo". */
  readonly field: string;
  readonly label: string;
  readonly value: string;
  /** 0 to 1. */
  readonly confidence: number;
  readonly origin: FactOrigin;
  readonly confirmed: boolean;
  /** A person says so, or it stands in a paper that names the company and no other. */
  readonly isOwn: boolean;
  readonly assetId?: string;
  readonly updatedAt: number;
  readonly sources: readonly {
    readonly docId: string;
    readonly docName: string;
    readonly evidence: string;
    readonly chunkIndex: number;
  }[];
}

/** Without an id it is a new one. */
export interface FactInput {
  readonly id?: string;
  readonly field?: string;
  readonly label?: string;
  readonly value?: string;
  readonly confirmed?: boolean;
}

export interface KnowledgeOverview {
  readonly root: string;
  readonly defaultRoot: string;
  readonly isDefaultRoot: boolean;
  readonly links: readonly KnowledgeLink[];
  readonly currentGraphId: string;
  readonly graphs: readonly KnowledgeGraph[];
  /** Newest first. */
  readonly documents: readonly KnowledgeDocument[];
  /** All that were found, also those that aren't in `documents`. */
  readonly documentCount: number;
  /** Of all papers: those whose present content isn't known. */
  readonly unreadCount: number;
  /** The default logo first, then the newest. */
  readonly assets: readonly KnowledgeAsset[];
  readonly settings: KnowledgeSettings;
  readonly embedders: readonly EmbedderOption[];
  readonly fields: readonly { readonly key: string; readonly label: string; readonly kind: 'short' | 'long' }[];
}

export interface KnowledgeGraphDetail {
  readonly graph: KnowledgeGraph;
  readonly facts: readonly KnowledgeFact[];
  readonly keywords: readonly { readonly term: string; readonly score: number; readonly docCount: number }[];
  readonly docs: readonly {
    readonly docId: string;
    readonly name: string;
    readonly builtAt: number;
    readonly chunkCount: number;
    readonly factCount: number;
    readonly keywords: readonly string[];
    readonly summary?: string;
    readonly message?: string;
  }[];
}

export interface KnowledgeHit {
  readonly docId: string;
  readonly docName: string;
  readonly chunkIndex: number;
  readonly text: string;
  /** From 0 to 1, as the next two. */
  readonly score: number;
  /** How close its meaning is; 0 when that wasn't compared. */
  readonly vectorScore: number;
  /** How many of the words it has. */
  readonly keywordScore: number;
}

export interface KnowledgeSearchResult {
  readonly hits: readonly KnowledgeHit[];
  /** A sentence for people: why only words were searched. */
  readonly degraded?: string;
}

export interface SuggestedValue {
  readonly value: string;
  /** The picture's, for a logo. */
  readonly factId: string;
  readonly confirmed: boolean;
  readonly confidence: number;
  /** The name of a paper that says so. */
  readonly source?: string;
  /** Of a logo. */
  readonly assetPath?: string;
  readonly previewUrl?: string;
}

export interface LabelSuggestion {
  readonly label: string;
  /** What the label asks for, where that is known. */
  readonly field?: string;
  readonly fieldLabel?: string;
  /** The most trustworthy first. */
  readonly candidates: readonly SuggestedValue[];
}

export interface InsertableKnowledge {
  readonly graphId: string;
  readonly graphName: string;
  readonly facts: readonly Pick<KnowledgeFact, 'id' | 'field' | 'label' | 'value' | 'confirmed'>[];
  readonly logo?: { readonly assetId: string } & Pick<KnowledgeAsset, 'name' | 'path' | 'previewUrl'>;
  readonly autoReference: boolean;
}

export interface FailedImport {
  readonly path: string;
  readonly reason: string;
}
export interface AssetImport {
  readonly imported: readonly KnowledgeAsset[];
  readonly failed: readonly FailedImport[];
}
export interface DocumentImport {
  readonly imported: readonly KnowledgeDocument[];
  /** Names of files that are known already. */
  readonly duplicates: readonly string[];
  /** Pictures among them. */
  readonly asAssets: readonly KnowledgeAsset[];
  readonly failed: readonly FailedImport[];
}

export interface KnowledgePreview {
  readonly id: string;
  readonly name: string;
  readonly size: number;
  /** The address of a picture. */
  readonly image?: string;
  /** A text's content. */
  readonly content?: string;
}

export type KnowledgeEvent =
  | {
      readonly type: 'build-progress';
      readonly graphId: string;
      readonly docId: string;
      readonly stage: BuildStage;
      readonly percent: number;
      readonly message?: string;
    }
  /** Without `doc` and `graph` anything may have changed: ask for the overview. */
  | {
      readonly type: 'changed';
      readonly graphId?: string;
      readonly docId?: string;
      readonly doc?: KnowledgeDocument;
      readonly graph?: KnowledgeGraph;
    };

export type BuildStage =
  | 'queued'
  | 'reading'
  | 'analysing'
  | 'facts'
  | 'embedding'
  | 'saving'
  | 'built'
  | 'canceled'
  | 'failed';
