// The part of a task's runs that somebody looks at: the newest ones, or a page of all, those in the archive too.

import { finiteNumber, type Loose, number } from '../../../base/loose.ts';
import type { TaskLocation, WorkspaceTask } from '../store/task.ts';
import type { RunArchive } from './archive.ts';
import { isFinished, openCards, type TaskRunRecord } from './runRecord.ts';

export const TASK_GET_RECENT_RUNS = 50;
const MAX_PAGE = 200;

export const taskRunCount = ({ runs, archivedRuns = 0 }: WorkspaceTask): number => runs.length + archivedRuns;

/** Counted from the newest, given oldest first. */
export function taskRunsPage(
  task: WorkspaceTask,
  { offset, limit }: { readonly offset: number; readonly limit: number },
  archive: Pick<RunArchive, 'readArchivedRuns'>,
): readonly TaskRunRecord[] {
  const isInStore = offset + limit <= task.runs.length || !task.archivedRuns;
  const runs = isInStore ? task.runs : allRuns(task, archive);
  const end = Math.max(0, runs.length - offset);
  return runs.slice(Math.max(0, end - limit), end);
}

function allRuns(task: WorkspaceTask, archive: Pick<RunArchive, 'readArchivedRuns'>): readonly TaskRunRecord[] {
  const stored = new Set(task.runs.map(({ runId }) => runId));
  const archived = archive.readArchivedRuns(task.id).filter(({ runId }) => !stored.has(runId));
  return [...archived, ...task.runs].sort((one, other) => number(one.startedAt) - number(other.startedAt));
}

export type WithRecentRuns<Found extends TaskLocation> = Omit<Found, 'task'> & {
  readonly task: WorkspaceTask & { readonly runCount: number };
};

/** What the window gets of a task: the page that it asks for, else the newest runs and all that still matter. */
export function withRecentRuns<Found extends TaskLocation>(
  found: Found,
  { runs: page, runId }: { readonly runs?: Loose | undefined; readonly runId?: string | undefined },
  archive: Pick<RunArchive, 'readArchivedRuns'>,
): WithRecentRuns<Found> {
  const { task } = found;
  const isRecent = (run: TaskRunRecord, index: number) =>
    index >= task.runs.length - TASK_GET_RECENT_RUNS ||
    run.runId === runId ||
    !isFinished(run) ||
    openCards(run).length > 0;
  const runs = page ? taskRunsPage(task, pageOf(page), archive) : task.runs.filter(isRecent);
  return { ...found, task: { ...task, runs, runCount: taskRunCount(task) } };
}

const pageOf = ({ offset, limit }: Loose) => ({
  offset: Math.max(0, Math.floor(number(offset))),
  limit: Math.min(MAX_PAGE, Math.max(1, Math.floor(finiteNumber(limit) || TASK_GET_RECENT_RUNS))),
});
