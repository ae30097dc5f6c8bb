/*
 * Checks both halves of the way from a page's answers to the agent's text: normalizeClarifyAnswers
 * with its limits and clean-up, then formatClarifyAnswersText with a table of answers and the
 * exact text expected.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatClarifyAnswersText, normalizeClarifyAnswers } from './clarifyAnswers.ts';

test('keeps twenty answers of the first forty entries, and only those that say something', () => {
  assert.equal(normalizeClarifyAnswers(Array(45).fill({ answer: 'Yes' })).length, 20);
  assert.deepEqual(
    normalizeClarifyAnswers([{ answer: ' ' }, { note: ' a\nb ' }, null, ['Yes'], { answer: 'a\nb\0' }]),
    [{ answer: '', note: 'a b' }, { answer: 'a\nb' }],
  );
  // Forty empty entries use up the reading limit, so the good answer in place 41 is never reached.
  assert.deepEqual(normalizeClarifyAnswers([...Array(40).fill({}), { answer: 'Yes' }]), []);
});

// A lone answer drops its question; from two on, each is numbered and its further lines are
// indented.
for (const [answers, said] of [
  [[], ''],
  [[{ question: 'Where?', answer: 'Here' }], 'Here'],
  [[{ answer: '' }], '（未回答）'],
  [[{ answer: 'Here', note: 'or there' }], 'Here\n补充: or there'],
  [
    [
      { question: 'Where?', answer: ' Here\nor there' },
      { answer: '', note: 'ask Ada' },
    ],
    '1. Where?\n   → Here\n   or there\n2.\n   → （未回答）\n   补充: ask Ada',
  ],
] as const) {
  test(`${answers.length} answers read ${JSON.stringify(said)}`, () => {
    assert.equal(formatClarifyAnswersText(answers), said);
  });
}
