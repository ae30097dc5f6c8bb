/*
 * Checks by example how the outcome of a step, the outcome of a run and the guard for a governance
 * state come out. Runs are judged through the step rule, so the first test covers the base of the
 * second group. Each row of the run table becomes a test of its own, titled by its input.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isGovState } from './governanceState.ts';
import { nodeOutcome, type RunSummary, runOutcome } from './outcomes.ts';

test('a step ends as its verdict says, unless it failed', () => {
  // The state "failed" is looked at first and beats even a passed verdict.
  assert.equal(nodeOutcome({ status: 'passed' }, 'failed'), 'failed');
  assert.equal(nodeOutcome({ status: 'accepted_by_human' }), 'ready');
  // Same verdict as above, but the run accepted it by itself, so a person still has to look.
  assert.equal(nodeOutcome({ status: 'accepted_by_human', unattended: true }), 'blocked');
  assert.equal(nodeOutcome(undefined, 'done'), 'ready');
  assert.equal(nodeOutcome(undefined, 'running'), 'progress');
});

// Order of the checks shows here: "pending" wins over a failed step, and a skipped step is
// "dropped", which doesn't hold a run back from "ready".
for (const [run, outcome] of [
  [{ status: 'cancelled' }, 'dropped'],
  [{ status: 'cancelled', interrupted: true }, 'blocked'],
  [{ status: 'success', verdict: { overall: 'pending' }, nodeVerdicts: { a: 'failed' } }, 'progress'],
  [{ status: 'success', nodeVerdicts: { a: 'passed', b: 'accepted_by_human', c: 'skipped' } }, 'ready'],
  [{ status: 'success', nodeVerdicts: { a: 'passed', b: 'failed_advisory' } }, 'blocked'],
  [{ status: 'success', verdict: { overall: 'unqualified' } }, 'blocked'],
  [{ status: 'waiting_human', pendingHumanConfirm: {} }, 'blocked'],
  [{ status: 'running' }, 'progress'],
] as const satisfies readonly (readonly [RunSummary, string])[]) {
  test(`a run is "${outcome}" with ${JSON.stringify(run)}`, () => assert.equal(runOutcome(run), outcome));
}

test('only a whole governance state counts', () => {
  const state = {
    v: 1,
    verdicts: {},
    meters: {},
    toolMemory: {},
    snapshots: {},
    flags: [],
    runBudget: { grantedMs: 1, usedMs: 0 },
  };
  assert.equal(isGovState(state), true);
  // The last three spoil one field each; `usedMs` as the text '0' isn't a number.
  const others = [
    null,
    [],
    { ...state, v: 2 },
    { ...state, flags: {} },
    { ...state, runBudget: { grantedMs: 1, usedMs: '0' } },
  ];
  assert.deepEqual(others.filter(isGovState), []);
});
