/*
 * Runs two tables of cases, one against interpretAnswer and one against breakerKindOf. Both are
 * plain functions without a run or a clock, so a row holds the input and the expected result, and
 * becomes a test of its own whose title names the case. The cards and limits at the top are shared
 * by the rows and never changed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GOVERNANCE_CONFIRM_OPTIONS } from '../../../bridge/vocabulary/longTaskCards.ts';
import { interpretAnswer } from './ask.ts';
import { breakerKindOf } from './breakerKind.ts';

const card = {
  options: GOVERNANCE_CONFIRM_OPTIONS.breaker,
  ...({ approveChoice: 'grant', rejectChoice: 'stop_node', textChoice: 'instruct', textWhenApproved: true } as const),
};

// " finish " is trimmed and wins over its own `approved: false`. "stop_run" isn't among this
// card's options, so the plain yes beside it counts.
for (const [what, answer, choice] of [
  ['an option, whatever else it says', { approved: false, selectedOption: ' finish ' }, 'finish'],
  ['words with a yes', { approved: true, reply: 'Ask two more' }, 'instruct'],
  ['words with a no', { approved: false, reply: 'Enough' }, 'stop_node'],
  ['an unknown option with a yes', { approved: true, selectedOption: 'stop_run' }, 'grant'],
  ['yes', true, 'grant'],
  ['no', false, 'stop_node'],
  ['nothing', undefined, 'stop_node'],
] as const) {
  test(`${what} counts as "${choice}"`, () => {
    assert.equal(interpretAnswer(card, answer).choice, choice);
  });
}

const limits = { steps: 10, tools: 10, machineMs: 10 };
const interrupted = { completed: false, exitReason: 'interrupted_by_user' };
// With everything used, tools are compared before time and steps, hence "tools". A context limit
// is a failure in its own right, so even full meters name no limit.
for (const [what, outcome, used, kind] of [
  ['used its steps', { completed: true, exitReason: 'max_iterations_reached (10)' }, {}, 'steps'],
  ['used its tools', { completed: false, exitReason: 'tool_budget_exhausted' }, {}, 'tools'],
  ['was stopped with all used', interrupted, limits, 'tools'],
  ['was stopped in time', interrupted, { machineMs: 10 }, 'time'],
  ['was stopped early', interrupted, {}, undefined],
  ['ended by itself', { completed: true }, limits, undefined],
  ['failed', { completed: false, failure: { kind: 'context_limit', message: '' } }, limits, undefined],
] as const) {
  test(`a turn that ${what} was ended by its limit of ${kind}`, () => {
    assert.equal(breakerKindOf(outcome, { steps: 0, tools: 0, machineMs: 0, ...used }, limits), kind);
  });
}
