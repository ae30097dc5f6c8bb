// Where the account keeps its knowledge and how it is used.

import { isAbsolute, resolve } from 'node:path';
import { present, record, text } from '../../../base/loose.ts';
import { LOCAL_EMBEDDER_ID } from '../../../base/textAnalysis/embedding.ts';
import type { KnowledgeSettings } from '../../../bridge/requests/knowledge.ts';

export const SETTINGS_FILE = 'knowledge-base.settings.json';

export interface StoredSettings extends KnowledgeSettings {
  /** A folder that the user chose; absent for the account's own. */
  readonly root?: string;
}

export function parseSettings(stored: unknown): StoredSettings {
  const { root, autoReference, defaultEmbedder } = record(stored);
  const chosen = text(root).trim();
  return present({
    root: isAbsolute(chosen) ? resolve(chosen) : undefined,
    autoReference: autoReference !== false,
    defaultEmbedder: text(defaultEmbedder) || LOCAL_EMBEDDER_ID,
  }) as StoredSettings;
}
