/*
 * Gives the close guard a bare window object and a scripted answer, then checks whether closing is
 * allowed and whether the window was hidden. The guard writes mayClose onto that object with each
 * status, so a status has to be followed before the close is tried.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../base/log/log.ts';
import type { ActivityStatus } from '../bridge/requests/activity.ts';
import type { Window } from '../host/index.ts';
import { guardRunningWork } from './closing.ts';

const idle: ActivityStatus = { phase: 'idle', activeCount: 0, waitingCount: 0, updatedAt: 0, sessions: [] };
const working = { ...idle, activeCount: 1 };

function openWindow(answer: () => number) {
  let isHidden = false;
  const window: Pick<Window, 'hide' | 'mayClose'> = {
    hide: async () => {
      isHidden = true;
    },
  };
  const follow = (status: ActivityStatus) =>
    guardRunningWork(window, status, { log: silentLog, ask: async () => answer() });
  // Without mayClose the window counts as free to close. The elements are evaluated in order, so
  // isHidden is read only after the answer has taken effect.
  return { follow, close: async () => [(await window.mayClose?.()) ?? true, isHidden] };
}

for (const [what, answer, closes, hides] of [
  ['goes on in the background', () => 0, false, true],
  ['is stopped', () => 1, true, false],
  ['goes on in the window', () => 2, false, false],
  [
    'goes on when nobody can be asked',
    () => {
      // Thrown inside the async ask, this arrives as a rejection, which the guard turns into
      // false.
      throw new Error('no dialogs');
    },
    false,
    false,
  ],
] as const) {
  test(`work that runs when the window is closed ${what}`, async () => {
    const { follow, close } = openWindow(answer);
    follow(working);
    assert.deepEqual(await close(), [closes, hides]);
  });
}

test('without work the window just closes', async () => {
  const { follow, close } = openWindow(() => 2);
  follow(working);
  follow(idle);
  assert.deepEqual(await close(), [true, false]);
});
