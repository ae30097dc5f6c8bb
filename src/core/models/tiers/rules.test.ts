/*
 * Checks how records of health checks turn into choices: the ranking of models that pass, the
 * assignment of tiers, the way back to an earlier model, and the warnings. Times are fixed and the
 * clock is passed in, so whole results can be compared exactly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  autoAssignTiers,
  type ModelEvalRecord,
  rankPassingModels,
  regressionDecision,
  tierHealthWarning,
} from './rules.ts';

/**
 * Scores given in more replace the json score altogether, as they are spread last.
 */
const check = (model: string, json: number, more: Partial<ModelEvalRecord> = {}): ModelEvalRecord => ({
  model,
  at: 1,
  scores: { json },
  ...more,
});

// "weak" misses 0.7 by a hair. "cheap" has a known price and so comes before "fast" and "slow",
// which have none and are ordered by latency. "worse" is judged by its check at 2, not by the
// better one at 1.
test('the cheapest model that is good enough comes first, then the fastest', () => {
  const evals = [
    check('weak', 0.69, { costPer1kTokens: 0 }),
    check('slow', 1, { latencyMs: 900 }),
    check('fast', 0.8, { latencyMs: 100 }),
    check('cheap', 0.7, { costPer1kTokens: 1, latencyMs: 5000 }),
    check('worse', 1, { costPer1kTokens: 0 }),
    check('worse', 0, { at: 2 }),
  ];
  assert.deepEqual(rankPassingModels(evals, 'structured'), ['cheap', 'fast', 'slow']);
  assert.deepEqual(rankPassingModels(evals, 'structured', ['slow', 'weak']), ['slow']);
  assert.deepEqual(rankPassingModels(evals, 'writing'), []);
});

// The plain mean would fall just short of 0.7; rounding to six decimals brings it back.
test('three scores that just pass pass together', () => {
  const evals = [check('a', 0.7, { scores: { json: 0.7, writing: 0.7, intent: 0.7 } })];
  assert.deepEqual(rankPassingModels(evals, 'economy'), ['a']);
});

test('assigns the best models, but never where a person chose', () => {
  const evals = [check('a', 1, { latencyMs: 1 }), check('b', 1, { latencyMs: 2 })];
  const pinned = { primary: 'mine', pinned: true };
  const current = { structured: { primary: 'a', fallback: 'old', changedAt: 5 }, economy: pinned };
  // "a" already served the tier, so changedAt stays 5 although the fallback changes.
  const assigned = autoAssignTiers(evals, current, undefined, () => 9);
  assert.deepEqual(assigned, {
    structured: { primary: 'a', fallback: 'b', lastGood: 'a', changedAt: 5 },
    economy: pinned,
  });
  // With "b" as the only candidate there is no second model: the old fallback goes, and the new
  // primary sets changedAt to 9.
  assert.deepEqual(autoAssignTiers(evals, assigned, ['b'], () => 9).structured, {
    primary: 'b',
    lastGood: 'b',
    changedAt: 9,
  });
});

test('a tier whose model got worse goes back to the last good one', () => {
  const evals = [check('a', 1), check('a', 0.5, { at: 2 }), check('b', 1)];
  const decide = (lastGood?: string) =>
    regressionDecision('structured', { primary: 'a', ...(lastGood && { lastGood }) }, evals);
  assert.deepEqual(decide('b'), {
    action: 'revert',
    to: 'b',
    reason: 'a 的 结构化输出评测分降到 0.50，退回上一个达标的 b',
  });
  // The last good model is the failing one itself, so there is nowhere to go, but a reason is
  // still given.
  assert.equal(decide('a').action, 'keep');
  assert.match(decide('a').reason ?? '', /没有可退回的达标模型/);
  assert.deepEqual(regressionDecision('structured', { primary: 'b' }, evals), { action: 'keep' });
});

test('warns of a model that is not known to be good enough, and names a better one', () => {
  const evals = [check('a', 0.5)];
  const mapping = { structured: { primary: 'a', fallback: 'c' } };
  const warning = (model: string, known = evals) => tierHealthWarning('structured', model, known, mapping) ?? '';
  assert.match(warning('b'), /还没做过结构化输出体检/);
  assert.match(warning('a'), /体检分 0\.50，.*，可以改用备用模型 c$/);
  // A model that passed its check is named before the fallback.
  assert.match(warning('a', [...evals, check('d', 1)]), /，建议换成 d$/);
  assert.equal(warning('d', [check('d', 1)]), '');
});
