// The device's file of task records and of the events that tell the vendor's service about them. It serves all accounts:
// the rows name their users.

import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync, type SQLTagStore } from 'node:sqlite';
import { setAsideIfDamaged } from '../../accounts/moving/databaseFiles.ts';

const BUSY_TIMEOUT_MS = 25;

/** `events_waiting` answers how much waits without touching the events, `tasks_repair` holds nothing as a rule. */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS metadata (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS tasks (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL,
    scope TEXT NOT NULL,
    request_id TEXT NOT NULL,
    at INTEGER NOT NULL,
    data TEXT NOT NULL,
    UNIQUE (user_id, scope, request_id)
  );
  CREATE INDEX IF NOT EXISTS tasks_user_scope ON tasks (user_id, scope, at DESC);
  CREATE INDEX IF NOT EXISTS tasks_repair ON tasks (user_id, at) WHERE data ->> '$.needsRepair';
  CREATE TABLE IF NOT EXISTS events (
    id TEXT PRIMARY KEY,
    semantic_key TEXT UNIQUE NOT NULL,
    user_id TEXT,
    at INTEGER NOT NULL,
    bytes INTEGER NOT NULL,
    state TEXT NOT NULL,
    data TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS events_queue ON events (state, user_id, at);
  CREATE INDEX IF NOT EXISTS events_waiting ON events (bytes) WHERE state = 'pending';
  CREATE TABLE IF NOT EXISTS schedule_owners (
    user_id TEXT NOT NULL,
    schedule_id TEXT NOT NULL,
    data TEXT NOT NULL,
    PRIMARY KEY (user_id, schedule_id)
  );
  CREATE TABLE IF NOT EXISTS diagnostics (code TEXT PRIMARY KEY, count INTEGER NOT NULL);`;

/** Files of earlier versions lack these columns, and so do new ones at first. */
const ADD_RUN_COLUMNS = `
  ALTER TABLE tasks ADD COLUMN run_id TEXT;
  ALTER TABLE tasks ADD COLUMN executor_run_id TEXT;
  ALTER TABLE tasks ADD COLUMN status TEXT;
  UPDATE tasks SET
    run_id = data ->> '$.properties.run_id',
    executor_run_id = data ->> '$.executorRunId',
    status = data ->> '$.status';
  DROP INDEX IF EXISTS tasks_run;`;

const RUN_INDEXES = `
  CREATE INDEX IF NOT EXISTS tasks_run_id ON tasks (run_id, status);
  CREATE INDEX IF NOT EXISTS tasks_executor_run ON tasks (executor_run_id, status);`;

function open(path: string): DatabaseSync {
  const database = new DatabaseSync(path, { timeout: BUSY_TIMEOUT_MS });
  try {
    // Nobody waits for the disk: after a power failure the last rows may be missing, the others aren't harmed.
    database.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;');
    database.exec(SCHEMA);
    const hasRuns = database.prepare(`SELECT 1 FROM pragma_table_info('tasks') WHERE name = 'run_id'`).get();
    if (!hasRuns) database.exec(`BEGIN IMMEDIATE; ${ADD_RUN_COLUMNS} COMMIT;`);
    database.exec(RUN_INDEXES);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}

export class EventsDatabase {
  /** Values stand in the statement's text as ${…} and are bound, never written into it. */
  readonly sql: SQLTagStore;
  readonly #database: DatabaseSync;

  /** Fails when the file can't be opened. A damaged one is set aside. */
  constructor(folder: string) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const path = join(folder, 'events.db');
    try {
      this.#database = open(path);
    } catch (error) {
      if (!setAsideIfDamaged(path, error)) throw error;
      this.#database = open(path);
    }
    this.sql = this.#database.createTagStore();
  }

  /** All of the work stands in the file, or nothing. Within another transaction it is a part of that one. */
  transaction<Result>(work: () => Result): Result {
    if (this.#database.isTransaction) return work();
    this.#database.exec('BEGIN IMMEDIATE');
    try {
      const result = work();
      this.#database.exec('COMMIT');
      return result;
    } catch (error) {
      // SQLite may have rolled back by itself.
      if (this.#database.isTransaction) this.#database.exec('ROLLBACK');
      throw error;
    }
  }

  close(): void {
    this.#database.close();
  }
}
