/*
 * Checks the steps from a run's variables and a judge's reply to the decision about a new version.
 * Values are found by path and compared with expected numbers, replies become one score per point,
 * both are weighed into a case score, and the gate compares two versions.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compareNumbers, getPath, parseRubricJudgement, qualityGate, scoreCase } from './score.ts';

test('finds a value in a list within a text', () => {
  const variables = { result: '{"rows":[{"sum":"1,200元"}]}', broken: '{' };
  assert.equal(getPath(variables, 'result.rows[0].sum'), '1,200元');
  assert.equal(getPath(variables, 'result'), variables.result);
  // In turn: a text that is no JSON, an unknown variable, an index past the end, and a name that
  // is only inherited, which doesn't count.
  for (const path of ['broken.a', 'none.a', 'result.rows[1].sum', 'constructor.name']) {
    assert.equal(getPath(variables, path), undefined);
  }
  // The text reads as 1200, so the differences are 0, 1 and 2; a difference equal to the tolerance
  // still passes.
  const expected = [1200, 1201, 1202].map((value) => ({ path: 'result.rows[0].sum', value, tolerance: 1 }));
  assert.deepEqual(
    compareNumbers(variables, expected).map(({ ok }) => ok),
    [true, true, false],
  );
});

test('reads what the judge said of each point', () => {
  const reply =
    '<think>[0]</think>Here:\n```json\n[{"score": 1.5, "reason": "fine"}, {"score": "high"}, {"score": -2},]\n```';
  // 1.5 and -2 are clamped to 1 and 0. A score that is no number and a point without an entry
  // count 0 and say why.
  assert.deepEqual(parseRubricJudgement(reply, ['a', 'b', 'c', 'd']), [
    { item: 'a', score: 1, reason: 'fine' },
    { item: 'b', score: 0, reason: '评审结果解析不了' },
    { item: 'c', score: 0 },
    { item: 'd', score: 0, reason: '评审结果解析不了' },
  ]);
  assert.deepEqual(parseRubricJudgement('All good.', ['a']), [{ item: 'a', score: 0, reason: '评审结果解析不了' }]);
});

test('numbers count more than what a model judged', () => {
  const numbers = [true, true, true, false].map((ok) => ({ ok }));
  // 0.7 × 0.75 + 0.3 × 0.5 = 0.675. With one kind missing, the other counts in full.
  assert.deepEqual(scoreCase(numbers, [{ score: 0 }, { score: 1 }]), {
    numberScore: 0.75,
    rubricScore: 0.5,
    score: 0.675,
  });
  assert.deepEqual(scoreCase(numbers, []), { numberScore: 0.75, rubricScore: null, score: 0.75 });
  assert.equal(scoreCase([], []).score, 0);
});

test('a version may be a little worse than the one before', () => {
  // The default slack is 0.02: 0.78 just reaches 0.8, while 0.77 gets only to 0.79.
  assert.equal(qualityGate(0.78, 0.8).ok, true);
  assert.deepEqual(qualityGate(0.77, 0.8), { ok: false, reason: '质量评估分数 0.770，比上一版 0.800 低' });
  assert.equal(qualityGate(undefined, 0.8).ok, false);
  assert.equal(qualityGate(undefined, undefined).ok, true);
});
