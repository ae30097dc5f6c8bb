/*
 * Checks the order of a gated restart and what becomes of its failures. The restart itself is a
 * function of the test, held open by a promise in one case and failing the first time in the
 * other, while the gate records what it is told.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { type RestartResult, Restarts } from './restarts.ts';

test('turns end before a restart, new ones wait for its end, and those that were cut hear of it', async () => {
  const order: unknown[] = [];
  const { promise: isUp, resolve: comeUp } = Promise.withResolvers<boolean>();
  const restarts = new Restarts(() => isUp, silentLog);
  await restarts.waitForAdmission();
  restarts.gate = {
    beforeRestart: async (reason) => {
      order.push(reason);
      // The number is no conversation id and has to be missing from the result.
      return { interrupted: ['a', 7 as unknown as string] };
    },
    afterRestart: (result) => order.push(result),
  };
  const running = restarts.run('relogin');
  // A negative time counts as zero: the wait gives up while the restart is still held open.
  await restarts.waitForAdmission(-1);
  assert.deepEqual(order, ['relogin']);
  comeUp(true);
  await restarts.waitForAdmission();
  assert.deepEqual(order, ['relogin', { ok: true, reason: 'relogin', interrupted: ['a'] }]);
  await running;
});

test('a restart that fails reaches everybody who asked, and the next one starts afresh', async () => {
  let count = 0;
  const results: RestartResult[] = [];
  const restarts = new Restarts(async () => {
    count += 1;
    if (count === 1) throw new Error('no port');
    return true;
  }, silentLog);
  restarts.gate = {
    beforeRestart: () => Promise.reject(new Error('cannot drain')),
    afterRestart: (result) => {
      results.push(result);
      throw new Error('cannot resume');
    },
  };
  // The second request joins the first and gets the same promise. Its further restart is dropped
  // because the first one throws, so the count is 1 here and 2 after the next run.
  const asked = [restarts.run('manual'), restarts.run('config')];
  for (const request of asked) await assert.rejects(request, /no port/);
  await restarts.run('config');
  assert.equal(count, 2);
  assert.deepEqual(results, [
    { ok: false, reason: 'manual', interrupted: [], error: 'no port' },
    { ok: true, reason: 'config', interrupted: [] },
  ]);
});
