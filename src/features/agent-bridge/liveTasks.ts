// What is going on and what is planned, as one list: runs of workflows, tasks on the agent's board, and its scheduled jobs.
// When one of them can't be read, the others still stand in it.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { present } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';

/** Times are milliseconds since 1970, here and below. */
export interface LiveRun {
  readonly id: string;
  readonly workflowId: string;
  readonly workflowName?: string | undefined;
  readonly status: string;
  /**
   * A run without it is sorted behind the others, yet its item shows the current time.
   */
  readonly startedAt?: number | undefined;
  readonly completedAt?: number | undefined;
}

export interface KanbanTask {
  readonly id: string;
  readonly title: string;
  readonly status: string;
  readonly body?: string;
  readonly result?: string;
  readonly assignee?: string;
  readonly priority?: number;
  readonly createdAt?: number;
  readonly startedAt?: number;
  readonly completedAt?: number;
}

export interface ScheduledJob {
  readonly id: string;
  readonly name?: string;
  readonly state?: string;
  readonly enabled: boolean;
  readonly prompt?: string;
  readonly cron?: string;
  readonly lastFiredAt?: number;
  readonly nextRunAt?: number;
  readonly lastError?: string;
}

export interface RealtimeTaskItem {
  /**
   * Begins with `wf:`, `kanban:` or `cron:`, so equal ids from different sources stay apart.
   */
  readonly id: string;
  readonly source: 'workflow' | 'kanban' | 'cron';
  readonly name: string;
  /**
   * The states of all sources come down to these four. What gets lost on the way is still in
   * `rawStatus`.
   */
  readonly status: 'success' | 'failed' | 'running' | 'pending';
  /** In the source's own words. */
  readonly rawStatus: string;
  readonly detail?: string | undefined;
  readonly createdAt: number;
  readonly updatedAt: number;
  /** Where the application shows it. */
  readonly route?: string;
  readonly workflowId?: string;
  readonly runId?: string;
  readonly assignee?: string | undefined;
  readonly priority?: number | undefined;
  readonly cronExpr?: string | undefined;
  readonly nextRunAt?: number | undefined;
}

/** A source that isn't there has nothing. */
export interface LiveTaskSources {
  readonly listRuns?: () => Promise<readonly LiveRun[]>;
  readonly listKanbanTasks?: () => Promise<readonly KanbanTask[]>;
  readonly listScheduledJobs?: () => Promise<readonly ScheduledJob[]>;
}

/**
 * Counts only runs; tasks of the board and jobs aren't limited here.
 */
const MOST_RUNS = 60;
/**
 * Characters of a board task's text that go into `detail`.
 */
const BODY_LENGTH = 100;
const PROMPT_LENGTH = 80;

/**
 * Reads the three sources at the same time and joins them in a fixed order: runs, board, jobs. The
 * joined list isn't sorted by time. `now` is taken once per call, so all items that lack a time
 * get the same one.
 */
export async function aggregateRealtimeTasks(
  { listRuns, listKanbanTasks, listScheduledJobs }: LiveTaskSources,
  log: Pick<Log, 'warn'>,
  now = Date.now(),
): Promise<readonly RealtimeTaskItem[]> {
  // Catches the failure of one source, logs it and gives an empty list, so `Promise.all` below
  // doesn't reject because of it. Turning entries into items happens inside the `try` too: one
  // entry that throws costs the whole source.
  const read = async <Entry>(
    source: (() => Promise<readonly Entry[]>) | undefined,
    itemOf: (entry: Entry, now: number) => RealtimeTaskItem,
    failure: string,
  ) => {
    try {
      return ((await source?.()) ?? []).map((entry) => present(itemOf(entry, now)));
    } catch (error) {
      log.warn('task', failure, { error: messageOf(error) });
      return [];
    }
  };
  // Sorted before it is cut, so the newest stay: of 75 runs the 15 oldest drop out. `toSorted`
  // makes a copy and leaves the source's own array as it was. Without `listRuns` this stays
  // undefined, which `read` takes for an empty source.
  const newestRuns = listRuns && (async () => (await listRuns()).toSorted(byStart).slice(0, MOST_RUNS));
  const all = await Promise.all([
    read(newestRuns, runItem, '实时任务：workflow run 聚合失败'),
    read(listKanbanTasks, kanbanItem, '实时任务：kanban 聚合失败'),
    read(listScheduledJobs, jobItem, '实时任务：cron job 聚合失败'),
  ]);
  return all.flat();
}

/**
 * Newest first. A missing start counts as 0 and so ends up last.
 */
const byStart = (one: LiveRun, other: LiveRun) => (other.startedAt ?? 0) - (one.startedAt ?? 0);

/**
 * A status that isn't in this table becomes `pending` in `runItem`. `waiting_human` counts as
 * running because the run isn't over; its `detail` says what it waits for.
 */
const runStatus: Readonly<Record<string, RealtimeTaskItem['status']>> = {
  success: 'success',
  failed: 'failed',
  cancelled: 'failed',
  running: 'running',
  waiting_human: 'running',
};

function runItem(run: LiveRun, now: number): RealtimeTaskItem {
  const { completedAt, id, startedAt = now, status, workflowId, workflowName } = run;
  // A run without a name is called by the end of its id: `wfrun_1234567` gives `234567`.
  // `updatedAt` is the time of completion or, until then, of the start.
  return {
    id: `wf:${id}`,
    source: 'workflow',
    name: workflowName || t('工作流运行 {p0}', { p0: id.slice(-6) }),
    status: runStatus[status] ?? 'pending',
    rawStatus: status || 'pending',
    detail: status === 'waiting_human' ? t('等待人工确认') : undefined,
    createdAt: startedAt,
    updatedAt: completedAt ?? startedAt,
    route: '/workflows',
    workflowId,
    runId: id,
  };
}

/**
 * Only `done` and `running` are told apart. Any other status becomes `pending`, so a task of the
 * board is never shown as failed.
 */
function kanbanItem(task: KanbanTask, now: number): RealtimeTaskItem {
  const { assignee, body, completedAt, createdAt = now, id, priority, result, startedAt, status, title } = task;
  // The body goes before the result, and an empty body gives way to it. If both are empty,
  // `detail` is undefined rather than an empty string. `updatedAt` takes the latest step that is
  // known: completed, else started, else created.
  return {
    id: `kanban:${id}`,
    source: 'kanban',
    name: title,
    status: status === 'done' ? 'success' : status === 'running' ? 'running' : 'pending',
    rawStatus: status,
    detail: (body || result)?.slice(0, BODY_LENGTH) || undefined,
    createdAt,
    updatedAt: completedAt ?? startedAt ?? createdAt,
    assignee: assignee || undefined,
    priority,
  };
}

/**
 * Jobs are never shown as running or successful: `lastError` makes them failed, anything else
 * pending. Whether a job is switched off shows only in `rawStatus`, and there only if it has no
 * `state` of its own. Both times are those of the last firing, or `now` for a job that never
 * fired.
 */
function jobItem(job: ScheduledJob, now: number): RealtimeTaskItem {
  const { cron, enabled, id, lastError, lastFiredAt = now, name, nextRunAt, prompt, state } = job;
  return {
    id: `cron:${id}`,
    source: 'cron',
    name: name || t('定时任务'),
    status: lastError ? 'failed' : 'pending',
    rawStatus: state || (enabled ? 'active' : 'paused'),
    detail: prompt?.slice(0, PROMPT_LENGTH) || undefined,
    createdAt: lastFiredAt,
    updatedAt: lastFiredAt,
    route: '/settings?section=cron',
    cronExpr: cron,
    nextRunAt,
  };
}
