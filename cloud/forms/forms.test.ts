import assert from 'node:assert/strict';
import { test } from 'node:test';
import { EventSourceParserStream } from 'eventsource-parser/stream';
import { eventStream } from '../http.ts';
import { anthropicForm } from './anthropic.ts';
import { type Piece, wholeReply } from './modelForm.ts';
import { openAiForm } from './openAi.ts';

const usage = { input: 10, output: 5, cached: 4 };
const pieces: readonly Piece[] = [
  { kind: 'thinking', text: 'Two ' },
  { kind: 'thinking', text: 'things.' },
  { kind: 'text', text: 'Sure.' },
  { kind: 'toolCall', id: 'a', name: 'list' },
  { kind: 'toolCall', id: 'b', name: 'run' },
  { kind: 'toolInput', json: '{"command":' },
  { kind: 'toolInput', json: '"ls"}' },
  { kind: 'end', reason: 'toolCalls', usage },
];

async function* arriving() {
  yield* pieces;
}

for (const form of [openAiForm, anthropicForm]) {
  test(`thoughts, words, several tool calls and the usage survive a stream of ${form.path}`, async () => {
    const { body } = eventStream(form.writeStream(arriving(), 'any'));
    const lines = body?.pipeThrough(new TextDecoderStream()).pipeThrough(new EventSourceParserStream());
    assert.ok(lines);
    const reply = await wholeReply(form.readStream(lines));
    const calls = reply.toolCalls.map(({ id, name, json }) => [id, name, JSON.parse(json || '{}')]);
    assert.deepEqual(calls, [
      ['a', 'list', {}],
      ['b', 'run', { command: 'ls' }],
    ]);
    assert.deepEqual(
      [reply.thinking, reply.text, reply.reason, reply.usage],
      ['Two things.', 'Sure.', 'toolCalls', usage],
    );
  });
}

test('a picture that a tool gave reaches an endpoint that takes pictures only from people', () => {
  const source = { type: 'base64', media_type: 'image/png', data: 'AAAA' };
  const result = { type: 'tool_result', tool_use_id: 'c', is_error: true, content: [{ type: 'image', source }] };
  const messages = [
    { role: 'assistant', content: [{ type: 'tool_use', id: 'c', name: 'look', input: {} }] },
    { role: 'user', content: [result] },
  ];
  const { messages: written } = openAiForm.writeRequest(anthropicForm.readRequest({ messages }));
  assert.deepEqual((written as object[]).slice(1), [
    { role: 'tool', tool_call_id: 'c', content: 'Error: ' },
    { role: 'user', content: [{ type: 'image_url', image_url: { url: 'data:image/png;base64,AAAA' } }] },
  ]);
});
