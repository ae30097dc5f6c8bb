/*
 * Runs patientReply against real local servers and checks how long it waits, when it asks again or
 * gives up, and what it counts. Where minutes have to pass, setTimeout is mocked and the test
 * moves the clock by hand, while the sockets stay real. Such tests therefore alternate between
 * ticking and yielding with setImmediate, and must see a request arrive before they let time pass.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import type { AgentFrame, Usage } from '../contract.ts';
import { ModelError } from '../model/failure.ts';
import { piece, startModelServer, streamed } from '../testing/modelServer.ts';
import { patientReply } from './patience.ts';

test('a service that never says a word is asked once more, then given up', async (context) => {
  await using model = await startModelServer([{ hangAfter: '' }, { hangAfter: '' }]);
  const endpoint = { provider: 'custom', model: 'm', baseUrl: model.address, apiKey: '', headers: {}, efforts: [] };
  const frames: AgentFrame[] = [];
  const desk = { emit: (frame: AgentFrame) => void frames.push(frame), signal: new AbortController().signal };
  // Only setTimeout is mocked; the loops below need a real setImmediate to let the network get on.
  context.mock.timers.enable({ apis: ['setTimeout'] });
  let failure: unknown;
  patientReply(
    { ...endpoint, format: 'chat_completions', contextTokens: 1000 },
    { system: '', messages: [{ role: 'user', content: 'Hi' }] },
    desk,
    't1',
    { onText() {} },
  ).catch((error) => {
    // Kept instead of awaited: the promise settles only if the test goes on moving the clock.
    failure = error;
  });
  // The clock stands still while a request is on its way, however long that takes.
  const hasAsked = async (times: number) => {
    while (model.requests.length < times) await new Promise(setImmediate);
  };
  // Small steps with a pause between them, so that timers set in answer to earlier ones get their
  // turn as well.
  const passTimeUntil = async (holds: () => unknown) => {
    while (!holds()) {
      context.mock.timers.tick(1000);
      await new Promise(setImmediate);
    }
  };
  await hasAsked(1);
  await passTimeUntil(() => frames.length > 0);
  // hasAsked doesn't move the clock, so this second has to cover the pause before the next
  // request.
  context.mock.timers.tick(1000);
  await hasAsked(2);
  await passTimeUntil(() => failure);
  assert.ok(failure instanceof ModelError && failure.failure.kind === 'server_overloaded');
  // Exactly one frame: the second silence ends in the error and announces no further try.
  assert.deepEqual(
    frames.map(({ type }) => type),
    ['retryStatus'],
  );
});

test('a request that waits in a queue for minutes is waited for, and the desktop is told', async (context) => {
  // Held open by the test, which decides when the service gives a sign of life.
  let queue: ServerResponse | undefined;
  const server = createServer((_, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    queue = response;
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const signs: unknown[] = [];
  const desk = {
    // Frames and onQueued write to one list. A retry would leave false in it and spoil the
    // comparison at the end.
    emit: (frame: AgentFrame) => void signs.push(frame.type === 'stateChange' && frame.detail),
    signal: new AbortController().signal,
  };
  const endpoint = { provider: 'custom', model: 'm', baseUrl: `http://127.0.0.1:${port}`, apiKey: '', headers: {} };
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const reply = patientReply(
    { ...endpoint, efforts: [], format: 'chat_completions', contextTokens: 1000 },
    { system: '', messages: [] },
    desk,
    't1',
    { onText() {}, onQueued: () => void signs.push('queued') },
  );
  // Five rounds of 60,000 ms make 300 seconds without a word of the answer. Each round waits for
  // its sign before the next tick; otherwise two minutes could pass before the first sign is read.
  for (let minutes = 1; minutes <= 5; minutes++) {
    while (!queue) await new Promise(setImmediate);
    context.mock.timers.tick(60_000);
    // A line that begins with a colon is a comment in an event stream: it shows life but carries
    // no data.
    queue.write(': keep-alive\n\n');
    while (signs.length < minutes) await new Promise(setImmediate);
  }
  // An event with empty data comes first and must be passed over. The last one has no blank line
  // behind it and must still be read when the stream ends.
  queue?.end('data:\n\ndata: {"choices":[{"delta":{"content":"Hello"},"finish_reason":"stop"}]}');
  assert.equal((await reply).content, 'Hello');
  assert.deepEqual(signs, Array(5).fill('queued'));
  server.close();
});

/**
 * Ten characters, 500,000 times: 5 million characters, against a window of 1000 tokens.
 */
