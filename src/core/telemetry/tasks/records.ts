// The records of tasks on disk. A record keeps all events that tell about it, so that those for which the queue had no room
// are queued later.

import { type Loose, text } from '../../../base/loose.ts';
import type { TaskStatus, TaskSummary } from '../../../bridge/requests/telemetry.ts';
import type { EventsDatabase } from './database.ts';
import type { EventQueue, TelemetryEvent } from './queue.ts';

const MAX_LISTED = 50;
const MAX_REPAIRED = 50;

export interface TaskRecord {
  readonly id: string;
  /** Within which `request_id` is unique. */
  readonly scope: string;
  readonly executorRunId: string | null;
  readonly userId: string;
  readonly orgId: string | null;
  readonly attemptCount: number;
  /** ISO time. */
  readonly acceptedAt: string;
  readonly status: TaskStatus;
  readonly acceptance: TaskSummary['acceptance'];
  /** Stand in each of its events. */
  readonly properties: Loose;
  readonly events: readonly TelemetryEvent[];
  /** An event is still to be queued. */
  readonly needsRepair: boolean;
}

export interface TaskFilter {
  readonly scope?: string | undefined;
  readonly runId?: string | undefined;
}

type Row = Readonly<Record<string, unknown>> | undefined;

export class TaskRecords {
  readonly #database: EventsDatabase;
  readonly #queue: EventQueue;

  constructor(database: EventsDatabase, queue: EventQueue) {
    this.#database = database;
    this.#queue = queue;
  }

  get(id: string): TaskRecord | undefined {
    return taskIn(this.#database.sql.get`SELECT data FROM tasks WHERE id = ${id}`);
  }

  ofRequest(userId: string, scope: string, requestId: string): TaskRecord | undefined {
    return taskIn(this.#database.sql.get`SELECT data FROM tasks
      WHERE user_id = ${userId} AND scope = ${scope} AND request_id = ${requestId}`);
  }

  /** The newest one that hasn't ended. */
  ofRun(runId: string): TaskRecord | undefined {
    return taskIn(this.#database.sql.get`SELECT data FROM tasks
      WHERE (run_id = ${runId} OR executor_run_id = ${runId}) AND status = 'accepted'
      ORDER BY at DESC, rowid DESC LIMIT 1`);
  }

  unfinishedIds(): readonly string[] {
    return this.#database.sql.all`SELECT id FROM tasks WHERE status = 'accepted'`.map(({ id }) => text(id));
  }

  /** Newest first. */
  list(userId: string, { scope, runId }: TaskFilter): readonly TaskRecord[] {
    const { sql } = this.#database;
    const wanted = scope ?? null;
    // Few tasks have to do with a run, many with a user: the plus sign keeps the index of users out of it.
    const rows = runId
      ? sql.all`SELECT data FROM tasks
          WHERE (run_id = ${runId} OR executor_run_id = ${runId}) AND +user_id = ${userId}
            AND scope = ifnull(${wanted}, scope)
          ORDER BY at DESC, rowid DESC LIMIT ${MAX_LISTED}`
      : sql.all`SELECT data FROM tasks WHERE user_id = ${userId} AND scope = ifnull(${wanted}, scope)
          ORDER BY at DESC, rowid DESC LIMIT ${MAX_LISTED}`;
    return rows.flatMap((row) => taskIn(row) ?? []);
  }

  /** Keeps the task as it is now, and tells the service what happened. */
  save(task: TaskRecord, happened: readonly TelemetryEvent[] = []): void {
    this.#database.transaction(() => {
      const needsRepair = this.#enqueue(happened) || task.needsRepair;
      this.#write({ ...task, events: [...task.events, ...happened], needsRepair });
    });
  }

  /** Queues what found no room before; ends with the first task that still finds none. */
  repair(userId: string): void {
    this.#database.transaction(() => {
      const rows = this.#database.sql.all`SELECT data FROM tasks
        WHERE user_id = ${userId} AND data ->> '$.needsRepair' ORDER BY at LIMIT ${MAX_REPAIRED}`;
      for (const row of rows) {
        const task = taskIn(row);
        if (!task) continue;
        const needsRepair = this.#enqueue(task.events);
        this.#write({ ...task, needsRepair });
        if (needsRepair) return;
      }
    });
  }

  /** Whether one found no room. */
  #enqueue(events: readonly TelemetryEvent[]): boolean {
    return events.map((event) => this.#queue.enqueue(event)).includes(false);
  }

  #write(task: TaskRecord): void {
    const { id, userId, scope, acceptedAt, executorRunId, status, properties } = task;
    const [requestId, runId] = [text(properties.request_id), text(properties.run_id) || null];
    this.#database.sql.run`
      INSERT INTO tasks (id, user_id, scope, request_id, at, data, run_id, executor_run_id, status)
      VALUES (${id}, ${userId}, ${scope}, ${requestId}, ${Date.parse(acceptedAt)}, ${JSON.stringify(task)},
        ${runId}, ${executorRunId}, ${status})
      ON CONFLICT (id) DO UPDATE SET data = excluded.data, status = excluded.status`;
  }
}

export const summaryOf = ({
  id,
  scope,
  executorRunId,
  properties,
  acceptedAt,
  status,
  acceptance,
}: TaskRecord): TaskSummary => ({
  rootTaskId: id,
  scope,
  runId: text(properties.run_id) || null,
  executorRunId,
  acceptedAt,
  status,
  acceptance,
});

const taskIn = (row: Row): TaskRecord | undefined => row && JSON.parse(text(row.data));
