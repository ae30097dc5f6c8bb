/*
 * Checks the limit, the order of the results and what happens on failure. Work is measured in
 * turns of the event loop, not in milliseconds, so which item ends first doesn't depend on the
 * machine.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { mapLimit } from './mapLimit.ts';

test('works on a few at a time and answers in order', async () => {
  let running = 0;
  let most = 0;
  // Item 1 ends after one turn while item 0 needs three, so results kept in order of completion
  // would fail here.
  const results = await mapLimit([3, 1, 2, 0], 2, async (turns, at) => {
    most = Math.max(most, ++running);
    for (let left = turns; left > 0; left--) await turn();
    running -= 1;
    return `${at}:${turns}`;
  });
  assert.deepEqual([results, most], [['0:3', '1:1', '2:2', '3:0'], 2]);
});

test('after a failure nothing more is begun, and what runs has ended when it is told', async () => {
  const events: string[] = [];
  const work = async (name: string) => {
    events.push(name);
    await turn();
    if (name === 'bad') throw new Error(name);
    // `good` still has this turn ahead when `bad` throws, so its end among the events shows that
    // the rejection waited for it.
    await turn();
    events.push(`${name} ended`);
  };
  await assert.rejects(mapLimit(['bad', 'good', 'never'], 2, work), /bad/);
  assert.deepEqual(events, ['bad', 'good', 'good ended']);
});
