// Events for the vendor's telemetry service, on disk until it has them. Each stands there once, whatever became of it; only
// what the service took or refused for good, or what nobody fetched for 90 days, leaves the queue.

import { randomUUID } from 'node:crypto';
import { type Loose, list, number, record, text } from '../../../base/loose.ts';
import type { DiagnosticCounts } from './counts.ts';
import type { EventsDatabase } from './database.ts';
import type { TaskOwner } from './identity.ts';

export const KEPT_MS = 90 * 86_400_000;
const MAX_WAITING = 50_000;
const MAX_WAITING_BYTES = 20 * 1024 * 1024;
const MAX_PROPERTIES_BYTES = 4096;
/** So many waiting events are worth an upload at once. */
const FULL_BATCH = 20;
const MAX_BATCH = 50;
const MAX_BATCH_BYTES = 255 * 1024;
const FINAL_REFUSALS = ['invalid_event', 'invalid_properties', 'identity_mismatch', 'semantic_conflict'];

/** What each event tells of the application. */
export interface EventSource {
  readonly environment: string;
  readonly appVersion: string;
  readonly os: string;
  readonly edition: string;
}

/** As it travels. */
export interface TelemetryEvent {
  readonly event_id: string;
  readonly event_name: string;
  readonly schema_version: 1;
  /** ISO time. */
  readonly occurred_at: string;
  readonly source: 'desktop';
  readonly environment: string;
  readonly user_id: string | null;
  readonly org_id: string | null;
  readonly install_id: string;
  readonly app_session_id: string;
  readonly app_version: string;
  readonly os: string;
  readonly edition: string;
  readonly properties: Loose;
}

/** Events of one user, or of none. */
export interface EventBatch {
  readonly userId: string | null;
  readonly events: readonly TelemetryEvent[];
}

export interface QueueOptions {
  readonly source: EventSource;
  readonly queueLimit?: number;
  readonly queueBytes?: number;
  readonly now: () => number;
  readonly onFullBatch: () => void;
}

export class EventQueue {
  /** Of this run of the application. */
  readonly appSessionId = randomUUID();
  readonly installId: string;
  readonly #database: EventsDatabase;
  readonly #counts: DiagnosticCounts;
  readonly #options: QueueOptions;

  constructor(database: EventsDatabase, counts: DiagnosticCounts, options: QueueOptions) {
    this.#database = database;
    this.#counts = counts;
    this.#options = options;
    this.installId = this.remembered('install_id', randomUUID);
  }

  /** A fact about this installation, which stays as it was first. */
  remembered(key: string, first: () => string): string {
    const { sql } = this.#database;
    const known = sql.get`SELECT value FROM metadata WHERE key = ${key}`;
    if (known) return text(known.value);
    const value = first();
    sql.run`INSERT INTO metadata (key, value) VALUES (${key}, ${value})`;
    return value;
  }

  knows(key: string): boolean {
    return this.#database.sql.get`SELECT 1 FROM metadata WHERE key = ${key}` !== undefined;
  }

  make(name: string, at: number, owner: TaskOwner | undefined, properties: Loose): TelemetryEvent {
    const { environment, appVersion, os, edition } = this.#options.source;
    return {
      event_id: randomUUID(),
      event_name: name,
      schema_version: 1,
      occurred_at: new Date(at).toISOString(),
      source: 'desktop',
      environment,
      user_id: owner?.userId ?? null,
      org_id: owner?.orgId ?? null,
      install_id: this.installId,
      app_session_id: this.appSessionId,
      app_version: appVersion,
      os,
      edition,
      properties,
    };
  }

