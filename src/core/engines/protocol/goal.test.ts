/*
 * Checks how a reported goal is cleaned up, that reading the result again changes nothing, and
 * that a report without an objective gives no goal.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mapGoalPayload } from './goal.ts';

test('a goal reads the same when it comes a second time', () => {
  // A turns_used of 0 wins over turnsUsed, as ?? passes over only null and undefined. "done" is no
  // known status and becomes "active", and done: 1 isn't true.
  const goal = mapGoalPayload({
    objective: ' Ship it ',
    status: 'done',
    subgoals: [{ text: 'Test', done: 1 }, { done: true }, ...Array(250).fill({ text: 'More', done: true })],
    turns_used: 0,
    turnsUsed: 5,
    max_turns: 9,
    paused_reason: ' ',
  });
  assert.equal(goal?.subgoals.length, 200);
  assert.deepEqual(
    { ...goal, subgoals: goal?.subgoals.slice(0, 2) },
    {
      objective: 'Ship it',
      status: 'active',
      subgoals: [
        { text: 'Test', done: false },
        { text: 'More', done: true },
      ],
      turnsUsed: 0,
      maxTurns: 9,
      tokensUsed: 0,
      timeUsedSeconds: 0,
      updatedAt: 0,
    },
  );
  // The second reading finds only the camel-case names, so each field must be accepted in both
  // spellings.
  assert.deepEqual(mapGoalPayload(goal), goal);
});

for (const nothing of [null, {}, { objective: ' ' }]) {
  test(`${JSON.stringify(nothing)} is no goal`, () => {
    assert.equal(mapGoalPayload(nothing), undefined);
  });
}
