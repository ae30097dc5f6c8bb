// The database in which Hermes keeps its sessions. Its tables have grown over time: a column that isn't there adds nothing. It
// is opened for each question and only read.

import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { pathToFileURL } from 'node:url';
import { isRecord, jsonIn, number, record, text } from '../../../base/loose.ts';
import type { ForeignSession, SessionLimits, SessionRef } from './session.ts';
import { absolutePath, Turns, titleFrom, validTime } from './turns.ts';

/**
 * Answers three questions about the database: which sessions there are, in which folders they ran,
 * and what one of them says. Each goes through withDatabase, which opens a HermesDatabase, asks,
 * closes it and turns an error into undefined. The constructor first notes which columns the two
 * tables have, and the later SQL is built from that. A session that was continued is gathered by
 * chainFrom and read part by part into a single Turns.
 */
export const HERMES_DB = 'state.db';
const HERMES_CHAIN_MAX = 200;
/**
 * Holds for each part of a chain, not for the whole session.
 */
const HERMES_ROWS_MAX = 20_000;
const BUSY_TIMEOUT_MS = 2000;
const JSON_MARK = '\0json:';

type Row = Readonly<Record<string, unknown>>;

/**
 * Owns one open connection, so it belongs in a "using" declaration, which closes it when the block
 * is left.
 */
class HermesDatabase implements Disposable {
  readonly #database: DatabaseSync;
  readonly #sessions: ReadonlySet<string>;
  readonly #messages: ReadonlySet<string>;

  constructor(path: string) {
    const url = pathToFileURL(path);
    // Otherwise looking at it would leave side files in the other assistant's folder.
    const isAtRest = ['-wal', '-journal'].every((ending) => !existsSync(path + ending));
    // Tells SQLite that the file won't change, so it neither locks it nor looks for a journal.
    // With a -wal or -journal file present that would be wrong, as changes still standing there
    // would be missed.
    if (isAtRest) url.searchParams.set('immutable', '1');
    this.#database = new DatabaseSync(url, { readOnly: true, timeout: BUSY_TIMEOUT_MS });
    this.#sessions = this.#columns('sessions');
    this.#messages = this.#columns('messages');
  }

  [Symbol.dispose](): void {
    this.#database.close();
  }

  /**
   * Speaks of the sessions table alone; columns of messages are looked up in #messages.
   */
  has(...columns: readonly string[]): boolean {
    return columns.every((column) => this.#sessions.has(column));
  }

  /**
   * Values are bound to the question marks. All rows are loaded at once, which is why messagesOf
   * iterates instead.
   */
  ask(sql: string, ...values: readonly string[]): readonly Row[] {
    return this.#database.prepare(sql).all(...values);
  }

  /** Those of the wanted columns that there are. */
  session(id: string, columns: readonly string[]): Row | undefined {
    const known = columns.filter((column) => this.has(column));
    // Column names can't be bound, so they stand in the SQL itself and must be fixed names from
    // the code. A column left out here is simply undefined in the row.
    return this.ask(`SELECT ${known.join(', ')} FROM sessions WHERE id = ?`, id)[0];
  }

  /** Messages that were taken back are still there. */
  get live(): string {
    // NULL counts as live; 0 alone hides a message. TRUE keeps the conditions valid where the
    // column is missing.
    return this.#messages.has('active') ? '(active IS NULL OR active <> 0)' : 'TRUE';
  }

  messagesOf(id: string): IterableIterator<Row> {
    const time = this.#messages.has('timestamp') ? ', timestamp' : '';
    const order = this.#messages.has('id') ? 'id' : 'rowid';
    const sql = `SELECT role, content${time} FROM messages
      WHERE session_id = ? AND ${this.live} ORDER BY ${order} LIMIT ${HERMES_ROWS_MAX}`;
    // Rows are fetched as the caller loops, so the loop has to end before the database is closed.
    return this.#database.prepare(sql).iterate(id);
  }

  #columns(table: string): ReadonlySet<string> {
    const columns = this.ask('SELECT name FROM pragma_table_info(?)', table).map(({ name }) => String(name));
    // SQLite returns no rows for an unknown table instead of failing, so the error is raised here
    // and withDatabase treats the file as unreadable.
    if (columns.length === 0) throw new Error(`no table ${table}`);
    return new Set(columns);
  }
}

/** Nothing without a database that can be read. */
function withDatabase<Answer>(root: string, question: (database: HermesDatabase) => Answer): Answer | undefined {
  const path = join(root, HERMES_DB);
  try {
    if (!statSync(path).isFile()) return undefined;
    using database = new HermesDatabase(path);
    // The database closes right after this, so a question must return finished values and no open
    // iterator.
    return question(database);
  } catch {
    return undefined; // it isn't there, is damaged, or is another kind of database
  }
}

/**
 * The database counts in seconds: 1700000000.5 becomes 1700000000500. Anything but a number gives
 * null.
 */
const secondsToMs = (seconds: unknown) => (typeof seconds === 'number' ? validTime(seconds * 1000) : null);

