// The list of recommended models that the vendor publishes.

export interface ModelCatalog {
  readonly version: number;
  readonly updatedAt: string;
  /** By id. */
  readonly providers: Readonly<Record<string, CatalogProvider>>;
}

export interface CatalogProvider {
  readonly models: readonly CatalogModel[];
  readonly description?: LocalizedText;
  /** A chat model of the list. */
  readonly defaultModel?: string;
}

export interface CatalogModel {
  readonly id: string;
  readonly name: LocalizedText;
  readonly kinds: readonly ModelKind[];
  readonly bestFor?: LocalizedText;
  readonly taskType?: LocalizedText;
  readonly featured?: true;
  readonly vendor?: string;
}

export type ModelKind = 'chat' | 'image' | 'video' | 'tts' | 'asr';

export interface LocalizedText {
  readonly zh: string;
  readonly en?: string;
  readonly ar?: string;
  readonly vi?: string;
  readonly ms?: string;
}
