/*
 * Runs a chain of four tasks through a real task store in temporary folders and checks two things:
 * which results of earlier tasks are added to a request's message, and how a new round sets older
 * runs aside. The closures of one chain share its store and folder. Runs have to be recorded and
 * their files written before a request is made, because each request reads both anew.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { silentLog as log } from '../../../base/log/log.ts';
import { chainRoundRuns } from '../../tasks/chains/round.ts';
import { workflowWorkspacePath } from '../../tasks/runFiles/runFolder.ts';
import { TaskRuns } from '../../tasks/runs/taskRuns.ts';
import { TaskStore } from '../../tasks/store/taskStore.ts';
import { runOf, workflow } from '../../tasks/testing/tasks.ts';
import { startChainRound, withChainUpstream } from './upstream.ts';

/** Tasks "a" to "d", each after the one before it, and what their runs have written. */
function newChain() {
  const folder = mkdtempSync(join(tmpdir(), 'upstream-'));
  const tasks = new TaskStore({ scope: { accountPath: (...names) => join(folder, ...names) }, log });
  const taskRuns = new TaskRuns({ tasks, log });
  const { id: workspaceId } = tasks.createWorkspace('Ours');
  const { id: departmentId } = tasks.createDepartment(workspaceId, 'Sales');
  const ids = ['a', 'b', 'c', 'd'].map(
    (name) => tasks.createTask(workspaceId, departmentId, name, { workflowDef: workflow }).id,
  );
  for (const [index, id] of ids.entries()) {
    const chain = { id: 'chain', title: '', index, total: ids.length, kind: 'super' } as const;
    // The slice gives the one task before, or none: index 0 gives slice(0, 0), which is empty, and
    // index 2 gives slice(1, 2), the id of "b".
    tasks.setTaskChain(id, { ...chain, dependsOn: ids.slice(Math.max(0, index - 1), index) });
  }
  const results = mkdtempSync(join(tmpdir(), 'results-'));
  const write = (path: string) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, 'x');
  };
  const needs = {
    ...{ tasks, log },
    workFolders: {
      get: async (id: string) => (id === 'results' ? ({ id, path: results } as never) : undefined),
      // The same folder under which `ran` writes, so the lookup finds those files.
      superTaskDirectory: async () => folder,
    },
    runSnapshots: {
      // Only "b2" leads back to another run, so the results of "b" come from two folders.
      loadById: async (id: string) =>
        ({ id, workflowId: 'wf', ...(id === 'b2' && { rerunOf: { runId: 'b1' } }) }) as never,
    },
    // A call would throw inside the lookup, which catches it and drops the stage, so it would show
    // as lines lacking in the message.
    defaultFolder: () => assert.fail(),
  };
  return {
    ...{ ids, results, tasks, write },
    ran(index: number, runId: string, files: readonly string[], fields = {}) {
      taskRuns.appendRunRecord(workspaceId, departmentId, ids[index] ?? '', runOf(runId, fields));
      for (const file of files) write(join(workflowWorkspacePath(folder, runId), file));
    },
    async request(index: number, triggerMessage: string, more = {}) {
      const taskId = ids[index] ?? '';
      const request = { workspaceId, departmentId, taskId, triggerMessage, ...more };
      return (await withChainUpstream(needs, request)).triggerMessage;
    },
  };
}

test('a task learns what the finished tasks before it have made, however often it starts', async () => {
  const { ids, ran, request, results, tasks, write } = newChain();
  assert.equal(await request(2, 'Sum up'), 'Sum up');
  ran(0, 'a1', ['intermediate/notes.md', 'report.md', '.governance/state.json']);
  // Five more than the twenty that are listed; the padded numbers make sorting by text the same as
  // sorting by number.
  const many = Array.from({ length: 25 }, (_, at) => `part-${String(at).padStart(2, '0')}.csv`);
  ran(1, 'b1', many);
  ran(1, 'b2', ['sum.csv'], { startedAt: 2 });
  // A failed run keeps "c" out of the message, yet "a" and "b" are still reached through it.
  ran(2, 'c1', ['draft.md'], { status: 'failed' });
  tasks.changeTasks((task) => (task.id === ids[1] ? { ...task, outputFolderId: 'results' } : task));
  write(join(results, 'final', 'b.xlsx'));

  const first = await request(3, 'Sum up\n');
  // A message that already has the block gets it replaced, not doubled: the old one is cut off at
  // its heading.
  assert.equal(await request(3, first), first);
  // The pattern takes everything from a slash to the next blank, so relative paths change too:
  // "intermediate/notes.md" turns into "intermediateRUN".
  const lines = first.replaceAll(/\/\S+/g, (path) => (path.startsWith(results) ? 'RESULTS' : 'RUN')).split('\n');
  assert.deepEqual(
    lines.filter((line) => !line.startsWith('本阶段')),
    [
      'Sum up',
      '',
      '【前面阶段的成果（只读参考）】',
      '- 「a」的成果目录（只读）：RUN',
      '  里面的文件（只读）：report.md、intermediateRUN',
      '- 「b」的成果目录（只读）：RUN',
      '  里面的文件（只读）：sum.csv',
      '- 「b」的成果目录（只读）：RUN',
      `  里面的文件（只读）：${many.slice(0, 20).join('、')} 等 25 个`,
      '- 「b」已写进产出文件夹 RESULTS 的成果：可以读取、引用，不要删除或覆盖。',
      '  其中的文件：finalRUN',
    ],
  );
  // An empty object is enough, as only the presence of either field is looked at.
  for (const more of [{ rerunFrom: {} }, { resume: {} }]) assert.equal(await request(3, 'Again', more), 'Again');
});

test('a new round begins with the first task alone', () => {
  const { ids, ran, tasks } = newChain();
  ran(0, 'a1', []);
  ran(1, 'b1', []);
  // Neither a later task nor an unknown one may open a round; both give 0 and change nothing.
  assert.deepEqual([startChainRound(tasks, ids[1] ?? '', 5), startChainRound(tasks, 'gone', 5)], [0, 0]);
  assert.equal(startChainRound(tasks, ids[0] ?? '', 5), 4);
  for (const id of ids) {
    const task = tasks.findTaskLocation(id)?.task;
    // The mark is on all four tasks, and the runs recorded above no longer count.
    assert.deepEqual([task?.chain?.roundAt, task && chainRoundRuns(task).length], [5, 0]);
  }
});
