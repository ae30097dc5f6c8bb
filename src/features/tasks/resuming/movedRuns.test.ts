/*
 * A stored workspaces file with one running and one failed run goes through `leaveRunsToPeople`,
 * and then the store and `reconcileOrphanRuns` read it as an application start would. Only the run
 * that was at work may come out changed.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog as log } from '../../../base/log/log.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import { TaskRuns } from '../runs/taskRuns.ts';
import { TaskStore } from '../store/taskStore.ts';
import { tasksIn } from '../store/tree.ts';
import { leaveRunsToPeople } from './movedRuns.ts';

test('a run that was at work when its task left another computer waits for a person here', () => {
  const home = mkdtempSync(join(tmpdir(), 'moved-'));
  // `step` is the state of `send`, between a finished `start` and a pending `end`, so run `a` has
  // to be resumed at `send`.
  const run = (runId: string, status: string, step: string) => ({
    ...{ runId, status, startedAt: 1, nodeStates: { start: 'done', send: step, end: 'pending' } },
  });
  const nodes = ['start', 'send', 'end'].map((id) => ({ id, type: id === 'send' ? 'llm_call' : id, next: [] }));
  const task = {
    id: 't',
    workflowDef: { id: 'w', nodes },
    runs: [run('a', 'running', 'running'), run('b', 'failed', 'failed')],
  };
  const workspaces = [{ id: 'w', departments: [{ id: 'd', tasks: [task] }] }];
  writeFileSync(join(home, 'workspaces.json'), JSON.stringify(workspaces));
  leaveRunsToPeople(home);
  // The second call reads what the first one left on disk: settling twice must give the same
  // result.
  leaveRunsToPeople(home);
  const tasks = new TaskStore({ scope: new AccountScope(home), log });
  // Reconciling comes after the file was settled, so `autoResumePending: undefined` shows that it
  // doesn't set run `a` going again by itself.
  new TaskRuns({ tasks, log }).reconcileOrphanRuns();
  const runs = [...tasksIn(tasks.listWorkspaces())].flatMap((at) => at.task.runs);
  assert.deepEqual(
    runs.map(({ autoResumePending, interrupted, resumeNodeId, status }) => ({
      autoResumePending,
      interrupted,
      resumeNodeId,
      status,
    })),
    [
      { autoResumePending: undefined, interrupted: true, resumeNodeId: 'send', status: 'cancelled' },
      { autoResumePending: undefined, interrupted: undefined, resumeNodeId: undefined, status: 'failed' },
    ],
  );
});
