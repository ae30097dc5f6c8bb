/*
 * Plays hand-made stream events through the readers of three wire formats and checks what the
 * finished reply holds and what the next request sends back of it. `hear` feeds a reader and
 * gathers what reaches its listener; `sentBack` puts the reply into a short conversation and has
 * the same format's `body` write it out. Several tests take both steps in turn, so a loss in the
 * reader or in the body shows in one comparison. The tables hold cases that differ in the events
 * alone, or in model and effort, and share one test body.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Loose } from '../../src/base/loose.ts';
import { piece } from '../testing/modelServer.ts';
import * as anthropicMessages from './anthropicMessages.ts';
import * as chatCompletions from './chatCompletions.ts';
import type { Endpoint } from './endpoint.ts';
import { DONE, type Message, type Reply, type ReplyReader } from './message.ts';
import * as responses from './responses.ts';

/**
 * The cast lets the other fields of an endpoint be missing. Since `efforts` isn't empty,
 * `responses.body` counts this model as one that thinks.
 */
const endpoint = { model: 'm', efforts: ['low', 'high'] } as unknown as Endpoint;
const formats = { chatCompletions, anthropicMessages, responses };

interface Heard {
  readonly reply: Reply | undefined;
  readonly said: string;
  readonly thought: string;
}

/**
 * The reply is asked for only after the last event. Its text is gathered apart from what the
 * listener heard, so that a test can compare the two.
 */
function hear(reader: typeof chatCompletions.reader, events: readonly Loose[]): Heard {
  let [said, thought] = ['', ''];
  const reading: ReplyReader = reader({
    onText(text) {
      said += text;
    },
    onReasoning(text) {
      thought += text;
    },
  });
  for (const event of events) reading.take(event);
  return { reply: reading.reply(), said, thought };
}

/** What the next request holds of a reply with which a turn went on. */
function sentBack(format: keyof typeof formats, { content, calls, thoughts, original }: Reply): readonly Loose[] {
  // `thoughts` and `original` are set only where the reply has them. For `responses` that decides
  // the outcome: `toWire` returns `original` as it is and looks at `content` and `calls` only
  // without it.
  const reply: Message = {
    role: 'assistant',
    content,
    calls,
    ...(thoughts && { thoughts }),
    ...(original && { original }),
  };
  // Each call gets a result under its own id, so the conversation has the shape in which a turn
  // goes on after its tools ran.
  const results = calls.map(({ id }): Message => ({ role: 'tool', callId: id, content: 'done' }));
  const messages: Message[] = [{ role: 'user', content: 'Do it' }, reply, ...results];
  const body = formats[format].body(endpoint, { system: '', messages }, { refused: new Set() });
  // `responses` names its list `input` and has no `messages`, hence the second choice. The user's
  // message comes first, so callers find the reply at position 1.
  return (body.messages ?? body.input) as Loose[];
}

/**
 * One piece of a streamed tool call. A piece that continues a call leaves out id and name; `null`
 * as input stands for a piece that brings only the name.
 */
const part = (index?: number, id?: string, name?: string, input: string | null = null): Loose => ({
  index,
  id,
  function: { name, arguments: input },
});

// Neither position nor id can tell calls apart alone. In the second case position 0 comes with the
// ids `a` and `x` and is one call; in the fourth it comes with `a` and `b` and is two. What
// differs there is that `b` brings a name, while `x` brings only more input.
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
    const events = [...parts.map((call) => piece({ tool_calls: [call] })), piece({}, 'tool_calls')];
    // Only names and inputs are compared, in their order. Without a reply this is undefined, and
    // the comparison fails too.
    const calls = hear(chatCompletions.reader, events).reply?.calls.map(({ name, input }) => [name, input]);
    assert.deepEqual(calls, [
      ['one', '{"n":1}'],
      ['two', '{"n":2}'],
    ]);
  });
}

