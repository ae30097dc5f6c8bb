// Taking over what people have set up in other assistants: connectors, personal instructions and command rules.

import type { ConnectorDef } from './connectors.ts';

export interface AssistantImportRequests {
  ASSISTANT_IMPORT_SCAN: { gets: AssistantScan };
  /** One result for each id, in this order. */
  ASSISTANT_IMPORT_RUN: {
    asks: { readonly ids: readonly string[] };
    gets: { readonly results: readonly ItemResult[] };
  };
}

export interface AssistantScan {
  /** Those that exist. */
  readonly files: readonly ScannedFile[];
  readonly items: readonly ImportItem[];
}

export interface ScannedFile {
  readonly path: string;
  /** The assistant, such as "Claude Code". */
  readonly sourceLabel: string;
  /** Why nothing was taken from it, for people. */
  readonly problem?: string;
}

export interface ImportItem {
  /** The same at every scan, as long as the files are. */
  readonly id: string;
  readonly title: string;
  readonly sourceLabel: string;
  readonly kind: 'connector' | 'instructions' | 'command-rule';
  readonly importable: boolean;
  /** Why not, for people. */
  readonly reason?: string;
  /** Switched off while secrets are missing. */
  readonly connector?: ConnectorDef;
  /** What these secrets are called: nothing that another assistant keeps secret is taken over. */
  readonly secretsToFill?: readonly string[];
  /** What else is missing, for people. */
  readonly note?: string;
  readonly instructions?: string;
  readonly rule?: { readonly prefix: readonly string[]; readonly decision: 'allow' | 'deny' };
}

export interface ImportResult {
  readonly status: 'imported' | 'skipped' | 'failed';
  /** For people. */
  readonly message?: string;
}

export type ItemResult = ImportResult & { readonly id: string; readonly title: string };
