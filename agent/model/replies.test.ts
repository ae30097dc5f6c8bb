import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Loose } from '../../src/base/loose.ts';
import { body, reader } from './chatCompletions.ts';
import type { Endpoint } from './endpoint.ts';

const part = (index?: number, id?: string, name?: string, input: string | null = null): Loose => ({
  index,
  id,
  function: { name, arguments: input },
});

for (const [what, parts] of [
  [
    'pieces in turn',
    [part(0, 'a', 'one', '{"n"'), part(0, undefined, undefined, ':1}'), part(1, 'b', 'two', '{"n":2}')],
  ],
  [
    'a new id with every piece',
    [part(0, 'a', 'one', '{"n"'), part(0, 'x', undefined, ':1}'), part(1, 'b', 'two', '{"n":2}')],
  ],
  ['names first', [part(0, 'a', 'one'), part(0, 'a', undefined, '{"n":1}'), part(1, 'b', 'two', '{"n":2}')]],
  ['the same position for all', [part(0, 'a', 'one', '{"n":1}'), part(0, 'b', 'two', '{"n":2}')]],
  ['positions that no list can have', [part(4e9, 'a', 'one', '{"n":1}'), part(-1, 'b', 'two', '{"n":2}')]],
  ['no positions', [part(undefined, 'a', 'one', '{"n":1}'), part(undefined, 'b', 'two', '{"n":2}')]],
] as const) {
  test(`two tool calls are kept apart when a server sends ${what}`, () => {
    const reading = reader({ onText() {} });
    for (const call of parts) reading.take({ choices: [{ delta: { tool_calls: [call] } }] });
    reading.take({ choices: [{ delta: {}, finish_reason: 'tool_calls' }] });
    const calls = reading.reply()?.calls.map(({ name, input }) => [name, input]);
    assert.deepEqual(calls, [
      ['one', '{"n":1}'],
      ['two', '{"n":2}'],
    ]);
  });
}

test('what a provider gives along with a call goes back with it', () => {
  const extra_content = { google: { thought_signature: 'abc' } };
  const reading = reader({ onText() {} });
  reading.take({ choices: [{ delta: { tool_calls: [{ ...part(0, 'a', 'one', '{}'), extra_content }] } }] });
  reading.take({ choices: [{ delta: {}, finish_reason: 'tool_calls' }] });
  const { content = '', calls = [] } = reading.reply() ?? {};
  const endpoint: Partial<Endpoint> = { model: 'm', efforts: [] };
  const sent = body(endpoint as Endpoint, { system: '', messages: [{ role: 'assistant', content, calls }] });
  assert.match(JSON.stringify(sent), /"extra_content":\{"google":\{"thought_signature":"abc"\}\}/);
});