const endless = 'again and '.repeat(500_000);
// Text and the input of a call arrive in different fields of the stream, so the limit has to hold
// for both.
for (const [what, answer] of [
  ['writing', endless],
  ['writing a call', { call: 'write_file', input: endless }],
] as const) {
  test(`a model that never stops ${what} is cut off`, async () => {
    await using model = await startModelServer([answer]);
    const endpoint = { provider: 'custom', model: 'm', baseUrl: model.address, apiKey: '', headers: {}, efforts: [] };
    const desk = { emit() {}, signal: new AbortController().signal };
    const reply = patientReply(
      { ...endpoint, format: 'chat_completions', contextTokens: 1000 },
      { system: '', messages: [] },
      desk,
      't1',
      { onText() {} },
    );
    await assert.rejects(reply, /写个不停/);
  });
}

test('what a service doesn’t count is estimated', async () => {
  // The stream ends properly but brings no usage, so the numbers can only come from the texts
  // themselves.
  await using model = await startModelServer([streamed(piece({ content: 'word '.repeat(100) }, 'stop'))]);
  const endpoint = { provider: 'custom', model: 'm', baseUrl: model.address, apiKey: '', headers: {}, efforts: [] };
  const { usage } = await patientReply(
    { ...endpoint, format: 'chat_completions', contextTokens: 1000 },
    { system: 'Speak '.repeat(100), messages: [{ role: 'user', content: 'Hi' }] },
    { emit() {}, signal: new AbortController().signal },
    't1',
    { onText() {} },
  );
  // The bounds are loose because these are estimates: 100 repeated words went in with the system
  // text, and 100 came back.
  assert.ok(usage.input_tokens > 100 && usage.output_tokens > 90);
});

test('every request that was answered is counted, also those whose answer broke off', async () => {
  const usage = { choices: [], usage: { prompt_tokens: 100, completion_tokens: 10 } };
  // "length" means that the answer hit its output limit, so the rest is asked for in another
  // request.
  const cut = streamed(piece({ content: 'One, ' }, 'length'), usage);
  await using model = await startModelServer([
    cut,
    { breakAfter: 'two, ' },
    streamed(piece({ content: 'three.' }, 'stop'), usage),
  ]);
  const endpoint = { provider: 'custom', model: 'm', baseUrl: model.address, apiKey: '', headers: {}, efforts: [] };
  const spent: Usage[] = [];
  // onSpent hears of the requests that didn't finish the answer; the usage of the last one comes
  // with the reply. Whoever wants the sum has to add both.
  const reply = await patientReply(
    { ...endpoint, format: 'chat_completions', contextTokens: 1000 },
    { system: '', messages: [{ role: 'user', content: 'Count' }] },
    { emit() {}, signal: new AbortController().signal },
    't1',
    { onText() {}, onSpent: (some) => void spent.push(some) },
  );
  assert.equal(reply.content, 'One, two, three.');
  // The service counted 10 for the first and the last. The middle one broke off before any usage
  // came, so its 2 is estimated from "two, ".
  assert.deepEqual(
    [...spent, reply.usage].map(({ output_tokens }) => output_tokens),
    [10, 2, 10],
  );
  // What was sent is estimated as well when the answer breaks off.
  assert.ok(Number(spent[1]?.input_tokens) > 0);
});