  /** False when there is no room: then the caller tries again later. */
  enqueue(event: TelemetryEvent): boolean {
    const { sql } = this.#database;
    const { event_id, event_name, occurred_at, user_id, properties } = event;
    if (Buffer.byteLength(JSON.stringify(properties)) > MAX_PROPERTIES_BYTES) {
      this.#counts.note('invalid_properties');
      return true;
    }
    const key = semanticKeyOf(event);
    if (sql.get`SELECT 1 FROM events WHERE semantic_key = ${key}`) return true;
    const { queueLimit = MAX_WAITING, queueBytes = MAX_WAITING_BYTES, onFullBatch } = this.#options;
    const content = JSON.stringify(event);
    const bytes = Buffer.byteLength(content);
    const waiting = sql.get`SELECT count(*) AS count, total(bytes) AS bytes
      FROM events INDEXED BY events_waiting WHERE state = 'pending'`;
    const count = number(waiting?.count);
    if (count >= queueLimit || number(waiting?.bytes) + bytes > queueBytes) {
      this.#counts.note(`queue_full:${event_name}`);
      return false;
    }
    sql.run`INSERT INTO events (id, semantic_key, user_id, at, bytes, state, data)
      VALUES (${event_id}, ${key}, ${user_id}, ${Date.parse(occurred_at)}, ${bytes}, 'pending', ${content})`;
    if (count + 1 === FULL_BATCH) onFullBatch();
    return true;
  }

  /** The oldest that may be sent while this user is signed in. */
  nextBatch(userId: string | null): EventBatch | undefined {
    const rows = this.#database.sql.all`SELECT user_id, data FROM events
      WHERE state = 'pending' AND (user_id IS NULL OR user_id = ${userId}) ORDER BY at, rowid LIMIT ${MAX_BATCH}`;
    const [first] = rows;
    if (!first) return undefined;
    const events: TelemetryEvent[] = [];
    let bytes = '[]'.length;
    for (const { user_id, data } of rows) {
      if (user_id !== first.user_id) continue;
      bytes += Buffer.byteLength(text(data)) + (events.length > 0 ? ','.length : 0);
      if (bytes > MAX_BATCH_BYTES) break;
      events.push(JSON.parse(text(data)));
    }
    return { userId: text(first.user_id) || null, events };
  }

  /** Takes the service's answer for each event. Whether it has decided on all of them. */
  settle({ events }: EventBatch, results: unknown): boolean {
    const { sql } = this.#database;
    const undecided = new Set(events.map(({ event_id }) => event_id));
    this.#database.transaction(() => {
      for (const { event_id, status, code } of list(results).map(record)) {
        const id = text(event_id);
        if (!undecided.has(id)) continue;
        if (status === 'accepted' || status === 'duplicate') {
          // Its key stays, so that it isn't queued again.
          sql.run`UPDATE events SET state = 'delivered', data = '', bytes = 0 WHERE id = ${id} AND state = 'pending'`;
        } else if (status === 'rejected' && FINAL_REFUSALS.includes(text(code))) {
          sql.run`UPDATE events SET state = 'rejected' WHERE id = ${id} AND state = 'pending'`;
          this.#counts.note(`rejected:${code}`);
        } else continue;
        undecided.delete(id);
      }
    });
    return undecided.size === 0;
  }

  /** Removes what is too old, tasks included. */
  prune(): void {
    const { sql } = this.#database;
    const oldest = this.#options.now() - KEPT_MS;
    this.#database.transaction(() => {
      const expired = sql.all`SELECT data ->> '$.event_name' AS name, count(*) AS count FROM events
        WHERE state = 'pending' AND at < ${oldest} GROUP BY name`;
      for (const { name, count } of expired) this.#counts.note(`queue_expired:${name}`, number(count));
      sql.run`DELETE FROM events WHERE at < ${oldest}`;
      sql.run`DELETE FROM tasks WHERE at < ${oldest}`;
    });
  }

  /** Those of all users. */
  count(state: 'pending' | 'rejected'): number {
    return number(this.#database.sql.get`SELECT count(*) AS count FROM events WHERE state = ${state}`?.count);
  }

  countWaitingOf(userId: string | null): number {
    const row = this.#database.sql.get`SELECT count(*) AS count FROM events
      WHERE state = 'pending' AND user_id IS ${userId}`;
    return number(row?.count);
  }
}

/** What an event is about: the same thing is told once. */
function semanticKeyOf({ event_name: name, properties }: TelemetryEvent): string {
  const { launch_id, acceptance_id, root_task_id, run_id } = properties;
  if (name === 'app_started') return `${name}:${launch_id}`;
  if (name === 'task_acceptance_recorded') return `${name}:${acceptance_id}`;
  // A workflow may end before it got a run.
  return `${name}:${name.startsWith('task_') ? root_task_id : (run_id ?? root_task_id)}`;
}