const stop = piece({}, 'stop');
// Cases that name no thoughts or ending expect none and `whole`. In the first, `<th` must wait for
// `ink>`, `<b` is no start of the closing tag and stays a thought, `</thi` waits again, and the
// blank space before `Hello` goes. In the second, the space before `<thin` must survive, as no tag
// came of it.
for (const [what, events, said, thought = '', ending = 'whole'] of [
  [
    'thoughts between tags',
    ['<th', 'ink>The user', ' says <b', '>hi</thi', 'nk>\n', '\n Hello', '!']
      .map((content) => piece({ content }))
      .concat(stop),
    'Hello!',
    'The user says <b>hi',
  ],
  [
    'a reply that only looks like thoughts',
    [piece({ content: ' <thin' }), piece({ content: ' ice' }), stop],
    ' <thin ice',
  ],
  [
    'thoughts in parts',
    [
      piece({ content: [{ type: 'thinking', thinking: [{ type: 'text', text: 'Hm' }] }] }),
      piece({ content: [{ type: 'text', text: 'Hello!' }] }),
      stop,
    ],
    'Hello!',
    'Hm',
  ],
  ['a refusal of its own', [piece({ refusal: "I can't." }), stop], "I can't."],
  ['no reason for its end', [piece({ content: 'Hello!' }), DONE], 'Hello!'],
  ['a full window', [piece({ content: 'Half' }, 'model_context_window_exceeded')], 'Half', '', 'full'],
  ['content that the provider holds back', [piece({}, 'sensitive')], '', '', 'filtered'],
  ['an overloaded provider', [piece({ content: 'Half' }, 'insufficient_system_resource')], 'Half', '', 'broken'],
  ['a broken network', [piece({ content: 'Half' }, 'network_error')], 'Half', '', 'broken'],
] as const satisfies readonly (readonly [string, readonly Loose[], string, string?, (Reply['ending'] | 'broken')?])[]) {
  test(`reads a reply with ${what}`, () => {
    const heard = hear(chatCompletions.reader, events);
    // `broken` stands for a reader that gives no reply at all. The words that arrived before the
    // break have reached the listener all the same, so `Half` is still expected as said.
    assert.deepEqual([heard.said, heard.thought, heard.reply?.ending ?? 'broken'], [said, thought, ending]);
    if (heard.reply) assert.equal(heard.reply.content, said);
  });
}

/**
 * The tests below add this call to the thoughts, because they check the request that follows a
 * tool's result.
 */
const call = { tool_calls: [part(0, 'a', 'one', '{}')] };
const signature = { google: { thought_signature: 'abc' } };
// Each form must go back under the field in which it came. The signed pieces `H` and `m` share
// index 0 and must become one entry `Hm`, not two.
for (const [what, events, expected] of [
  ['in a field', [piece({ reasoning_content: 'Hm' })], { content: '', reasoning_content: 'Hm' }],
  ['in a field of another name', [piece({ reasoning: 'Hm' })], { content: '', reasoning: 'Hm' }],
  ['between tags', [piece({ content: '<think>Hm</think>Wait' })], { content: '<think>Hm</think>\n\nWait' }],
  [
    'signed, in pieces',
    ['H', 'm'].map((text) => piece({ reasoning_details: [{ type: 'reasoning.text', index: 0, text }] })),
    { content: '', reasoning_details: [{ type: 'reasoning.text', index: 0, text: 'Hm' }] },
  ],
] as const) {
  test(`thoughts that came ${what} go back with a tool call as they came`, () => {
    const { reply } = hear(chatCompletions.reader, [...events, piece(call), piece({}, 'tool_calls')]);
    assert.ok(reply);
    // The strict comparison of the rest fails on any further field, so thoughts that went back
    // twice, in two forms, would show.
    const { role: _, tool_calls, ...rest } = sentBack('chatCompletions', reply)[1] ?? {};
    assert.deepEqual(rest, expected);
  });
}

test('what a provider gives along with a call goes back with it', () => {
  // The extra content stands beside `function` in the call, not within it, and has to return
  // although it is no part of name or input.
  const signed = { tool_calls: [{ ...part(0, 'a', 'one', '{}'), extra_content: signature }] };
  const { reply } = hear(chatCompletions.reader, [piece(signed), piece({}, 'tool_calls')]);
  assert.ok(reply);
  assert.match(
    JSON.stringify(sentBack('chatCompletions', reply)),
    /"extra_content":\{"google":\{"thought_signature":"abc"\}\}/,
  );
});

test('what a reply cost is read wherever a provider tells it', () => {
  const usage = { prompt_tokens: 7, completion_tokens: 3 };
  // The usage comes once in an event without choices and once inside a choice, both after the
  // event with the reason for the end. So the reader must go on listening after `stop`, and the
  // closing `null` must not wipe the 7 and 3 already read.
  for (const told of [{ choices: [], usage }, { choices: [{ delta: {}, usage }] }]) {
    const { reply } = hear(chatCompletions.reader, [piece({ content: 'Hello' }, 'stop'), told, { usage: null }]);
    assert.deepEqual(reply?.usage, { input_tokens: 7, output_tokens: 3 });
  }
});

