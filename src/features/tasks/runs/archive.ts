// The older runs of a task: a file for each, one record a line, oldest first. Lines are only added.

import { appendFileSync, closeSync, fstatSync, mkdirSync, openSync, readFileSync, readSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { jsonIn } from '../../../base/loose.ts';
import type { WorkspaceTask } from '../store/task.ts';
import { isFinished, storedRuns, type TaskRunRecord } from './runRecord.ts';

/** So many stay with their task. */
const RUNS_KEEP = 50;
const LINE_FEED = 0x0a;

export class RunArchive {
  readonly #folder: string;
  readonly #log: Pick<Log, 'warn'>;

  constructor(folder: string, log: Pick<Log, 'warn'>) {
    this.#folder = folder;
    this.#log = log;
  }

  /** Finished runs beyond the newest ones leave the task. The same task where there are none, or where that fails. */
  archiveOverflowRuns(task: WorkspaceTask): WorkspaceTask {
    if (task.runs.length <= RUNS_KEEP) return task;
    const moved = new Set(task.runs.slice(0, -RUNS_KEEP).filter(isFinished));
    if (moved.size === 0 || !this.#append(task.id, [...moved])) return task;
    return {
      ...task,
      runs: task.runs.filter((run) => !moved.has(run)),
      archivedRuns: (task.archivedRuns ?? 0) + moved.size,
    };
  }

  /** Oldest first, each run once. */
  readArchivedRuns(taskId: string): readonly TaskRunRecord[] {
    let content: string;
    try {
      content = readFileSync(this.#path(taskId), 'utf8');
    } catch {
      return []; // most tasks have none
    }
    const runs = new Map<string, TaskRunRecord>();
    for (const line of content.split('\n')) {
      for (const run of storedRuns(jsonIn(line))) if (!runs.has(run.runId)) runs.set(run.runId, run);
    }
    return [...runs.values()];
  }

  removeRunArchive(taskId: string): void {
    try {
      rmSync(this.#path(taskId), { force: true });
    } catch (error) {
      this.#log.warn('workspaceRunArchive', '运行记录归档删除失败:', { taskId, error: messageOf(error) });
    }
  }

  #append(taskId: string, runs: readonly TaskRunRecord[]): boolean {
    const path = this.#path(taskId);
    const lines = runs.map((run) => `${JSON.stringify(run)}\n`).join('');
    try {
      mkdirSync(this.#folder, { recursive: true });
      // A full disk may have left half a line: the next one must not join it.
      appendFileSync(path, endsInLine(path) ? lines : `\n${lines}`);
      return true;
    } catch (error) {
      const message = '运行记录归档写入失败，先留在 workspaces.json:';
      this.#log.warn('workspaceRunArchive', message, { taskId, error: messageOf(error) });
      return false;
    }
  }

  #path(taskId: string): string {
    return join(this.#folder, `${taskId.replace(/[^\w.-]/g, '_')}.jsonl`);
  }
}

/** So does an empty file. */
function endsInLine(path: string): boolean {
  const file = openSync(path, 'a+');
  try {
    const { size } = fstatSync(file);
    const last = Buffer.alloc(1);
    return size === 0 || (readSync(file, last, 0, 1, size - 1) === 1 && last[0] === LINE_FEED);
  } finally {
    closeSync(file);
  }
}
