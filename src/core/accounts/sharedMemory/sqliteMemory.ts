// Shared memory in one SQLite file. Opening never fails: without the file, everything is kept in memory until the process
// ends, and `degradedInfo` says why. A damaged file is set aside, so that the next start has a new one.

import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { networkShare } from '../../../base/files/networkShare.ts';
import { type Loose, present } from '../../../base/loose.ts';
import type { MemoryDegraded } from '../../../bridge/requests/sharedMemory.ts';
import { setAsideIfDamaged } from '../moving/databaseFiles.ts';
import { highestCount, LocalMemoryRepository, newEntryId } from './localMemory.ts';
import type { MemoryEntry, MemoryRepository, MemoryScope, MemorySummary, NewMemoryEntry } from './memoryEntry.ts';

/**
 * While another connection holds the lock, a call waits up to 3 seconds before it fails. The wait
 * blocks the whole thread, because `DatabaseSync` has no asynchronous calls.
 */
const BUSY_TIMEOUT_MS = 3000;

/**
 * Only `memory_entries` is used here. The other tables belong to the file's form: whoever else opens it may expect them.
 * `idx_memory_summary` answers lists without touching the values.
 */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS memory_entries (
    id TEXT PRIMARY KEY,
    scope_type TEXT NOT NULL,
    namespace TEXT NOT NULL,
    key TEXT NOT NULL,
    value TEXT NOT NULL,
    metadata TEXT,
    role_id TEXT,
    session_id TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    UNIQUE (scope_type, namespace, role_id, session_id, key)
  );
  CREATE INDEX IF NOT EXISTS idx_memory_scope ON memory_entries (scope_type, namespace, role_id, session_id);
  CREATE INDEX IF NOT EXISTS idx_memory_key ON memory_entries (scope_type, namespace, key);
  CREATE INDEX IF NOT EXISTS idx_memory_summary
    ON memory_entries (scope_type, namespace, updated_at, role_id, session_id, key, metadata);
  CREATE TABLE IF NOT EXISTS agent_messages (
    id TEXT PRIMARY KEY,
    from_agent_id TEXT NOT NULL,
    to_agent_id TEXT,
    collab_id TEXT NOT NULL,
    type TEXT NOT NULL,
    payload TEXT NOT NULL,
    ref_context TEXT,
    timestamp INTEGER NOT NULL,
    acknowledged INTEGER DEFAULT 0
  );
  CREATE INDEX IF NOT EXISTS idx_agent_messages_collab ON agent_messages (collab_id);
  CREATE TABLE IF NOT EXISTS collab_runs (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    agent_instance_ids TEXT NOT NULL,
    workflow_run_id TEXT,
    status TEXT NOT NULL,
    mode TEXT NOT NULL,
    input TEXT NOT NULL,
    output TEXT,
    created_at INTEGER NOT NULL,
    completed_at INTEGER,
    trace_id TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS workflow_runs (
    id TEXT PRIMARY KEY,
    workflow_id TEXT NOT NULL,
    status TEXT NOT NULL,
    current_node_id TEXT,
    started_at INTEGER NOT NULL,
    completed_at INTEGER,
    error TEXT,
    idempotency_key TEXT NOT NULL,
    checkpoint TEXT
  );`;

/** SQLite takes two rows without a role or session for different ones, so older files hold a row for each write. */
const REMOVE_OLDER_VERSIONS = `
  DELETE FROM memory_entries WHERE rowid IN (
    SELECT rowid FROM (
      SELECT rowid, row_number() OVER (
        PARTITION BY scope_type, namespace, ifnull(role_id, ''), ifnull(session_id, ''), key
        ORDER BY updated_at DESC, rowid DESC
      ) AS version FROM memory_entries
    ) WHERE version > 1
  )`;

/**
 * In SQL `role_id = NULL` is never true, so a missing role or session is compared as an empty
 * string on both sides. The four placeholders take what `valuesOf` gives, in its order.
 */
const OF_SCOPE = `WHERE scope_type = ? AND namespace = ? AND ifnull(role_id, '') = ? AND ifnull(session_id, '') = ?`;
/**
 * SQLite refuses to prepare a statement whose `INDEXED BY` names an absent index, so `SCHEMA` has
 * to run first. The index narrows by scope type, namespace and key; role and session are then
 * checked row by row.
 */
const BY_KEY = `INDEXED BY idx_memory_key ${OF_SCOPE} AND key = ?`;
/**
 * The rowid settles ties within one millisecond: of rows 7 and 8 with the same `updated_at`, 8
 * comes first. `REMOVE_OLDER_VERSIONS` sorts the same way, so it keeps the row that `read` would
 * give.
 */
const NEWEST_FIRST = 'ORDER BY updated_at DESC, rowid DESC';

/** Prepared once: a statement for each call would make the process grow. */
const statements = {
  read: `SELECT * FROM memory_entries ${BY_KEY} ${NEWEST_FIRST} LIMIT 1`,
  write: `INSERT OR REPLACE INTO memory_entries
    (id, scope_type, namespace, key, value, metadata, role_id, session_id, created_at, updated_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  list: `SELECT * FROM memory_entries ${OF_SCOPE} ${NEWEST_FIRST} LIMIT ?`,
  listSummaries: `SELECT key, metadata, updated_at FROM memory_entries ${OF_SCOPE} ${NEWEST_FIRST} LIMIT ?`,
  delete: `DELETE FROM memory_entries ${BY_KEY}`,
};

interface Open {
  readonly database: DatabaseSync;
  readonly prepared: Readonly<Record<keyof typeof statements, StatementSync>>;
}

/**
 * After construction either `#open` or `#fallback` is set, not both. Each operation asks the
 * fallback first, so `#prepared` is reached only where a file was opened.
 */
export class SqliteMemoryRepository implements MemoryRepository {
  /**
   * Set together with `#fallback` in the constructor and not changed later: a repository that
   * began in memory doesn't go back to the file.
   */
  readonly degradedInfo: MemoryDegraded | undefined;
  readonly #fallback: LocalMemoryRepository | undefined;
  #open: Open | undefined;

  constructor(path: string) {
    try {
      this.#open = open(path);
    } catch (error) {
      // `open` has closed its connection before it throws, so this process no longer holds the
      // file here.
      setAsideIfDamaged(path, error);
      this.#fallback = new LocalMemoryRepository();
      this.degradedInfo = { from: 'sqlite', to: 'in-memory', reason: messageOf(error), at: Date.now() };
    }
  }

  get degraded(): boolean {
    return this.#fallback !== undefined;
  }

  async read(scope: MemoryScope, key: string): Promise<MemoryEntry | null> {
    if (this.#fallback) return this.#fallback.read(scope, key);
    const row = this.#prepared.read.get(...valuesOf(scope), key);
    return row ? entryOf(row) : null;
  }

  /**
   * The old row is deleted and a new one inserted, so an overwritten entry gets a new id, and its
   * `createdAt` starts again.
   */
  async write(entry: NewMemoryEntry): Promise<MemoryEntry> {
    if (this.#fallback) return this.#fallback.write(entry);
    const { scope, namespace, key, value, metadata, roleId, sessionId } = entry;
    const id = newEntryId();
    const now = Date.now();
    const content = JSON.stringify(value);
    // `JSON.stringify` gives undefined for undefined, a function or a symbol. Checked before the
    // transaction, so the entry that was there stays.
    if (content === undefined) throw new TypeError(`JSON can't hold the value of "${key}"`);
    // An empty role or session is stored as NULL; `OF_SCOPE` finds both alike.
    const place = [roleId || null, sessionId || null];
    // The UNIQUE constraint doesn't catch rows with a NULL role or session, so `INSERT OR REPLACE`
    // alone would add a second version. In one transaction, a failed insert also brings the
    // deleted row back.
    this.#inTransaction(({ delete: remove, write }) => {
      remove.run(...valuesOf({ type: scope, namespace, roleId, sessionId }), key);
      write.run(id, scope, namespace, key, content, metadata ? JSON.stringify(metadata) : null, ...place, now, now);
    });
    // The value is returned as it was given, not as JSON keeps it: a `Date` in it is a string at
    // the next `read`.
    return { ...entry, id, createdAt: now, updatedAt: now };
  }

  async list(scope: MemoryScope, limit?: number): Promise<readonly MemoryEntry[]> {
    if (this.#fallback) return this.#fallback.list(scope, limit);
    // SQLite takes a negative LIMIT as no limit, so -1 stands in when `highestCount` gives
    // undefined.
    return this.#prepared.list.all(...valuesOf(scope), highestCount(limit) ?? -1).map(entryOf);
  }

  /**
   * Values are neither fetched nor parsed, so one with broken JSON makes `list` reject, but not
   * this.
   */
  async listSummaries(scope: MemoryScope, limit?: number): Promise<readonly MemorySummary[]> {
    if (this.#fallback) return this.#fallback.listSummaries(scope, limit);
    return this.#prepared.listSummaries.all(...valuesOf(scope), highestCount(limit) ?? -1).map(summaryOf);
  }

  /**
   * It has no LIMIT, so it removes every version of the key that an older file may still hold. A
   * key that isn't there is no error.
   */
  async delete(scope: MemoryScope, key: string): Promise<void> {
    if (this.#fallback) return this.#fallback.delete(scope, key);
    this.#prepared.delete.run(...valuesOf(scope), key);
  }

  /** Nothing can be asked of it afterwards. */
  close(): void {
    // The empty object makes a second `close` do nothing.
    const { database } = this.#open ?? {};
    this.#open = undefined;
    database?.close();
  }

  get #prepared(): Open['prepared'] {
    if (!this.#open) throw new Error('The shared memory is closed');
    return this.#open.prepared;
  }

  /**
   * `work` must be synchronous, since COMMIT follows as soon as it returns. IMMEDIATE takes the
   * write lock before `work` starts, so waiting for another writer happens here; if that fails,
   * there is nothing to roll back.
   */
  #inTransaction(work: (prepared: Open['prepared']) => void): void {
    const prepared = this.#prepared;
    const database = this.#open?.database;
    database?.exec('BEGIN IMMEDIATE');
    try {
      work(prepared);
      database?.exec('COMMIT');
    } catch (error) {
      // SQLite may have rolled back by itself.
      if (database?.isTransaction) database.exec('ROLLBACK');
      throw error;
    }
  }
}

/**
 * Tables and indexes come first, then the removal of old versions, then the statements, which
 * can't be prepared without them. Any failure but that of the removal closes the connection and
 * goes to the constructor, which falls back to memory.
 */
function open(path: string): Open {
  const database = new DatabaseSync(path, { timeout: BUSY_TIMEOUT_MS });
  try {
    // Its side file is shared by processes of one machine only.
    if (!networkShare(path)) database.exec('PRAGMA journal_mode = WAL');
    database.exec(SCHEMA);
    try {
      // It has its own `try`, since a failure here would otherwise send the whole repository into
      // memory.
      database.exec(REMOVE_OLDER_VERSIONS);
    } catch {
      // Reads give the newest one anyway.
    }
    const prepared = Object.entries(statements).map(([name, sql]) => [name, database.prepare(sql)]);
    return { database, prepared: Object.fromEntries(prepared) };
  } catch (error) {
    database.close();
    throw error;
  }
}

/**
 * The order is that of the placeholders in `OF_SCOPE`. Type `a` and namespace `n` without role or
 * session give `['a', 'n', '', '']`.
 */
const valuesOf = ({ type, namespace, roleId, sessionId }: MemoryScope): [string, string, string, string] => [
  type,
  namespace,
  roleId || '',
  sessionId || '',
];

type Row = Record<string, SQLInputValue>;

const metadataOf = ({ metadata }: Row): Loose | undefined => (metadata ? JSON.parse(String(metadata)) : undefined);

const summaryOf = (row: Row): MemorySummary =>
  present({ key: String(row.key), metadata: metadataOf(row), updatedAt: Number(row.updated_at) });

/**
 * It needs a whole row: one from the `listSummaries` statement has no value, and parsing it would
 * throw.
 */
const entryOf = (row: Row): MemoryEntry =>
  present({
    ...summaryOf(row),
    id: String(row.id),
    scope: String(row.scope_type),
    namespace: String(row.namespace),
    value: JSON.parse(String(row.value)),
    roleId: row.role_id ? String(row.role_id) : undefined,
    sessionId: row.session_id ? String(row.session_id) : undefined,
    createdAt: Number(row.created_at),
  });
