/*
 * Checks what gets through to the employee from a form, an answer or a command to a helper, and
 * what is refused with INVALID_PAYLOAD before that. One recording function takes the place of all
 * three ways out, so a test compares the plain list of arguments that arrived, or the error.
 * Tables hold the variants, and each row changes only what it is about.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { controlSubagent, type DuringTurnNeeds, respondClarify, respondElicitation } from './duringTurn.ts';

/** Gives what reaches the employee. */
async function told(say: (needs: DuringTurnNeeds) => Promise<unknown>): Promise<readonly unknown[]> {
  const heard: unknown[] = [];
  // The arguments are put flat into one list. That is enough for the single call of a test; two
  // calls would run into each other.
  const hear = async (...words: unknown[]) => {
    heard.push(...words);
    return { ok: true };
  };
  await say({ answers: { respondClarify: hear, respondElicitation: hear, controlSubagent: hear } });
  return heard;
}

const question = { conversationId: 'a', requestId: 'q' };
/**
 * Answered questions come first and are numbered from Q1, open ones follow without an answer. The
 * counts matter: items(25, 15) makes 40 entries, which are still accepted, and items(20, 21) makes
 * 41, which are not.
 */
const items = (answered: number, open: number) => [
  ...Array.from({ length: answered }, (_, index) => ({ question: `Q${index + 1}`, answer: 'yes' })),
  ...Array.from({ length: open }, () => ({ question: 'Open' })),
];

// The third value is what arrives. Null declines and arrives as undefined, an open question is
// dropped, a single answer comes without a number, and the words count only when no question was
// answered.
for (const [what, given, heard] of [
  ['words', { answer: ' blue ' }, 'blue'],
  ['no wish to answer', { answer: null }, undefined],
  [
    'one of two questions answered',
    { answers: [{ question: 'Size?' }, { question: 'Colour?', answer: 'red' }] },
    'red',
  ],
  ['questions left open, and words', { answers: items(0, 2), answer: 'You choose' }, 'You choose'],
] as const) {
  test(`an employee hears of ${what}`, async () => {
    assert.deepEqual(await told((needs) => respondClarify(needs, { ...question, ...given })), ['a', 'q', heard]);
  });
}

test('of many answers the first twenty count', async () => {
  const [, , answer] = await told((needs) => respondClarify(needs, { ...question, answers: items(25, 15) }));
  // With the s flag the dots run across lines, and without m the $ matches only at the very end.
  // So the text has to stop after Q20, although 25 questions were answered.
  assert.match(String(answer), /^1\. Q1\n.*\n20\. Q20\n {3}→ yes$/s);
});

// The sizes are one past the limit: 8001 characters and 41 entries. The last row has a good
// answer, so only its empty requestId can be the cause.
for (const [what, given] of [
  ['nothing', {}],
  ['blanks', { answer: ' \n' }],
  ['too much', { answer: 'x'.repeat(8001) }],
  ['too many answers', { answers: items(20, 21) }],
  ['answers that are no list', { answers: 'blue' }],
  ['no question', { requestId: '', answer: 'blue' }],
] as const) {
  test(`an answer with ${what} is refused`, async () => {
    await assert.rejects(
      told((needs) => respondClarify(needs, { ...question, ...given })),
      { code: 'INVALID_PAYLOAD' },
    );
  });
}

// Undefined in second place means refused. "list" needs no helper and arrives with an empty id;
// only "steer" carries words, and these are trimmed.
for (const [given, heard] of [
  [{ action: 'list' }, ['a', '', 'list', undefined]],
  [{ action: 'stop', subagentId: 's' }, ['a', 's', 'stop', undefined]],
  [{ action: 'steer', subagentId: 's', text: ' Faster ' }, ['a', 's', 'steer', 'Faster']],
  [{ action: 'stop' }, undefined],
  [{ action: 'steer', subagentId: 's', text: ' ' }, undefined],
  [{ action: 'kill', subagentId: 's' }, undefined],
] as const) {
  test(`${JSON.stringify(given)} ${heard ? 'reaches the helper' : 'is refused'}`, async () => {
    const control = told((needs) => controlSubagent(needs, { conversationId: 'a', ...given }));
    if (heard) assert.deepEqual(await control, heard);
    else await assert.rejects(control, { code: 'INVALID_PAYLOAD' });
  });
}

test('a form reaches the employee as it was filled in, or not at all', async () => {
  const form = { ...question, action: 'accept', content: { key: 'value' } };
  // The changes are spread last, so a row replaces one field of a form that is otherwise valid. An
  // explicit undefined removes the content.
  const send = (changes: object) => told((needs) => respondElicitation(needs, { ...form, ...changes }));
  assert.deepEqual(await send({}), ['a', 'q', 'accept', { key: 'value' }]);
  assert.deepEqual(await send({ action: 'cancel', content: undefined }), ['a', 'q', 'cancel', undefined]);
  const refused = [
    { requestId: '' },
    { action: 'all' },
    { content: ['value'] },
    { content: { key: 'x'.repeat(70_000) } },
  ];
  for (const changes of refused) await assert.rejects(send(changes), { code: 'INVALID_PAYLOAD' });
});
