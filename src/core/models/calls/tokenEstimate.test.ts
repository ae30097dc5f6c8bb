/*
 * Pins the token estimate for each sort of character, and the input budget for known and unknown
 * models.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { estimateTokens, inputBudgetChars } from './tokenEstimate.ts';

/**
 * 500 bytes give 1,000 hex characters, the same in each run; at the dense rate of 2.5 per token
 * they make 400.
 */
const hex = createHash('shake256', { outputLength: 500 }).update('blob').digest('hex');

for (const [what, text, tokens] of [
  ['nothing', undefined, 0],
  ['Chinese', '字'.repeat(100), 100],
  ['emoji', '🙂'.repeat(100), 100],
  ['prose', 'seven words and blanks are no numbers '.repeat(10).slice(0, 350), 100],
  ['a hex blob', hex, 400],
] as const) {
  test(`estimates ${what}`, () => assert.equal(estimateTokens(text), tokens));
}

// Without a known window the fixed budget applies; a huge one stops at the upper limit.
for (const [what, brain, budget] of [
  ['an unknown model', { provider: 'custom', model: 'never-heard-of' }, 60_000],
  ['no model', undefined, 60_000],
  ['a model with a huge window', { provider: 'gemini', model: 'gemini-3-pro' }, 300_000],
] as const) {
  test(`the input budget of ${what}`, () => assert.equal(inputBudgetChars(brain), budget));
}