test("Claude's thoughts, words and calls go back in the order in which they came", () => {
  // Pairs of a block's start and the delta that fills it. The redacted thought has no delta, as it
  // arrives whole with its start.
  const blocks: readonly (readonly [Loose, Loose?])[] = [
    [
      { type: 'thinking', thinking: '' },
      { type: 'thinking_delta', thinking: 'First' },
    ],
    [
      { type: 'text', text: '' },
      { type: 'text_delta', text: 'One moment.' },
    ],
    [{ type: 'redacted_thinking', data: 'x' }],
    [
      { type: 'tool_use', name: 'one', input: {} },
      { type: 'input_json_delta', partial_json: '{"n":1}' },
    ],
  ];
  // The last event gives `null` for the input tokens. The 7 from `message_start` must outlast it,
  // while the 5 output tokens are taken from here.
  const { reply } = hear(anthropicMessages.reader, [
    { type: 'message_start', message: { usage: { input_tokens: 7 } } },
    ...blocks.flatMap(([content_block, delta], index) => [
      { type: 'content_block_start', index, content_block },
      ...(delta ? [{ type: 'content_block_delta', index, delta }] : []),
    ]),
    { type: 'message_delta', delta: { stop_reason: 'tool_use' }, usage: { input_tokens: null, output_tokens: 5 } },
  ]);
  assert.ok(reply);
  assert.deepEqual([reply.usage.input_tokens, reply.usage.output_tokens], [7, 5]);
  // The thought gets an empty signature, though no event brought one. The call's input is the
  // parsed delta, not the empty object of its start, and its id is the reply's own, since the
  // block named none.
  assert.deepEqual(sentBack('anthropicMessages', reply)[1]?.content, [
    { type: 'thinking', thinking: 'First', signature: '' },
    { type: 'text', text: 'One moment.' },
    { type: 'redacted_thinking', data: 'x' },
    { type: 'tool_use', id: reply.calls[0]?.id, name: 'one', input: { n: 1 } },
  ]);
});

// Each request offers a temperature of 0.4, but only the second case expects it to be sent. The
// fourth names no effort either and still expects nothing, so the model's name decides as well as
// the effort.
for (const [model, effort, expected] of [
  ['claude-3-7-sonnet-20250219', 'high', { thinking: { type: 'enabled', budget_tokens: 24_576 } }],
  ['claude-sonnet-4-20250514', undefined, { temperature: 0.4 }],
  [
    'claude-opus-4-7',
    'high',
    { thinking: { type: 'adaptive', display: 'summarized' }, output_config: { effort: 'high' } },
  ],
  ['claude-sonnet-5-6', undefined, {}],
  ['claude-opus-5-6', 'off', { thinking: { type: 'disabled' } }],
] as const) {
  test(`${model} is told to think as it understands it (${effort})`, () => {
    const request = { system: '', messages: [], effort, temperature: 0.4 };
    const sent = anthropicMessages.body({ ...endpoint, model }, request, { refused: new Set() });
    const { thinking, output_config, temperature } = sent;
    // The detour through JSON drops fields that are undefined. The strict comparison would count
    // them as differences, though they never reach a request.
    assert.deepEqual(JSON.parse(JSON.stringify({ thinking, output_config, temperature })), expected);
  });
}

test('the form of OpenAI’s newest models carries words, thoughts and tool calls', () => {
  // The encrypted content is what lets this thought go back: without it the reader gives no
  // `original`.
  const thought = { type: 'reasoning', id: 'rs_1', summary: [], encrypted_content: 'x' };
  const use = { type: 'function_call', id: 'fc_1', call_id: 'call_1', name: 'one', arguments: '{"n":1}' };
  const usage = { input_tokens: 9, output_tokens: 4, input_tokens_details: { cached_tokens: 3 } };
  const {
    reply,
    said,
    thought: heard,
  } = hear(responses.reader, [
    { type: 'response.created', response: { status: 'in_progress' } },
    { type: 'response.reasoning_summary_text.delta', delta: 'Hm' },
    { type: 'response.output_item.done', item: thought },
    { type: 'response.output_text.delta', delta: 'One moment.' },
    { type: 'response.output_item.done', item: use },
    { type: 'response.completed', response: { status: 'completed', usage } },
  ]);
  assert.ok(reply);
  assert.deepEqual([said, heard, reply.usage.input_tokens, reply.usage.cache_read_tokens], ['One moment.', 'Hm', 9, 3]);
  const id = reply.calls[0]?.id;
  // The thought returns untouched, but the call is written anew: `fc_1` is gone and `call_1` has
  // given way to the reply's own id, which the result below it names too. `One moment.` is missing
  // because only finished items go back, and no event finished a message.
  assert.deepEqual(sentBack('responses', reply), [
    { role: 'user', content: 'Do it' },
    thought,
    { type: 'function_call', call_id: id, name: 'one', arguments: '{"n":1}' },
    { type: 'function_call_output', call_id: id, output: 'done' },
  ]);
  // A limit on the output is an ending of its own, not a broken reply, even when no text or item
  // came before it.
  const cut = { status: 'incomplete', incomplete_details: { reason: 'max_output_tokens' } };
  assert.equal(hear(responses.reader, [{ type: 'response.incomplete', response: cut }]).reply?.ending, 'length');
});
