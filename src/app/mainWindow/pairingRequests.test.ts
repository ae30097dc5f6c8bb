/*
 * Mocked timers and a stub window let the test walk through the repeated pushes without waiting.
 * The stub copies each pushed list, since the same array gains a request later and would otherwise
 * change what was already heard.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { schedulePairingPendingSnapshots } from './pairingRequests.ts';

test('a page that listens late still hears of the requests of the moment; a closed one of none', (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const requests: string[] = [];
  const heard: unknown[] = [];
  let close: () => unknown = () => {};
  const window: Parameters<typeof schedulePairingPendingSnapshots>[0] = {
    send: (_channel, pending) => heard.push([...(pending as string[])]),
    on: (_event, listener) => {
      close = listener as () => unknown;
      return () => {};
    },
  };
  schedulePairingPendingSnapshots(window, () => requests);
  requests.push('ann');
  context.mock.timers.tick(1200);
  // Pushed at once, at 450 and at 1200; closing cancels the one due at 2800.
  assert.deepEqual(heard, [[], ['ann'], ['ann']]);
  close();
  context.mock.timers.tick(5000);
  assert.equal(heard.length, 3);
});
