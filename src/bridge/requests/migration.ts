// Bringing over what other assistants on this computer hold: skills, memories, folders, chats and connectors. Also what windows
// are told when chats of an earlier version have joined the list.

import type { MigrationScope } from '../vocabulary/migration.ts';

export interface MigrationRequests {
  MIGRATION_SCAN: { gets: readonly MigrationSource[] };
  MIGRATION_GET_STATE: { gets: MigrationState };
  /** Fails when nothing is chosen. */
  MIGRATION_SET_SCOPE: { asks: { readonly scope: readonly MigrationScope[] }; gets: MigrationState };
  /** Single failures don't end it: the summary tells of them. */
  MIGRATION_RUN: { asks: MigrationOptions; gets: MigrationSummary };
  MIGRATION_DISMISS: { gets: { readonly ok: true } };
  MIGRATION_RESET_STATE: { gets: { readonly ok: true } };
}

export interface MigrationPushes {
  MIGRATION_PROGRESS: MigrationProgress;
  MIGRATION_DONE: { readonly migratedSingles: number; readonly migratedTasks: number };
  MIGRATION_FAILED: { readonly error: string };
}

export type ToolId = 'claude-code' | 'ruzurida' | 'hermes';

export interface MigrationSource {
  readonly id: ToolId;
  readonly displayName: string;
  readonly detected: boolean;
  readonly rootPath: string;
  readonly artifacts: MigrationArtifacts;
}

/** How many there are. */
export interface MigrationArtifacts {
  readonly skills: number;
  /** Helpers that the assistant calls by their names. */
  readonly agents: number;
  /** Prompts behind a slash. */
  readonly commands: number;
  /** Something says who the assistant is, or how it should work. */
  readonly identity: boolean;
  /** Projects of which the assistant has remembered something. */
  readonly memoryDirs: number;
  readonly sessions: number;
  readonly spaces: number;
  readonly connectors: number;
}

export interface MigrationState {
  /** Milliseconds since 1970. */
  readonly lastRunAt: number | null;
  /** People don't want to be offered it again. */
  readonly dismissed: boolean;
  /** Those that any run has covered, the oldest first. */
  readonly runForSources: readonly string[];
  readonly scope: readonly MigrationScope[];
}

export interface MigrationOptions {
  /** Replaces files that are here already. */
  readonly overwrite?: boolean;
  /** Absent: what was chosen last. */
  readonly scope?: readonly MigrationScope[];
  /** Absent: all that are there. */
  readonly sourceIds?: readonly ToolId[];
}

export interface MigrationSummary {
  readonly copiedFiles: number;
  readonly skippedFiles: number;
  readonly errors: readonly MigrationProblem[];
  /** For people. */
  readonly notes: readonly string[];
  /** Something was added to what the agent knows of itself. */
  readonly identityAppended: boolean;
  readonly perSource: Readonly<Record<string, { readonly copied: number; readonly skipped: number }>>;
  readonly scope: readonly MigrationScope[];
  readonly perScope: Readonly<Partial<Record<MigrationScope, ScopeCount>>>;
}

export interface MigrationProblem {
  readonly path: string;
  /** For people. */
  readonly reason: string;
}

export interface ScopeCount {
  readonly added: number;
  readonly skipped: number;
}

export interface MigrationProgress {
  /** The assistant's name. */
  readonly source: string;
  readonly scope: MigrationScope;
  /** Of `total` things in this scope; both are 0 where nobody counts. */
  readonly done: number;
  readonly total: number;
}
