/*
 * Checks that requests and replies keep their meaning when they pass from one form to another. The
 * first tests write a fixed list of pieces as a stream and read it back with the same form. The
 * others read a request in one form and write it in another, comparing the result with literal
 * messages; the last also reads a reply from hand-made events. No endpoint is called.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { EventSourceParserStream } from 'eventsource-parser/stream';
import { eventStream } from '../http.ts';
import { anthropicForm } from './anthropic.ts';
import { type Piece, wholeReply } from './modelForm.ts';
import { openAiForm } from './openAi.ts';
import { responsesForm } from './responses.ts';

/**
 * The cached share is neither zero nor the whole input, so a form that counts it twice or forgets
 * it fails.
 */
const usage = { input: 10, output: 5, cached: 4 };
/**
 * Call `a` has no input and is followed at once by `b`, whose JSON is cut in the middle. So both
 * the missing input and the joining of fragments are tried.
 */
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

/**
 * A generator can be run through only once, so each form gets a new one.
 */
async function* arriving() {
  yield* pieces;
}

for (const form of [openAiForm, anthropicForm]) {
  test(`thoughts, words, several tool calls and the usage survive a stream of ${form.path}`, async () => {
    // The stream goes through bytes and a real event parser, so the framing of the events is
    // tested along with their content.
    const { body } = eventStream(form.writeStream(arriving(), 'any'));
    const lines = body?.pipeThrough(new TextDecoderStream()).pipeThrough(new EventSourceParserStream());
    assert.ok(lines);
    const reply = await wholeReply(form.readStream(lines));
    // The forms differ for a call without input: one delivers `{}`, the other an empty string.
    // Both count as no input.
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
  // A failed result with a picture and no words: the expected text is `Error: ` with nothing
  // behind it.
  const result = { type: 'tool_result', tool_use_id: 'c', is_error: true, content: [{ type: 'image', source }] };
  const messages = [
    { role: 'assistant', content: [{ type: 'tool_use', id: 'c', name: 'look', input: {} }] },
    { role: 'user', content: [result] },
  ];
  // Only messages are given, so this also shows that a request without model, system or tools can
  // be read.
  const { messages: written } = openAiForm.writeRequest(anthropicForm.readRequest({ messages }));
  assert.deepEqual((written as object[]).slice(1), [
    { role: 'tool', tool_call_id: 'c', content: 'Error: ' },
    { role: 'user', content: [{ type: 'image_url', image_url: { url: 'data:image/png;base64,AAAA' } }] },
  ]);
});

test('an endpoint that takes tools only as responses gets calls and results, and answers with more', async () => {
  const call = { id: 'c1', type: 'function', function: { name: 'run', arguments: '{"command":"ls"}' } };
  // The empty `content` beside the call must not become a message of its own; the expected input
  // has just the call.
  const request = openAiForm.readRequest({
    model: 'gpt-6.2-sol',
    temperature: 0.2,
    max_tokens: 50,
    tools: [{ type: 'function', function: { name: 'run', parameters: {} } }],
    messages: [
      { role: 'user', content: 'Look' },
      { role: 'assistant', content: '', tool_calls: [call] },
      { role: 'tool', tool_call_id: 'c1', content: 'a.txt' },
    ],
  });
  const { input, temperature, max_output_tokens } = responsesForm.writeRequest(request);
  // For this model the temperature is left out, while the limit arrives under another name.
  assert.deepEqual([temperature, max_output_tokens], [undefined, 50]);
  assert.deepEqual(input, [
    { role: 'user', content: [{ type: 'input_text', text: 'Look' }] },
    { type: 'function_call', call_id: 'c1', name: 'run', arguments: '{"command":"ls"}' },
    { type: 'function_call_output', call_id: 'c1', output: 'a.txt' },
  ]);
  // No event names a reason or a cached count. The reader has to conclude `toolCalls` from the
  // call that came, and 0 for the cache.
  const events = [
    { type: 'response.output_text.delta', delta: 'One moment.' },
    { type: 'response.output_item.added', item: { type: 'function_call', call_id: 'c2', name: 'run' } },
    { type: 'response.function_call_arguments.delta', delta: '{"command":"pwd"}' },
    { type: 'response.completed', response: { usage: { input_tokens: 10, output_tokens: 5 } } },
  ];
  async function* stream() {
    for (const event of events) yield { data: JSON.stringify(event), event: undefined, id: undefined };
  }
  const reply = await wholeReply(responsesForm.readStream(stream()));
  assert.deepEqual(
    [reply.text, reply.toolCalls, reply.reason, reply.usage],
    [
      'One moment.',
      [{ id: 'c2', name: 'run', json: '{"command":"pwd"}' }],
      'toolCalls',
      { input: 10, output: 5, cached: 0 },
    ],
  );
});
