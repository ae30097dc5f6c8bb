/*
 * Runs the poll on mocked timers through three spans of ten minutes, signed out, visible and
 * hidden, and counts the requests to the account service in each.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Window } from '../host/index.ts';
import { type IdentityPollNeeds, startIdentityPoll } from './identityPoll.ts';

test('asks who the user is every minute while the window is seen, else every five, and never when signed out', (t) => {
  t.mock.timers.enable({ apis: ['setInterval', 'Date'], now: 1e12 });
  const minutes = (count: number) => {
    asked = 0;
    for (let half = 0; half < 2 * count; half++) t.mock.timers.tick(30_000);
    return asked;
  };
  let asked = 0;
  let visible = true;
  let session: object | null = null;
  const followed: unknown[] = [];
  const needs: IdentityPollNeeds = {
    serviceAuth: {
      readSession: () => session as never,
      fetchMe: async () => {
        asked += 1;
        return null;
      },
    },
    clusterIdentity: { follow: (user) => followed.push(user) },
    mainWindow: { current: () => ({ state: { visible } }) as Window },
  };
  // performance.now isn't among the mocked clocks, so the mocked Date is passed instead.
  startIdentityPoll(needs, () => Date.now());
  assert.equal(minutes(10), 0);
  session = { user: 'anna' };
  assert.equal(minutes(10), 10);
  visible = false;
  // The last request came half a minute before this span, so the next are due after 4.5 and 9.5
  // minutes.
  assert.equal(minutes(10), 2);
  // One call at the start and 20 ticks in each of three spans make 61.
  assert.deepEqual([followed.length, followed[0], followed.at(-1)], [61, undefined, 'anna']);
});
