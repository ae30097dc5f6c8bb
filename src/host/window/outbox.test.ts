/*
 * Plays a page that settles its deliveries by hand, to check how Outbox groups messages and when
 * the next group leaves.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as soon } from 'node:timers/promises';
import { Outbox } from './outbox.ts';

test('what a slow page is told waits and goes along together, in order, also after a failure or a crash', async () => {
  const deliveries: { messages: string; settle: PromiseWithResolvers<void> }[] = [];
  const outbox = new Outbox((messages) => {
    const settle = Promise.withResolvers<void>();
    deliveries.push({ messages, settle });
    return settle.promise;
  });
  for (const message of ['1', '2', '3']) outbox.add(message);
  assert.deepEqual(
    deliveries.map(({ messages }) => messages),
    ['[1]'],
  );
  deliveries[0]?.settle.reject(new Error('The page was left'));
  await soon();
  // Waits behind [2,3] and is dropped by startOver, so it appears in no delivery.
  outbox.add('4');
  outbox.startOver();
  outbox.add('5');
  // This late answer belongs to the delivery given up above, so it must not release 6 while [5] is
  // under way.
  deliveries[1]?.settle.resolve();
  outbox.add('6');
  await soon();
  deliveries[2]?.settle.resolve();
  await soon();
  assert.deepEqual(
    deliveries.map(({ messages }) => messages),
    ['[1]', '[2,3]', '[5]', '[6]'],
  );
});
