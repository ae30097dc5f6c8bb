/*
 * Builds one chain of two tasks and two jobs with buildChainRecords and compares the whole
 * records, so a key too many fails as well as one too few.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildChainRecords } from './chain.ts';

test('tasks and jobs share one order, and each says what it waits for', () => {
  const job = { name: '周报', schedule: '每周一', cron: '0 9 * * 1' };
  // Place 7 holds no task, so of [0, 7] only 'a' is left in dependsOn.
  const { tasks, cron } = buildChainRecords({
    ...{ id: 'c', title: '展会', taskIds: ['a', 'b'], prereqs: [[], [0, 7]], manualFirst: true, now: 5 },
    jobs: [
      { ...job, after: [1], enabledNow: false, error: '没能创建' },
      { ...job, after: [], enabledNow: true, cronJobId: 'j' },
    ],
  });
  const shared = { id: 'c', title: '展会', total: 4 };
  assert.deepEqual(tasks, [
    { ...shared, index: 0, kind: 'super', dependsOn: [], manualStart: true },
    { ...shared, index: 1, kind: 'super', dependsOn: ['a'] },
  ]);
  // Places of jobs go on behind those of the tasks: 2 and 3 of 4. enabledAt takes the given `now`
  // of 5, and stands only in the enabled job.
  assert.deepEqual(
    cron.map(({ chain }) => chain),
    [
      {
        ...{ ...shared, index: 2, kind: 'cron', dependsOn: ['b'] },
        autoEnable: { afterTaskIds: ['b'], enabled: false, error: '没能创建' },
      },
      {
        ...{ ...shared, index: 3, kind: 'cron', dependsOn: [], cronJobId: 'j' },
        autoEnable: { afterTaskIds: [], enabled: true, enabledAt: 5 },
      },
    ],
  );
});
