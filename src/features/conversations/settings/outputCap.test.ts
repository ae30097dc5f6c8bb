/*
 * Checks OutputCaps by playing ended turns against it and reading back the limit for the next
 * turn. One instance carries state through the calls of a test: asking for a limit records the
 * session's model, and a refusal reported later lands on that recorded model. The table at the end
 * starts from a fresh instance per row and looks only at which message, if any, goes out again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type EndedTurn, OutputCaps } from './outputCap.ts';

const opening = 'The model provider returned an error and I could not complete this request: error code: 400';
const tooMuchThinking = `${opening}, thinking.budget_tokens must be below max_tokens`;
const refusesCap = `${opening}, unsupported parameter max_output_tokens`;

const ended = (turn: Partial<EndedTurn>): EndedTurn => ({
  sessionId: 's1',
  reply: tooMuchThinking,
  attempts: 0,
  sent: 'the message',
  tools: [],
  resume: 'go on',
  ...turn,
});

test('a refused thinking budget caps the session and its model, until the channel refuses the cap', () => {
  const caps = new OutputCaps();
  assert.equal(caps.outputCapFor('s1', 'Model-A'), undefined);
  assert.equal(caps.rejectedRetryMessage(ended({})), 'the message');
  assert.equal(caps.outputCapFor('s1', 'other'), 32_000);
  // Spaces and case don't count: " model-a " and "Model-A" both become the key "model-a", which
  // got its limit through s1.
  assert.equal(caps.outputCapFor('s2', ' model-a '), 32_000);
  assert.equal(caps.outputCapFor('s2', 'other'), undefined);

  // This call matters for its side effect. The latest model of s1 was "other", and without asking
  // again the coming refusal would be booked on that one instead of model-a.
  caps.outputCapFor('s1', 'model-a');
  assert.equal(caps.rejectedRetryMessage(ended({ reply: refusesCap, attempts: 1 })), 'the message');
  assert.equal(caps.outputCapFor('s1', 'model-a'), undefined);
  assert.equal(caps.outputCapFor('s3', 'model-a'), undefined);
});

test('a limit that the agent found by itself holds for later turns and other chats with the model', () => {
  const caps = new OutputCaps();
  caps.outputCapFor('s1', 'model-a');
  // Gives no model, so the 8000 reaches s2 only because the line before tied s1 to model-a.
  caps.keepCap('s1', 8000);
  assert.deepEqual(
    [caps.outputCapFor('s1', 'model-a'), caps.outputCapFor('s2', 'model-a'), caps.outputCapFor('s2', 'other')],
    [8000, 8000, undefined],
  );
});

for (const [what, turn, message] of [
  ['that only read', { tools: [{ toolName: 'read_file' }] }, 'go on'],
  ['that wrote a file', { tools: [{ toolName: 'read_file' }, { toolName: 'write_file' }] }, undefined],
  ['sent three times again already', { attempts: 3 }, undefined],
  ['with an answer', { reply: 'Here is your report.' }, undefined],
  ['refused for a limit that nobody set', { reply: refusesCap }, undefined],
] as const satisfies readonly (readonly [string, Partial<EndedTurn>, string | undefined])[]) {
  test(`a turn ${what} ${message ? 'goes on' : 'is over'}`, () => {
    assert.equal(new OutputCaps().rejectedRetryMessage(ended(turn)), message);
  });
}
