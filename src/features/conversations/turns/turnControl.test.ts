/*
 * Checks how a turn control holds feedback and added texts until a turn is bound, and what it does
 * with them after. The turns bound here are fakes that record the calls to stop and cancel in one
 * list, so the tests can compare their order too, and answer every steer with one fixed outcome.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SteerOutcome } from '../../../core/engines/session.ts';
import { createTurnControl, type RerunError } from './turnControl.ts';

const bindable = (outcome: SteerOutcome = 'delivered') => {
  const heard: string[] = [];
  return {
    heard,
    stop: (error: RerunError) => void heard.push(`stop: ${error.__workflowFeedback}`),
    cancel: () => void heard.push('cancel'),
    session: { steer: async () => outcome },
  };
};

test('an abort that comes before the turn stops it as soon as it begins', () => {
  const control = createTurnControl();
  const turn = bindable();
  assert.equal(control.handle.abort('shorter'), true);
  // Empty feedback is accepted but adds no line: the three calls join to "shorter\nin blue", and
  // binding stops the turn once with the whole.
  assert.equal(control.handle.abort(''), true);
  assert.equal(control.handle.abort('in blue'), true);
  control.bind(turn);
  assert.deepEqual(turn.heard, ['stop: shorter\nin blue', 'cancel']);
});

test('a settled turn can be neither aborted nor added to', async () => {
  const control = createTurnControl();
  const turn = bindable();
  control.bind(turn);
  control.markSettled();
  assert.equal(control.handle.abort('late'), false);
  assert.equal(await control.handle.steer('late'), 'unavailable');
  assert.deepEqual(turn.heard, []);
});

test('each addition is taken by the turn or stands in the next prompt, never both', async () => {
  const control = createTurnControl();
  assert.equal(await control.handle.steer('before'), 'queued');
  assert.deepEqual(control.takeUnmerged(), ['before']);
  control.bind(bindable());
  assert.equal(await control.handle.steer('taken'), 'steered');
  assert.equal(await control.handle.steer('refused'), 'steered');
  control.onSteerApplied('taken');
  control.onSteerNotApplied('refused');
  control.bind(bindable('failed'));
  assert.equal(await control.handle.steer('lost'), 'queued');
  // "refused" went back to the queue by its receipt, "lost" by the failed outcome; they come out
  // in the order they were added.
  assert.deepEqual(control.takeUnmerged(), ['refused', 'lost']);
  assert.deepEqual(control.takeUnmerged(), []);
});
