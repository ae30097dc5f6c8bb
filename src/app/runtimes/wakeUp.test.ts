/*
 * Plays a computer's sleep with a fake host that keeps the listener given to it, so the test can
 * wake the machine by calling `wake`. Fake engines and the push listener write into one list,
 * which shows both what happened and in which order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { onPush } from '../../bridge/pushes.ts';
import { followWakeUps, type WakeUpNeeds } from './wakeUp.ts';

test('after a sleep the window is told and every engine looked at, as long as there is a window', async () => {
  let wake: () => unknown = () => {};
  let window: object | undefined;
  const did: string[] = [];
  onPush('SYSTEM_RESUMED', () => did.push('told'));
  const host = { on: (_: string, listener: typeof wake) => (wake = listener) };
  const engineRegistry = {
    getAll: () => ['own', 'other'].map((engineId) => ({ engineId })),
    checkWithTimeout: async (engineId: string) => {
      did.push(engineId);
      return { healthy: true, message: '', lastCheckedAt: 0 };
    },
  };
  const needs = { desktop: { host, log: silentLog }, mainWindow: { current: () => window }, engineRegistry };
  followWakeUps(needs as unknown as WakeUpNeeds);
  // The listener returns a promise, so awaiting it lets all the checks finish before the list is
  // compared.
  await wake();
  // No window yet: neither the push nor an engine check may have happened.
  assert.deepEqual(did, []);
  window = {};
  await wake();
  // The push comes first because it is sent before the checks start, and the engines follow in the
  // order of `getAll`.
  assert.deepEqual(did, ['told', 'own', 'other']);
});
