/*
 * Feeds receipts by hand to a Steering whose write function is a stub, and checks how each waiting
 * text is answered. Support is checked apart from that, from ready frames alone.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { Steering, steerSupportFromReady } from './steering.ts';

// A declared capability beats the version, so 9.0.0 can still refuse. 0.0.99 is too old because
// its second place, 0, is below the 1 of 0.1.0. Two places are no full version and leave the
// answer open.
for (const [ready, isSupported] of [
  [{ caps: { steer: false }, agent_version: '9.0.0' }, false],
  [{ agent_version: 'v0.1.0-beta' }, true],
  [{ agent_version: '0.0.99' }, false],
  [{ agent_version: '1.0.0' }, true],
  [{ agent_version: '1.0' }, undefined],
  [{}, undefined],
] as const) {
  test(`${JSON.stringify(ready)} takes additions: ${isSupported}`, () => {
    assert.equal(steerSupportFromReady({ type: 'ready', ...ready }), isSupported);
  });
}

test('each addition gets the receipt that names it, once', async () => {
  const written: string[] = [];
  // push gives the new length, at least 1, so every write counts as successful.
  const steering = new Steering((_, text) => written.push(text) > 0);
  const [first, second, third, fourth] = ['one', ' two\r\nlines ', 'three', 'four'].map((text) =>
    steering.steer(text, undefined),
  );
  steering.hear({ type: 'steerApplied', text: 'three' });
  steering.hear({ type: 'steerRequeued', text: 'not one\ntwo\nlines' });
  // Names no text, so it goes to the oldest still waiting, "one"; "three" and "two\nlines" already
  // have their answers. The end of the turn then settles "four".
  steering.hear({ type: 'warning', code: 'steer_not_applied' });
  steering.endTurn();
  assert.deepEqual(await Promise.all([first, second, third, fourth]), [
    'no-active-turn',
    'delivered',
    'merged',
    'no-active-turn',
  ]);
  assert.equal(written[1], 'two\nlines');
});

test('a text counts as taken back only when the agent says that it has not read it', async () => {
  const steering = new Steering(() => true);
  const answers = ['unread', 'read'].map((text) => steering.takeBack(text));
  steering.hear({ type: 'warning', code: 'steer_not_applied', text: 'unread' });
  steering.hear({ type: 'steerApplied', text: 'read' });
  assert.deepEqual(await Promise.all(answers), [true, false]);
});

test('an addition without a receipt is given up, an empty or unwritten one at once', async (context) => {
  // Must come before steer, which starts its timer at once.
  mock.timers.enable({ apis: ['setTimeout'] });
  context.after(() => mock.timers.reset());
  const waiting = new Steering(() => true).steer('later', undefined);
  mock.timers.tick(5000);
  assert.equal(await waiting, 'unsupported');
  assert.equal(await new Steering(() => true).steer(' ', true), 'failed');
  assert.equal(await new Steering(() => false).steer('now', undefined), 'failed');
  // Known lack of support is answered before any write, so the failing stub plays no part.
  assert.equal(await new Steering(() => false).steer('now', false), 'unsupported');
});
