// Every piece of work that a person or a schedule hands to the system is a task: accepted once, ended once. What can't be
// recorded properly isn't recorded at all, only counted.

import { randomUUID } from 'node:crypto';
import { errorCode, failedStatus, type TelemetryErrorCode, taskFailureCode } from '../../../base/errors/taskFailure.ts';
import type { Loose } from '../../../base/loose.ts';
import type { TaskStatus } from '../../../bridge/requests/telemetry.ts';
import type { DiagnosticCounts } from './counts.ts';
import type { EventsDatabase } from './database.ts';
import type { TaskOwner, TelemetryIdentity } from './identity.ts';
import type { EventQueue } from './queue.ts';
import type { TaskRecord, TaskRecords } from './records.ts';

const MAX_REQUEST_ID = 128;

/** Times are ISO texts. */
export interface TaskStart {
  /** Where the request's id is unique: a conversation's id, or "task:", "workflow:" or "cron:" with an id. */
  readonly scope: string;
  /** The same request is one task, however often it comes. */
  readonly requestId: string;
  /** "manual" unless it began by itself; then `owner` says who had set it up. */
  readonly runType?: string | undefined;
  readonly owner?: TaskOwner | undefined;
  readonly engineSessionId?: string | undefined;
  readonly workflowId?: string | undefined;
  readonly runId?: string | undefined;
  /** The engine's run, when that is another one. */
  readonly executorRunId?: string | undefined;
  readonly scheduleId?: string | undefined;
  readonly scheduledFor?: string | undefined;
  readonly triggeredAt?: string | undefined;
  /** For work that began before now: its end has to come with its duration. */
  readonly acceptedAt?: string | undefined;
  readonly retryOfRootTaskId?: string | undefined;
}

/** The end of work that was measured elsewhere. */
export interface TaskEnd {
  /** ISO time. */
  readonly at: string;
  readonly durationMs: number;
}

export type EndedStatus = Exclude<TaskStatus, 'accepted'>;

export interface LifecycleNeeds {
  readonly database: EventsDatabase;
  readonly queue: EventQueue;
  readonly records: TaskRecords;
  readonly counts: DiagnosticCounts;
  readonly identity: () => TelemetryIdentity | undefined;
  readonly now: () => number;
}

export class TaskLifecycle {
  readonly #needs: LifecycleNeeds;
  /** By `performance.now()`, since the clock may be set meanwhile. */
  readonly #startedAt = new Map<string, number>();
  /** What the last exit of the application broke off. */
  readonly #interrupted: Set<string>;

  constructor(needs: LifecycleNeeds) {
    this.#needs = needs;
    this.#interrupted = new Set(needs.records.unfinishedIds());
  }

  /** The task's id, also when the same request has come before. Nothing when it can't be recorded. */
  begin(start: TaskStart): string | undefined {
    const { counts, database, records } = this.#needs;
    const identity = this.#needs.identity();
    const refusal = refusalOf(start, identity);
    if (refusal) counts.note(refusal);
    if (refusal || !identity) return undefined;
    return database.transaction(() => {
      const known = records.ofRequest(identity.userId, start.scope, start.requestId);
      return known?.id ?? this.#accept(start, identity);
    });
  }

