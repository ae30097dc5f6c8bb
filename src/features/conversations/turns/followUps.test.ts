/*
 * Moves mocked time forward and flips one shared busy flag to show whether a waiting callback
 * runs, gets replaced or is dropped.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { FollowUps } from './followUps.ts';

test('what waits for an idle conversation runs once, unless it is cancelled or replaced', (t) => {
  t.mock.timers.enable({ apis: ['setInterval', 'Date'] });
  let isBusy = true;
  const ran: string[] = [];
  const followUps = new FollowUps(() => isBusy);
  followUps.continueWhenIdle('a', () => ran.push('replaced'));
  followUps.continueWhenIdle('a', () => ran.push('a'));
  followUps.continueWhenIdle('b', () => ran.push('cancelled'));
  followUps.cancel('b');
  t.mock.timers.tick(5000);
  assert.equal(ran.length, 0);
  isBusy = false;
  t.mock.timers.tick(5000);
  assert.deepEqual(ran, ['a']);

  isBusy = true;
  followUps.continueWhenIdle('a', () => ran.push('too late'));
  // Waiting ends after 1800 looks, one a second, so 31 minutes outlast it and later idleness runs
  // nothing.
  t.mock.timers.tick(31 * 60_000);
  isBusy = false;
  t.mock.timers.tick(5000);
  assert.deepEqual(ran, ['a']);
});
