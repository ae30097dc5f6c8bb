import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import type { TaskRunEvent } from '../../bridge/requests/taskRuns.ts';
import { cronResultOutlet, type PushOutcome } from './cronResults.ts';
import { dispatchRouterKeeper } from './dispatchRouter.ts';
import { type ImRunLink, reportRunsToChats } from './runEvents.ts';

const said = (kind: string, speakerId: string) => ({ utterance: { kind, speakerId, content: 'Done.' } });
const step = { nodeId: 'n1' };

for (const [kind, more, call, told] of [
  ['run-started', {}, 'onRunStarted', ['task', 'r1', 'Quarterly report']],
  ['utterance', said('node', 'tax'), 'onRunOutput', ['task', 'r1', 'Done.']],
  ['utterance', said('node', 'user'), undefined, []],
  ['utterance', said('system', 'tax'), undefined, []],
  [
    'human-confirm-requested',
    { ...step, humanConfirm: { question: 'Send it?', options: ['Yes'] } },
    'onConfirmRequested',
    [{ source: 'task', runId: 'r1', ...step, name: 'Quarterly report', question: 'Send it?', options: ['Yes'] }],
  ],
  ['node-rerun', step, 'onConfirmSettled', ['task', 'r1', 'n1']],
  [
    'run-failed',
    { error: 'no money', interrupted: true },
    'onRunFinished',
    [{ source: 'task', runId: 'r1', status: 'failed', error: 'no money' }],
  ],
  [
    'run-cancelled',
    { interrupted: true },
    'onRunFinished',
    [{ source: 'task', runId: 'r1', status: 'cancelled', interrupted: true }],
  ],
] as const) {
  test(`a chat hears of "${kind}" ${call ? `by ${call}` : 'nothing when that is no result'}`, () => {
    const calls: [unknown, ...unknown[]][] = [];
    const link = new Proxy({} as ImRunLink, {
      get:
        (_, name) =>
        (...given: unknown[]) =>
          void calls.push([name, ...given]),
    });
    const hear = reportRunsToChats({ link, taskNameOf: () => 'Quarterly report', log: silentLog });
    hear({ kind, runId: 'r1', groupSessionId: 'g1', ...more } as unknown as TaskRunEvent);
    assert.deepEqual(calls, call ? [[call, ...told]] : []);
  });
}

test('a scheduled job counts as told only when every way worked', async () => {
  const tell = (...outcomes: PushOutcome[]) =>
    cronResultOutlet({ push: async () => outcomes, log: silentLog })('job', { jobName: 'News', ok: true, firedAt: 1 });
  const worked = { outlet: 'mail', ok: true };
  assert.equal(await tell(), false);
  assert.equal(await tell(worked), true);
  await assert.rejects(tell(worked, { outlet: 'robot', ok: false, message: 'Wrong address' }), /Wrong address/);
  await assert.rejects(tell({ outlet: 'robot', ok: false }), /完成通知未确认送达/);
});

test('the router is registered in spite of two failures, once for all who ask', async () => {
  const pauses: number[] = [];
  let attempts = 0;
  const ensure = dispatchRouterKeeper({
    cluster: { hasDispatchHandler: () => attempts >= 3 },
    registerDispatchRouter() {
      attempts += 1;
      if (attempts < 3) throw new Error('not yet');
    },
    log: silentLog,
    pause: async (ms) => pauses.push(ms),
  });
  await Promise.all([ensure(), ensure()]);
  await ensure();
  assert.deepEqual([attempts, pauses], [3, [1000, 2000]]);
});
