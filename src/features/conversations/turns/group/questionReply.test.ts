/*
 * Checks which open question a reply is matched to, with the model's answer given as fixed text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { matchPendingQuestionReply } from './questionReply.ts';

const colour = { id: 'colour', question: 'Which colour?', choices: ['Blue', 'Red'] };
/**
 * Blue is offered by both questions, so the words alone can't settle it and the model is needed.
 */
const size = { id: 'size', question: 'Which size?', choices: ['Big', 'Blue'] };

for (const [what, questions, reply, model, answered] of [
  ['one of the choices', [colour], ' blue ', undefined, 'colour'],
  ['a choice of two questions', [colour, size], 'Blue', '```json\n{"answeredQuestionId": "size"}\n```', 'size'],
  ['free words', [colour], 'like the sky', '{"answeredQuestionId": "colour"}', 'colour'],
  ['something else', [colour], 'Stop that', '{"answeredQuestionId": null}', undefined],
  ['a question that nobody asked', [colour], 'x', '{"answeredQuestionId": "weight"}', undefined],
  ['words that no model can judge', [colour], 'x', 'offline', undefined],
] as const) {
  test(`${what}: ${answered ?? 'no answer'}`, async () => {
    // The matcher swallows this failure and gives undefined, so the first row would fail at the
    // comparison instead.
    const ask = async () => model ?? assert.fail('A model was asked');
    assert.equal(await matchPendingQuestionReply(ask, questions, reply), answered);
  });
}
