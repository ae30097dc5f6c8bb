// How fast a long list of tasks opens, and how long a step of one run holds up everything else among so many.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { flushCoalescedWrites, flushCoalescedWritesSync } from '../../base/files/coalescedWrite.ts';
import { silentLog } from '../../base/log/log.ts';
import { median } from '../../base/median.ts';
import { AccountScope } from '../../core/accounts/accountScope.ts';
import { lastChanged } from './commands/lookup.ts';
import { summarizeWorkspaceTree } from './commands/treeSummary.ts';
import type { TaskRunRecord } from './runs/runRecord.ts';
import { TaskRuns } from './runs/taskRuns.ts';
import { storeWith } from './testing/tasks.ts';

const TASKS = 10_000;
/** What a page shows at first. */
const ONE_LOOK = 60;
const ROUNDS = 9;

export async function benchTasks() {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'tasks-bench-')));
  const { tasks, workspaceId, departmentId } = storeWith(scope, TASKS);
  flushCoalescedWritesSync();
  const opened = Array.from({ length: ROUNDS }, () =>
    timeOf(() =>
      JSON.stringify(
        summarizeWorkspaceTree(lastChanged(tasks.listWorkspaces(), { words: '', limit: ONE_LOOK, chainId: '' })),
      ),
    ),
  );

  const runs = new TaskRuns({ tasks, log: silentLog });
  const [task] = tasks.listWorkspaces()[0]?.departments[0]?.tasks ?? [];
  const run = task?.runs[0] as TaskRunRecord;
  const pauses: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    let written: Promise<void> | undefined;
    pauses.push(
      timeOf(() => {
        runs.appendRunRecord(workspaceId, departmentId, task?.id ?? '', run);
        written = flushCoalescedWrites();
      }),
    );
    await written;
  }
  rmSync(scope.deviceRoot(), { recursive: true, force: true });
  return [
    { name: 'list of 10,000 tasks', value: median(opened), unit: 'ms', atMost: 200 },
    { name: 'pause while a step of a run is kept among 10,000 tasks', value: median(pauses), unit: 'ms', atMost: 50 },
  ];
}

/** Milliseconds. */
function timeOf(work: () => unknown): number {
  const began = performance.now();
  work();
  return performance.now() - began;
}
