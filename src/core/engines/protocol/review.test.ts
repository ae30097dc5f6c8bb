/*
 * Follows a review both ways: what a page may ask for, and how the agent's findings are bounded,
 * judged and counted. Table rows give an input beside the expected reading, with undefined for a
 * refusal.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mapReviewResult, parseReviewRequest, reviewRequestToWire } from './review.ts';

// Seven hex digits are the shortest commit accepted, so "abcdef" with six is refused.
// "constructor" is inherited by every plain object, so it is refused only because the lookup takes
// own keys. A request with just a cwd gets the uncommitted target.
for (const [request, read] of [
  [{ target: { kind: 'uncommitted', value: 'x' } }, { target: { kind: 'uncommitted' } }],
  [{ target: { kind: 'commit', value: ' ABCDEF1 ' } }, { target: { kind: 'commit', value: 'ABCDEF1' } }],
  [{ target: { kind: 'commit', value: 'abcdef' } }, undefined],
  [{ target: { kind: 'branch', value: ' ' } }, undefined],
  [{ target: { kind: 'constructor', value: 'x' } }, undefined],
  [{ cwd: ' /w ' }, { target: { kind: 'uncommitted' }, cwd: '/w' }],
  ['uncommitted', undefined],
] as const) {
  test(`${JSON.stringify(request)} ${read ? 'can be reviewed' : 'is refused'}`, () => {
    assert.deepEqual(parseReviewRequest(request), read);
  });
}

test('a request without a target travels without one', () => {
  assert.deepEqual(reviewRequestToWire({}), {});
});

test('a finding reads the same when it comes a second time', () => {
  const finding = { title: ' A ', line_start: 3.7, line_end: 0, priority: 7, confidence: 1.5, in_diff: false };
  const read = mapReviewResult({ findings: [finding, { title: ' ' }, null] });
  assert.deepEqual(read?.findings, [
    { title: 'A', body: '', file: '', lineStart: 3, priority: 3, confidence: 1, inDiff: false },
  ]);
  // The second pass meets camelCase names such as lineStart and inDiff, so the mapper must accept
  // both spellings.
  assert.deepEqual(mapReviewResult(read), read);
});

// Priorities up to 1 are urgent; 2.9 floors to 2 and isn't. A verdict that the agent gives wins
// even over a finding of priority 0.
for (const [what, result, verdict] of [
  ['no findings', {}, 'looks_good'],
  ['an urgent finding', { findings: [{ title: 'A', priority: 1 }] }, 'needs_changes'],
  ['a minor finding', { findings: [{ title: 'A', priority: 2.9 }] }, 'looks_good'],
  ['its own verdict', { verdict: 'looks_good', findings: [{ title: 'A', priority: 0 }] }, 'looks_good'],
] as const) {
  test(`a review with ${what} says "${verdict}"`, () => {
    assert.equal(mapReviewResult(result)?.verdict, verdict);
  });
}

test('counts the findings that it leaves out', () => {
  // Sixty findings exceed the limit of fifty by 10, and the 5 that the agent had already dropped
  // are added.
  const { findings, dropped } = mapReviewResult({ findings: Array(60).fill({ title: 'A' }), dropped: 5 }) ?? {};
  assert.deepEqual([findings?.length, dropped], [50, 15]);
});