  #accept(start: TaskStart, { userId, orgId }: TelemetryIdentity): string {
    const { queue, records, now } = this.#needs;
    const { scope, runId, workflowId, scheduleId, executorRunId = runId } = start;
    const acceptedAt = start.acceptedAt ?? new Date(now()).toISOString();
    const id = randomUUID();
    const properties = propertiesOf(id, start);
    const event = (name: string, more: Loose = {}) =>
      queue.make(name, Date.parse(acceptedAt), { userId, orgId }, { ...properties, ...more });
    const { scheduledFor = acceptedAt, triggeredAt = acceptedAt } = start;
    const happened = [
      event('task_started', { accepted_at: acceptedAt, task_valid: true }),
      ...(workflowId && runId ? [event('workflow_started')] : []),
      ...(scheduleId && runId
        ? [event('scheduled_run_started', { scheduled_for: scheduledFor, triggered_at: triggeredAt })]
        : []),
    ];
    const task: TaskRecord = {
      ...{ id, scope, executorRunId: executorRunId ?? null, userId, orgId, attemptCount: 1, acceptedAt },
      ...{ status: 'accepted', acceptance: 'pending', properties, events: [], needsRepair: false },
    };
    records.save(task, happened);
    if (!start.acceptedAt) this.#startedAt.set(id, performance.now());
    return id;
  }

  /** Only the first end counts. */
  finish(
    rootTaskId: string | undefined,
    status: EndedStatus,
    code: TelemetryErrorCode | null = null,
    attemptCount = 1,
    fact?: TaskEnd,
  ): void {
    const { counts, database, records } = this.#needs;
    if (!rootTaskId) return;
    database.transaction(() => {
      const task = records.get(rootTaskId);
      if (task?.status !== 'accepted') return;
      const end = fact ?? this.#measuredEnd(rootTaskId);
      if (end) this.#end(task, status, { code, attemptCount, ...end });
      else counts.note('recovery_unresolved');
    });
  }

  #measuredEnd(rootTaskId: string): TaskEnd | undefined {
    const startedAt = this.#startedAt.get(rootTaskId);
    if (startedAt === undefined) return undefined;
    const at = new Date(this.#needs.now()).toISOString();
    return { at, durationMs: Math.round(performance.now() - startedAt) };
  }

  #end(
    task: TaskRecord,
    status: EndedStatus,
    { code, at, ...end }: TaskEnd & { readonly code: TelemetryErrorCode | null; readonly attemptCount: number },
  ): void {
    const { queue, records } = this.#needs;
    const attemptCount = Math.max(1, task.attemptCount, Math.floor(end.attemptCount));
    const properties = {
      ...task.properties,
      status,
      finished_at: at,
      duration_ms: Math.max(0, end.durationMs),
      attempt_count: attemptCount,
      error_code: reportedCode(status, code),
    };
    const names = [
      'task_finished',
      ...(task.properties.workflow_id ? ['workflow_finished'] : []),
      ...(task.properties.schedule_id ? ['scheduled_run_finished'] : []),
    ];
    const happened = names.map((name) => queue.make(name, Date.parse(at), task, properties));
    records.save({ ...task, status, attemptCount }, happened);
    this.#startedAt.delete(task.id);
    this.#interrupted.delete(task.id);
  }

  /** A step of the run is done again. */
  attemptRun(runId: string): void {
    this.#attempt(() => this.#needs.records.ofRun(runId));
  }

  /** The task goes on after it was broken off. */
  retryTask(rootTaskId: string): void {
    this.#attempt(() => this.#needs.records.get(rootTaskId));
  }

  #attempt(find: () => TaskRecord | undefined): void {
    const { database, records } = this.#needs;
    database.transaction(() => {
      const task = find();
      if (task?.status === 'accepted') records.save({ ...task, attemptCount: task.attemptCount + 1 });
    });
  }

  finishRun(runId: string, status: EndedStatus, error?: unknown): void {
    const code = errorCode(error);
    const task = this.#needs.records.ofRun(runId);
    this.finish(task?.id, status === 'failed' ? failedStatus(code) : status, code);
  }

  /** How many tasks of this user the last exit broke off. */
  countInterrupted(userId: string): number {
    const tasks = [...this.#interrupted].map((id) => this.#needs.records.get(id));
    return tasks.filter((task) => task?.userId === userId && task.status === 'accepted').length;
  }
}

/** Why a task can't be recorded. Automatic work counts only while whoever set it up is signed in. */
function refusalOf(start: TaskStart, identity: TelemetryIdentity | undefined): string | undefined {
  const { runType = 'manual', owner, requestId, scheduleId, scheduledFor } = start;
  if (!identity) return 'identity_unknown';
  const isTheirs = owner?.userId === identity.userId && owner.orgId === identity.orgId;
  if ((runType !== 'manual' || owner) && !isTheirs) return 'automatic_owner_unknown';
  if (!requestId || requestId.length > MAX_REQUEST_ID) return 'invalid_request_id';
  return scheduleId && !scheduledFor ? 'runtime_schedule_time_missing' : undefined;
}

function propertiesOf(id: string, start: TaskStart): Loose {
  const { engineSessionId, runType = 'manual', workflowId, runId, scheduleId, requestId, retryOfRootTaskId } = start;
  return {
    root_task_id: id,
    engine_session_id: engineSessionId ?? null,
    feature_id: scheduleId ? 'scheduled_run' : workflowId ? 'workflow_run' : 'chat_task',
    scenario_id: 'custom',
    run_type: runType,
    actor_type: runType === 'manual' ? 'user' : 'system',
    workflow_id: workflowId ?? null,
    run_id: runId ?? null,
    schedule_id: scheduleId ?? null,
    request_id: requestId,
    ...(retryOfRootTaskId && { retry_of_root_task_id: retryOfRootTaskId }),
  };
}

function reportedCode(status: EndedStatus, code: TelemetryErrorCode | null): string | null {
  if (status === 'success') return null;
  if (status === 'cancelled') return 'USER_CANCELLED';
  return status === 'timeout' ? 'EXECUTION_TIMEOUT' : (taskFailureCode(code) ?? 'UNKNOWN');
}