/** `ids` are those of all sessions, also of the ones that helpers and tools had. */
export function listHermesDbSessions(root: string): {
  readonly refs: readonly SessionRef[];
  readonly ids: ReadonlySet<string>;
} {
  const found = withDatabase(root, (database) => {
    const { live } = database;
    const lastActive = ['ended_at', 'started_at'].filter((column) => database.has(column));
    // A session is listed if the user has a live message in it. Those with a parent are left out,
    // since a continuation is read together with its head.
    const conditions = [
      `id IN (SELECT session_id FROM messages WHERE role = 'user' AND ${live})`,
      ...(database.has('parent_session_id') ? ['parent_session_id IS NULL'] : []),
      ...(database.has('source') ? [`(source IS NULL OR source <> 'tool')`] : []),
    ];
    // The first time that isn't NULL wins: the end, then the start, then 0. There are two zeros
    // because COALESCE needs at least two arguments, even when neither column exists.
    const sql = `SELECT id, COALESCE(${[...lastActive, '0', '0'].join(', ')}) AS last FROM sessions
      WHERE ${conditions.join(' AND ')} ORDER BY last DESC`;
    const refs = database.ask(sql).map(
      ({ id, last }): SessionRef => ({
        id: String(id),
        path: join(root, HERMES_DB),
        mtimeMs: number(last) * 1000,
        size: 0,
      }),
    );
    return { refs, ids: new Set(database.ask('SELECT id FROM sessions').map(({ id }) => String(id))) };
  });
  return found ?? { refs: [], ids: new Set() };
}

export const hermesDbFolders = (root: string): readonly string[] =>
  withDatabase(root, (database) => {
    if (!database.has('cwd')) return [];
    const own = database.has('parent_session_id') ? 'WHERE parent_session_id IS NULL' : '';
    return database.ask(`SELECT DISTINCT cwd FROM sessions ${own}`).map(({ cwd }) => absolutePath(cwd));
  }) ?? [];

export const readHermesDbSession = (root: string, id: string, limits: SessionLimits): ForeignSession | undefined =>
  withDatabase(root, (database) => {
    const columns = ['id', 'title', 'started_at', 'ended_at', 'end_reason', 'cwd'];
    const head = database.session(id, columns);
    if (!head) return undefined;
    const turns = new Turns(limits);
    const parts = chainFrom(database, head);
    // All parts feed the same Turns, so the limits apply to the chain as a whole.
    for (const part of parts) {
      let rows = 0;
      for (const { role, content, timestamp } of database.messagesOf(String(part.id))) {
        rows += 1;
        turns.add({ role, content: hermesContent(content), at: secondsToMs(timestamp) });
      }
      // Exactly as many rows as the limit means that more may have been cut off.
      if (rows === HERMES_ROWS_MAX) turns.markTruncated();
    }
    const session = turns.session(id, absolutePath(head.cwd), titleFrom(head.title));
    // The start comes from the head, the end from the last part. If that part has no end yet, its
    // start is used.
    const last = parts.at(-1);
    return (
      session && {
        ...session,
        startedAt: session.startedAt ?? secondsToMs(head.started_at),
        updatedAt: session.updatedAt ?? secondsToMs(last?.ended_at) ?? secondsToMs(last?.started_at),
      }
    );
  });

/** A session that became too long goes on in another one. */
function chainFrom(database: HermesDatabase, head: Row): readonly Row[] {
  const parts = [head];
  // Without these columns a continuation can't be told from other children, so the head stands
  // alone.
  if (!database.has('parent_session_id', 'end_reason', 'ended_at', 'started_at')) return parts;
  const sql = `SELECT id, started_at, ended_at, end_reason FROM sessions
    WHERE parent_session_id = ? ORDER BY started_at`;
  while (parts.length < HERMES_CHAIN_MAX) {
    const { id, end_reason, ended_at } = record(parts.at(-1));
    if (end_reason !== 'compression' || typeof ended_at !== 'number') break;
    // A continuation starts no earlier than its parent ended. If the parent ended at 100 and
    // children started at 90, 100 and 130, the one at 100 is taken. The check against parts keeps
    // a circle of parents from being followed.
    const next = database
      .ask(sql, String(id))
      .find((child) => number(child.started_at, -1) >= ended_at && !parts.some((part) => part.id === child.id));
    if (!next) break;
    parts.push(next);
  }
  return parts;
}

/** Lists of blocks are stored as JSON, with or without a mark before it. */
export function hermesContent(stored: unknown): unknown {
  const content = text(stored);
  const isMarked = content.startsWith(JSON_MARK);
  const plain = isMarked ? content.slice(JSON_MARK.length) : content;
  // Unmarked text is parsed only if it looks like a JSON list; all else is returned unchanged.
  if (!isMarked && !(plain.startsWith('[') && plain.trimEnd().endsWith(']'))) return plain;
  const parsed = jsonIn(plain);
  // Text in brackets that somebody typed stays text: "[1, 2]" parses, but its items are no
  // records. A list of objects is handed on as blocks.
  return typeof parsed === 'string' || (Array.isArray(parsed) && parsed.every(isRecord)) ? parsed : plain;
}
