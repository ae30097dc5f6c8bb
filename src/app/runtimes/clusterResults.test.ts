import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { type OutboundTaskRecord, recordClusterResults } from './clusterResults.ts';
import { warmUpJoinedNodes } from './clusterWarmUp.ts';

const dispatch = { taskId: 'sent', targetNodeId: 'pc2', roleId: 'worker.run' };

for (const [what, outcome, noted] of [
  [
    'a reply',
    { dispatch, result: { taskId: 'a', nodeId: 'pc3', status: 'success', output: 'x'.repeat(600), durationMs: 5 } },
    { taskId: 'a', targetNodeId: 'pc3', status: 'success', outputPreview: 'x'.repeat(500), durationMs: 5 },
  ],
  [
    'work that could not be sent',
    { dispatch, result: { status: 'failed', error: 'no route', durationMs: 0 } },
    { taskId: 'sent', targetNodeId: 'pc2', status: 'failed', error: 'no route', outputPreview: '' },
  ],
  [
    'a result without any name',
    { dispatch: { roleId: 'worker.run' }, result: { output: { rows: 2 } } },
    { taskId: 'task-9', targetNodeId: '', status: 'success', outputPreview: '{"rows":2}' },
  ],
  ['what machines do among themselves', { dispatch: { ...dispatch, roleId: 'cluster.warmup' }, result: {} }, undefined],
] as const) {
  test(`${what} is ${noted ? 'noted, saved and shown' : 'passed over'}`, () => {
    const history: OutboundTaskRecord[] = [];
    const shown: OutboundTaskRecord[] = [];
    const hear = recordClusterResults({
      isRealClusterTask: (kind) => kind === 'worker.run',
      saveResult: (taskId) => `/results/${taskId}.json`,
      history: { record: (entry) => history.push(entry) },
      tell: (entry) => shown.push(entry),
      log: silentLog,
      now: () => 9,
    });
    hear(outcome);
    assert.deepEqual(history, shown);
    assert.equal(history.length, noted ? 1 : 0);
    if (noted) assert.partialDeepStrictEqual(history[0], { ...noted, savedFile: `/results/${noted.taskId}.json` });
  });
}

test('each machine that joins is warmed up once, even when that fails', async () => {
  const sentTo: string[] = [];
  const joined = warmUpJoinedNodes({
    cluster: {
      getSelf: () => ({ nodeId: 'self', deploymentRole: 'orchestrator' }),
      async dispatchTask(work) {
        sentTo.push((work as { targetNodeId: string }).targetNodeId);
        throw new Error('busy');
      },
    },
    shouldPrewarmClusterNode: (own, roles) => own === 'orchestrator' && roles.includes('employee'),
    log: silentLog,
  });
  for (const [nodeId, role] of [
    ['self', 'employee'],
    ['pc2', 'employee'],
    ['pc2', 'employee'],
    ['pc3', 'orchestrator'],
  ] as const) {
    await joined({ nodeId, roles: [role] });
  }
  assert.deepEqual(sentTo, ['pc2']);
});
