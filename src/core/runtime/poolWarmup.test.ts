/*
 * Runs the warm-up against a scripted service and a mocked clock, so that minutes of polling pass
 * at once. One builder gives a test its service, the clock step and arrays that collect events and
 * restarts. A test sets the answer, steps to the next poll and then compares what was collected.
 * An empty pool is reached both ways: by the direct request after a model was set, and by a poll
 * that makes up for it later.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import type { PoolWarmupEvent } from '../../bridge/requests/app.ts';
import { type PooledService, PoolWarmup } from './poolWarmup.ts';

const pool = (idle: number, busy: number, total: number) => ({
  pool_available: true,
  idle_workers: idle,
  busy_workers: busy,
  total_workers: total,
});

/** A service whose pool answers what `answer` holds. */
function newWarmup() {
  // Elapsed time is read from `Date.now()`, so the date has to move together with the timers.
  mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const service = { answer: undefined as unknown, asked: 0, isReady: true };
  const events: PoolWarmupEvent[] = [];
  const restarts: string[] = [];
  const pooled: PooledService = {
    log: silentLog,
    isReady: () => service.isReady,
    isStopped: () => false,
    ask: async () => {
      service.asked += 1;
      return service.answer;
    },
    restart: async (reason) => void restarts.push(reason),
    tell: (event) => events.push(event),
  };
  // This pause ignores the abort signal: a poll that was replaced sleeps out its delay and only
  // then sees that it has to end.
  const warmup = new PoolWarmup(pooled, (delay) => new Promise((resolve) => setTimeout(resolve, delay)));
  const pass = async (milliseconds: number) => {
    mock.timers.tick(milliseconds);
    // A tick only resolves the pause. The immediate isn't mocked and lets the request, its
    // evaluation and the next pause follow before the test goes on.
    await new Promise(setImmediate);
  };
  return { warmup, service, events, restarts, pass };
}

test.afterEach(() => mock.timers.reset());

test('tells how far the pool is until a worker can be used', async () => {
  const { warmup, service, events, pass } = newWarmup();
  warmup.startPoll();
  // The polls come at 200, 1700 and 3200 ms, so 0.2 s is told as 0 and 1.7 s as 2. The last answer
  // has the other spelling of the keys, and 2 idle and 1 busy workers make 3 ready ones.
  for (const [delay, answer] of [
    [200, undefined],
    [1500, pool(0, 0, 4)],
    [1500, { poolAvailable: true, idleWorkers: 2, busyWorkers: 1, totalWorkers: 4 }],
  ] as const) {
    service.answer = answer;
    await pass(delay);
  }
  assert.deepEqual(
    events.map(({ warm, readyWorkers, totalWorkers, phase }) => [warm, readyWorkers, totalWorkers, phase]),
    [
      [false, 0, 0, 'AI 引擎首次启动·加载技能与模型中（已 0s）'],
      [false, 0, 4, 'AI 引擎首次启动·预热工作线程（0/4，已 2s）'],
      [true, 3, 4, 'AI 引擎已就绪'],
    ],
  );
  assert.ok(warmup.isWarm());
  assert.equal(await warmup.refillIfEmpty('model'), false);
  await pass(60_000);
  assert.equal(service.asked, 3);
  warmup.reset();
  assert.equal(warmup.isWarm(), false);
});

test('asks less often after five minutes', async () => {
  const { warmup, service, pass } = newWarmup();
  warmup.startPoll();
  await pass(200);
  // One tick fires just the pause that is pending, hence a single request. It ends 300,200 ms
  // after the start, past the budget of 300,000, and the next pause is 30 seconds.
  await pass(300_000);
  assert.equal(service.asked, 2);
  await pass(29_999);
  assert.equal(service.asked, 2);
  await pass(1);
  assert.equal(service.asked, 3);
});

test('an empty pool is filled once after a model was set while it came up', async () => {
  const { warmup, service, restarts, pass } = newWarmup();
  warmup.startPoll();
  // No answer yet, so the wish for a refill is only remembered, and the first poll that finds the
  // pool empty fulfils it.
  assert.equal(await warmup.refillIfEmpty('model'), false);
  service.answer = pool(0, 0, 0);
  await pass(200);
  // The remembered wish is used up by now: the same empty answer restarts nothing again.
  warmup.startPoll();
  await pass(200);
  assert.deepEqual(restarts, ['config']);
});

for (const [what, answer, isReady, restarted] of [
  ['is empty', pool(0, 0, 0), true, true],
  ['has workers', pool(0, 0, 2), true, false],
  ['is still starting', { pool_available: false }, true, false],
  ['belongs to a service that starts', pool(0, 0, 0), false, false],
] as const) {
  test(`a model that is set while the pool ${what} restarts ${restarted ? 'the service' : 'nothing'}`, async () => {
    const { warmup, service, restarts } = newWarmup();
    Object.assign(service, { answer, isReady });
    assert.equal(await warmup.refillIfEmpty('model'), restarted);
    assert.deepEqual(restarts, restarted ? ['config'] : []);
  });
}

test('nobody waits for a runtime without a pool', async () => {
  const { warmup, service, events, pass } = newWarmup();
  service.answer = { pool_available: false, pool_supported: false };
  warmup.startPoll();
  await pass(200);
  await pass(1500);
  assert.deepEqual([service.asked, events], [1, []]);
});
