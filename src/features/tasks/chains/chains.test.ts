import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { TaskRunRecord } from '../runs/runRecord.ts';
import { TaskRuns } from '../runs/taskRuns.ts';
import type { TaskChain } from '../store/task.ts';
import { TaskStore } from '../store/taskStore.ts';
import { runOf, workflow } from '../testing/tasks.ts';
import { ChainAdvancer } from './advancer.ts';
import { chainTaskDone } from './round.ts';

/** `stages`: which ones each waits for, by their names. */
function newChain(stages: Readonly<Record<string, readonly string[]>>) {
  const folder = mkdtempSync(join(tmpdir(), 'chain-'));
  const tasks = new TaskStore({ scope: { accountPath: (...names) => join(folder, ...names) }, log: silentLog });
  const runs = new TaskRuns({ tasks, log: silentLog });
  const workspace = tasks.createWorkspace('Ours').id;
  const department = tasks.createDepartment(workspace, 'Sales').id;
  const names = Object.keys(stages);
  const ids = names.map((name) => tasks.createTask(workspace, department, name, { workflowDef: workflow }).id);
  const idOf = (name: string) => ids[names.indexOf(name)] ?? '';
  const chainOf = (name: string): TaskChain => ({
    ...{ id: 'c', title: '', index: names.indexOf(name), total: names.length, kind: 'super' },
    dependsOn: stages[name]?.map(idOf) ?? [],
    ...(name === names[0] && { manualStart: true }),
  });
  const place = (name: string, more = {}, jobs?: Parameters<TaskStore['setTaskChain']>[2]) =>
    tasks.setTaskChain(idOf(name), { ...chainOf(name), ...more }, jobs);
  for (const name of names) place(name);
  const started: string[] = [];
  const enabled: string[] = [];
  const advancer = new ChainAdvancer({
    tasks,
    log: silentLog,
    now: () => 5,
    startTaskRun: async ({ taskId, triggerMessage }) => {
      assert.equal(triggerMessage, workflow.description);
      started.push(names[ids.indexOf(taskId)] ?? '');
    },
    enableJob: async (id) => {
      enabled.push(id);
      if (id === 'broken') throw new Error('No such job');
    },
  });
  return {
    advance: async () => {
      await advancer.advance();
      return started.splice(0).toSorted();
    },
    advancer,
    enabled,
    started,
    end: (name: string, run: Partial<TaskRunRecord> = {}) =>
      runs.appendRunRecord(workspace, department, idOf(name), runOf(`run-${name}-${run.startedAt}`, run)),
    place,
    task: (name: string) => tasks.taskAt(workspace, department, idOf(name)),
    idOf,
  };
}

test('stages start one after the other, each once a round', async () => {
  const { advance, end, place } = newChain({ first: [], beside: [], last: ['first', 'beside'] });
  assert.deepEqual(await advance(), []);
  end('first');
  assert.deepEqual(await advance(), ['beside']);
  end('beside', { status: 'failed' });
  assert.deepEqual(await advance(), []);
  end('beside', { startedAt: 2 });
  assert.deepEqual(await advance(), ['last']);
  end('last', { startedAt: 3 });
  assert.deepEqual(await advance(), []);
  for (const name of ['first', 'beside', 'last']) place(name, { roundAt: 10 });
  assert.deepEqual(await advance(), []);
  end('first', { startedAt: 11 });
  assert.deepEqual(await advance(), ['beside']);
});

test('two runs that end together start the next stage once', async () => {
  const { advancer, end, started } = newChain({ first: [], next: ['first'] });
  end('first');
  await Promise.all([advancer.advance(), advancer.advance()]);
  assert.deepEqual(started, ['next']);
});

test('scheduled jobs are switched on after their tasks, and every stage knows it', async () => {
  const { advance, enabled, end, idOf, place, task } = newChain({ first: [], next: ['first'] });
  const job = (cronJobId: string) => {
    const autoEnable = { afterTaskIds: [idOf('first')], enabled: false };
    const chain: TaskChain = { id: 'c', title: '', index: 2, total: 2, kind: 'cron', cronJobId, autoEnable };
    return { name: cronJobId, schedule: '', cron: '0 9 * * *', chain };
  };
  for (const name of ['first', 'next']) place(name, {}, [job('daily'), job('broken')]);
  await advance();
  assert.deepEqual(enabled, []);
  end('first');
  await advance();
  assert.deepEqual(enabled, ['daily', 'broken']);
  for (const name of ['first', 'next']) {
    const states = task(name).chainCronMembers?.map(({ chain }) => chain.autoEnable);
    assert.deepEqual(
      states?.map((state) => [state?.enabled, state?.enabledAt, state?.error]),
      [
        [true, 5, undefined],
        [false, undefined, 'No such job'],
      ],
    );
  }
});

for (const [what, run, expected] of [
  ['a step that failed', { nodeStates: { collect: 'FAILED' } }, false],
  ['a step that was left out', { nodeStates: { collect: 'skipped' } }, true],
  ['another way to say it', { status: 'completed' }, true],
  ['a capital letter', { status: 'Success' }, false],
] as const) {
  test(`a stage with ${what} is done: ${expected}`, () => {
    const { end, task } = newChain({ only: [] });
    assert.equal(chainTaskDone(task('only')), false);
    end('only', run as unknown as Partial<TaskRunRecord>);
    assert.equal(chainTaskDone(task('only')), expected);
  });
}
