/*
 * Feeds loosely typed wire values to the mappers of turnEnd.ts and compares the records that come
 * back. The mappers are called directly, with no agent and no shared state, so the cases can run
 * in any order. The strict `deepEqual` tells a missing key from one that holds `undefined`, so an
 * expected record without a field demands that the mapper leaves the field out altogether.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CompleteFrame } from '../../../../agent/contract.ts';
import type { Loose } from '../../../base/loose.ts';
import { mapCompletionStats, mapContextUsage, mapRateLimits, mapTurnFailure, mapTurnOutcome } from './turnEnd.ts';

test('reads what the agent sends at the end of a turn', () => {
  const frame = {
    type: 'complete',
    turn_id: 't1',
    completed: false,
    partial: true,
    exit_reason: 'error',
    failure: { kind: 'context_limit', status: 400, retry_after_s: 2, message: 'too long', compactable: true },
    final_message: 'Half',
    stats: { duration_ms: 1200, model_calls: 3 },
    usage: {
      input_tokens: 100,
      output_tokens: 20,
      cache_read_tokens: 60,
      cache_write_tokens: 30,
      context: { used_tokens: 130, window_tokens: 1000, compact_threshold_tokens: 800 },
    },
  } as const satisfies CompleteFrame;
  // The reported failure is passed on as it is, so no "incomplete" one is made up for `completed:
  // false`. `compactable` survives only because the kind is "context_limit".
  assert.deepEqual(mapTurnOutcome({ ...frame }), {
    turnId: 't1',
    completed: false,
    partial: true,
    exitReason: 'error',
    failure: { kind: 'context_limit', status: 400, retryAfterSeconds: 2, message: 'too long', compactable: true },
  });
  // 100 input tokens and 30 written to the cache make 130; the 60 read from the cache are not
  // added. The fallback duration of 1 stays unused because the agent gives 1200.
  assert.deepEqual(mapCompletionStats(frame.stats, 1, frame.usage), {
    tokensIn: 130,
    tokensOut: 20,
    durationMs: 1200,
    toolsUsed: [],
    cacheReadTokens: 60,
    cacheWriteTokens: 30,
    modelCalls: 3,
  });
  assert.deepEqual(mapContextUsage(frame.usage), { usedTokens: 130, windowTokens: 1000, compactThresholdTokens: 800 });
});

// A failure or a forced stop outweighs `completed: true`. The budget pattern ends at a word
// boundary: the colon in "tool_budget_exhausted:50" is one, the underscore before "soon" is not.
for (const [what, frame, completed, failure] of [
  ['an empty frame', {}, true, undefined],
  ['a frame that only says "not completed"', { completed: false }, false, 'incomplete'],
  ['a turn that was interrupted', { completed: false, exit_reason: 'interrupted' }, false, undefined],
  ['a turn that was cancelled', { completed: false, exit_reason: 'User_Cancelled' }, false, undefined],
  ['a tool loop', { completed: true, exit_reason: 'tool_loop_halt' }, false, 'incomplete'],
  ['a used-up budget', { completed: true, exit_reason: 'tool_budget_exhausted:50' }, false, 'incomplete'],
  ['another word that begins like a budget', { exit_reason: 'tool_budget_exhausted_soon' }, true, undefined],
  ['a partial reply that counts as complete', { exit_reason: 'partial', final_message: ' ' }, true, undefined],
  ['a failure of an unknown kind', { completed: true, failure: { kind: 'flood' } }, false, 'other'],
] as const satisfies readonly (readonly [string, Loose, boolean, string | undefined])[]) {
  test(`${what} ends a turn ${completed ? 'as completed' : `with ${failure ?? 'no failure'}`}`, () => {
    const outcome = mapTurnOutcome(frame);
    assert.deepEqual([outcome.completed, outcome.failure?.kind], [completed, failure]);
  });
}

test('a reply that was thrown away is told apart from one that is only short', () => {
  const end = { completed: false, exit_reason: 'partial' };
  // Blank text trims to nothing and selects the message for "partial_discarded"; "Half" keeps the
  // one for "partial". Comparing the two leaves their wording free to change.
  const [discarded, short] = ['  ', 'Half'].map((final_message) => mapTurnOutcome({ ...end, final_message }).failure);
  assert.ok(discarded?.message && short?.message && discarded.message !== short.message);
});

test('keeps only the figures of a failure that can be true', () => {
  const read = (fields: Loose) => mapTurnFailure({ kind: 'network', message: 'x', ...fields });
  const plain = { kind: 'network', message: 'x' };
  // 99 and 600 lie just outside the accepted 100 to 599, 404.5 is no integer, and a status given
  // as a string isn't converted.
  for (const status of [99, 600, 404.5, '404']) assert.deepEqual(read({ status }), plain);
  assert.deepEqual(read({ retry_after_s: -1, compactable: true }), plain);
  const at = Date.UTC(2030, 0, 1);
  // Milliseconds, seconds, digits in a string and an ISO date must all give the same moment in
  // milliseconds.
  for (const resets_at of [at, at / 1000, String(at), '2030-01-01T00:00:00Z']) {
    assert.deepEqual(read({ status: 404, resets_at }), { ...plain, status: 404, resetsAt: at });
  }
  assert.equal(mapTurnFailure([]), undefined);
});

test('reads the first sixteen rate limits, the broken ones among them', () => {
  const limits = Array.from({ length: 20 }, (_, index) => ({ id: `l${index}`, used_percent: 150, window_minutes: 0 }));
  // The list is cut to sixteen before broken entries are dropped. The id of 65 characters, one
  // over the limit, therefore uses up a place, and l0 to l14 remain.
  const mapped = mapRateLimits([{ id: 'x'.repeat(65), used_percent: 1 }, ...limits]);
  assert.equal(mapped?.length, 15);
  assert.deepEqual(mapped?.[0], { id: 'l0', usedPercent: 100 });
});

test('counts the turn rather than the session, and measures a duration that the agent does not give', () => {
  // The turn's counters come before the session's, so 12 wins over 900, and its 2 calls win over
  // the 9 in the stats. A duration of 0 counts as not given.
  const usage = { turn: { input_tokens: '12', api_calls: 2 }, session: { input_tokens: 900 } };
  const { tokensIn, durationMs, modelCalls } = mapCompletionStats({ duration_ms: 0, model_calls: 9 }, 77, usage);
  assert.deepEqual([tokensIn, durationMs, modelCalls], [12, 77, 2]);
});
