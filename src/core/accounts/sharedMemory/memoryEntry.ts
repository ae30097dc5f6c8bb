// The account's shared memory: small JSON values that outlive restarts, by scope and key. Workflow runs, their traces and
// what machines of a cluster tell each other lie in it.

import type { Loose } from '../../../base/loose.ts';

/** Where entries belong together. An empty role or session is none. */
export interface MemoryScope {
  /** "local", or "cluster_shared" for what machines share. */
  readonly type: string;
  readonly namespace: string;
  readonly roleId?: string | undefined;
  readonly sessionId?: string | undefined;
}

export interface NewMemoryEntry {
  /** The scope's type. */
  readonly scope: string;
  readonly namespace: string;
  readonly key: string;
  /** Anything that JSON can hold. */
  readonly value: unknown;
  /** What is to be known without reading the value. */
  readonly metadata?: Loose | undefined;
  readonly roleId?: string | undefined;
  readonly sessionId?: string | undefined;
}

export interface MemoryEntry extends NewMemoryEntry {
  /** Another one after each write. */
  readonly id: string;
  /** Both are the time of the last write, in milliseconds since 1970. */
  readonly createdAt: number;
  readonly updatedAt: number;
}

export interface MemorySummary {
  readonly key: string;
  readonly metadata?: Loose | undefined;
  readonly updatedAt: number;
}

/**
 * The work is done when a call returns, also before its promise settles: whoever leaves an account can still save. Lists
 * begin with what was written last; a limit of 0 is none.
 */
export interface MemoryRepository {
  read(scope: MemoryScope, key: string): Promise<MemoryEntry | null>;
  /** Takes the place of what stood there. On disk when it returns; when it fails, the old value stays. */
  write(entry: NewMemoryEntry): Promise<MemoryEntry>;
  list(scope: MemoryScope, limit?: number): Promise<readonly MemoryEntry[]>;
  /** Reads no values. */
  listSummaries(scope: MemoryScope, limit?: number): Promise<readonly MemorySummary[]>;
  delete(scope: MemoryScope, key: string): Promise<void>;
}
