// The records of tasks, for whoever starts or ends one: a flat object, one in the main process. Nothing here waits or fails,
// except for `acceptance`, whose errors are for people: work goes on when it can't be recorded.

import type { TelemetryDiagnostics } from '../../../bridge/requests/telemetry.ts';
import { recordAcceptance } from './acceptance.ts';
import { DiagnosticCounts } from './counts.ts';
import { EventsDatabase } from './database.ts';
import type { TaskOwner, TelemetryIdentity } from './identity.ts';
import { TaskLifecycle } from './lifecycle.ts';
import { EventQueue, type EventSource } from './queue.ts';
import { summaryOf, TaskRecords } from './records.ts';
import { Upload } from './upload.ts';

const FLUSH_EVERY_MS = 10_000;
const PRUNE_EVERY_MS = 3_600_000;

export interface TelemetryOptions {
  /** Of the database. */
  readonly directory: string;
  readonly source: EventSource;
  /** Of the service. */
  readonly baseUrl: () => string;
  readonly identity: () => TelemetryIdentity | undefined;
  readonly fetch?: typeof fetch;
  readonly queueLimit?: number;
  readonly queueBytes?: number;
  /** Is told each code that is counted. */
  readonly warn?: (code: string) => void;
  readonly now?: () => number;
  readonly random?: () => number;
}

export type TelemetryClient = ReturnType<typeof openTelemetryClient>;

/** Fails when its database can't be opened. */
export function openTelemetryClient(options: TelemetryOptions) {
  const { identity, fetch: send = fetch, now = Date.now, random = Math.random } = options;
  const database = new EventsDatabase(options.directory);
  const counts = new DiagnosticCounts(database.sql, options.warn);
  const queue = new EventQueue(database, counts, { ...options, now, onFullBatch: () => setImmediate(flush) });
  const records = new TaskRecords(database, queue);
  const lifecycle = new TaskLifecycle({ database, queue, records, counts, identity, now });
  const upload = new Upload({ ...options, fetch: send, queue, counts, now, random });
  let timer: NodeJS.Timeout | undefined;
  let prunedAt = Number.NEGATIVE_INFINITY;

  const userId = () => identity()?.userId;

  function prune(): void {
    prunedAt = now();
    queue.prune();
  }

  /** The periodic work costs next to nothing as long as there is nothing to do. */
  function tidyUp(): void {
    if (now() - prunedAt >= PRUNE_EVERY_MS) prune();
    records.repair(userId() ?? '');
  }

  const flush = () => upload.flush(tidyUp);

  function start(launchType = 'normal'): void {
    database.transaction(() => {
      const launch = {
        launch_id: queue.appSessionId,
        launch_type: launchType,
        is_first_launch: !queue.knows('first_launch'),
      };
      queue.enqueue(queue.make('app_started', now(), undefined, launch));
      queue.remembered('first_launch', () => '1');
    });
    timer ??= setInterval(flush, FLUSH_EVERY_MS).unref();
    void flush();
  }

  function diagnostics(): TelemetryDiagnostics {
    const user = userId();
    const { retryAt } = upload;
    return {
      pending: unlessBroken(() => queue.count('pending')) ?? 0,
      pendingForCurrentUser: unlessBroken(() => queue.countWaitingOf(user ?? null)) ?? 0,
      rejected: unlessBroken(() => queue.count('rejected')) ?? 0,
      unresolved: unlessBroken(() => lifecycle.countInterrupted(user ?? '')) ?? 0,
      retryAt: retryAt > 0 ? new Date(retryAt).toISOString() : null,
      counters: counts.all(),
    };
  }

  unlessBroken(prune);
  return {
    diagnostics,
    flush,
    start: harmless(start),
    /** From which moment on scheduled runs count: that of the first call on this device. */
    measurementStart: harmless(() => Number(queue.remembered('measurement_start', () => String(now())))),
    note: (code: string, count?: number) => counts.note(code, count),
    noteOnce: (code: string, thing: string) => counts.noteOnce(code, thing),

    begin: harmless((...start: Parameters<TaskLifecycle['begin']>) => lifecycle.begin(...start)),
    finish: harmless((...end: Parameters<TaskLifecycle['finish']>) => lifecycle.finish(...end)),
    attemptRun: harmless((runId: string) => lifecycle.attemptRun(runId)),
    finishRun: harmless((...end: Parameters<TaskLifecycle['finishRun']>) => lifecycle.finishRun(...end)),
    retryTask: harmless((rootTaskId: string) => lifecycle.retryTask(rootTaskId)),
    acceptance: (rootTaskId: string, decision: string) =>
      recordAcceptance({ database, queue, records, counts, identity, now }, rootTaskId, decision),

    /** Of the signed-in user. */
    findRequest: harmless((scope: string, requestId: string) => {
      const task = records.ofRequest(userId() ?? '', scope, requestId);
      return task && summaryOf(task);
    }),
    list(scope?: string, runId?: string) {
      const user = userId();
      return (user && unlessBroken(() => records.list(user, { scope, runId }).map(summaryOf))) || [];
    },

    /** For whom work that starts by itself now would be recorded. */
    currentOwner: harmless((): TaskOwner | undefined => {
      const user = identity();
      return user && { userId: user.userId, orgId: user.orgId };
    }),
    rememberSchedule: harmless((scheduleId: string, owner: TaskOwner) => {
      const user = userId();
      if (user) {
        database.sql.run`INSERT OR REPLACE INTO schedule_owners (user_id, schedule_id, data)
          VALUES (${user}, ${scheduleId}, ${JSON.stringify(owner)})`;
      }
    }),
    scheduleOwner: harmless((scheduleId: string): TaskOwner | undefined => {
      const row = database.sql.get`SELECT data FROM schedule_owners
        WHERE user_id = ${userId() ?? ''} AND schedule_id = ${scheduleId}`;
      return row && JSON.parse(String(row.data));
    }),

    /** What comes later isn't recorded. */
    stop(): void {
      clearInterval(timer);
      upload.stop();
      unlessBroken(() => database.close());
    },
  };
}

/** Nothing when the work fails. */
function unlessBroken<Result>(work: () => Result): Result | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}

const harmless =
  <Args extends readonly unknown[], Result>(work: (...args: Args) => Result) =>
  (...args: Args): Result | undefined =>
    unlessBroken(() => work(...args));
