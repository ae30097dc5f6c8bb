/*
 * Runs `YelvoApiClient` and `streamSse` against a real HTTP server on this device, covering key
 * conversion, errors, repeats, time limits, healing and streams. A test hands its prepared answers
 * to `clientFor` or `open`, which put them into the shared `answers` and empty `requests`. The
 * server then records each request and gives the next answer. Because both variables are shared,
 * the tests must run one after another, and a test may look at `requests` only before it prepares
 * the next client.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { text as textOf } from 'node:stream/consumers';
import { after, test } from 'node:test';
import { workedTime } from '../../base/testing/workedTime.ts';
import { YelvoApiClient, type YelvoApiClientOptions } from './client.ts';
import { type StreamOptions, streamSse } from './eventStream.ts';
import { installAutoHeal } from './heal.ts';
import { parseDetail } from './serviceError.ts';

type Answer = (response: ServerResponse, request: IncomingMessage) => unknown;
const requests: { readonly method: string; readonly headers: IncomingMessage['headers']; readonly body: string }[] = [];
let answers: Answer[] = [];

/** Gives the prepared answers, one each time; the last one stays. */
const server = createServer(async (request, response) => {
  // The body is read to its end before an answer is chosen, so the record is complete by the time
  // the caller gets its reply.
  requests.push({ method: request.method ?? '', headers: request.headers, body: await textOf(request) });
  // With two answers the first request takes the first off the array, and every later one gets the
  // second. This uses up the array a test passed in, so each call needs a new one.
  const answer = answers.length > 1 ? answers.shift() : answers[0];
  answer?.(response, request);
});
// Port 0 lets the system pick a free port, which can be read only once the server listens.
await once(server.listen(0, '127.0.0.1'), 'listening');
const baseUrl = `http://127.0.0.1:${(server.address() as { port: number }).port}`;
after(() => server.close());

const json =
  (body: unknown, status = 200, headers = {}): Answer =>
  (response) =>
    response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body));

const clientFor = (prepared: Answer[], options: Partial<YelvoApiClientOptions> = {}) => {
  answers = prepared;
  requests.length = 0;
  return new YelvoApiClient({ baseUrl, getBearerToken: () => 'token', ...options });
};

test("keys are the service's on the way there and ours on the way back, unless they are data", async () => {
  const client = clientFor([json({ mcp_time: 1, env_vars: { MY_KEY: 'x' } })]);
  const body = { userName: 'Bo', envVars: { GITHUB_TOKEN: 'x' }, absent: undefined };
  // The first call names `envVars` as data, so GITHUB_TOKEN goes out unchanged. The second names
  // nothing and sends github_token instead.
  assert.deepEqual(await client.post('/', body, undefined, ['envVars']), { mcpTime: 1, envVars: { MY_KEY: 'x' } });
  await client.post('/', body);
  assert.deepEqual(
    requests.map((request) => JSON.parse(request.body)),
    [
      { user_name: 'Bo', env_vars: { GITHUB_TOKEN: 'x' } },
      { user_name: 'Bo', env_vars: { github_token: 'x' } },
    ],
  );
  assert.deepEqual(await client.getRaw('/'), { mcp_time: 1, env_vars: { MY_KEY: 'x' } });
  assert.equal(requests[0]?.headers.authorization, 'Bearer token');
});

for (const [what, body, detail] of [
  ['an empty body', '', '(empty body)'],
  ['a text', '{"detail":"bad"}', 'bad'],
  ['a record', '{"detail":{"msg":"bad"}}', 'bad'],
  ['a list', '{"detail":[1,2]}', '[1,2]'],
  ['an error page', `<html>${'x'.repeat(600)}`, `<html>${'x'.repeat(494)}`],
] as const) {
  // The error page has 6 + 600 characters and the expected text 6 + 494, so the detail ends after
  // 500.
  test(`an error says what is wrong when it comes as ${what}`, () => assert.equal(parseDetail(body), detail));
}

test('a refusal carries what callers act on', async () => {
  const refusal = json({ detail: 'Later', code: 'pool_busy' }, 429, { 'retry-after': '1.5' });
  await assert.rejects(clientFor([refusal]).delete('/'), {
    name: 'YelvoApiError',
    code: 'YELVO_API_429',
    status: 429,
    errorCode: 'pool_busy',
    retryAfterMs: 1500,
    message: '[YELVO_API_429:pool_busy] Later',
  });
});

test('reads are repeated, writes are not', async () => {
  const busy = json({}, 503);
  // Each number is the wait before one attempt: the first starts at once, the second 1 ms later,
  // and there is no third.
  const retry = { delaysMs: [0, 1] };
  assert.deepEqual(await clientFor([busy, json([1])], { retry }).get('/'), [1]);
  // `post` doesn't look at `retry`, so the 503 comes through although a good answer is waiting.
  await assert.rejects(clientFor([busy, json([1])], { retry }).post('/', {}), { status: 503 });
});

test('a call ends at its time limit, by its signal, or with the connection', async () => {
  const silent: Answer = () => {};
  const noAnswer = { code: 'YELVO_API_0', status: 0 };
  await assert.rejects(clientFor([silent]).get('/', 20), noAnswer);
  const stop = new AbortController();
  const call = clientFor([silent]).postRawLong('/', {}, 60_000, stop.signal);
  setTimeout(() => stop.abort(), 20);
  await assert.rejects(call, noAnswer);
  // The signal was already aborted by the call above, so this one ends without waiting for its
  // limit.
  await assert.rejects(clientFor([silent]).postRaw('/', {}, undefined, stop.signal), noAnswer);
  // The status 200 and one brace arrive before the connection breaks, so the failure comes while
  // the body is read, not while waiting for the answer.
  const cut: Answer = (response) => response.writeHead(200).write('{', () => response.destroy());
  await assert.rejects(clientFor([cut]).get('/'), noAnswer);
  await assert.rejects(
    new YelvoApiClient({ baseUrl: 'http://127.0.0.1:1', getBearerToken: () => '' }).get('/'),
    noAnswer,
  );
});

test('a missing package is installed once, whether reported as a failure, an answer or in place of a sound', async () => {
  const healed: string[] = [];
  // `push` returns the new length, which is at least 1, so this healer notes the message and
  // always reports success.
  const removeHealer = installAutoHeal(async (message) => healed.push(message) > 0);
  const failure = json({ detail: "No module named 'whisper'" }, 500);
  const answer = json({ ok: false, error: 'edge_tts is not installed' });
  const sound: Answer = (response) => response.writeHead(200, { 'content-type': 'audio/wav' }).end('RIFF');
  assert.deepEqual(await clientFor([failure, json({ ok: true })]).get('/'), { ok: true });
  assert.deepEqual(await clientFor([answer, json({ ok: true })]).post('/', {}), { ok: true });
  // The JSON content type gives the first answer away: a body that was asked for as sound is then
  // searched for a missing package.
  const { buffer, contentType } = await clientFor([answer, sound]).postBinary('/', {});
  assert.deepEqual([buffer.toString(), contentType], ['RIFF', 'audio/wav']);
  assert.equal(healed.length, 3);
  await assert.rejects(clientFor([failure]).get('/'), { status: 500 });
  // One request and one repeat: when the package is still reported missing after healing, the
  // error goes to the caller instead of starting another round.
  assert.equal(requests.length, 2);
  removeHealer();
  await assert.rejects(clientFor([failure]).get('/'), { status: 500 });
  assert.equal(requests.length, 1);
});

test('a request that is passed on comes back as it was answered', async () => {
  // A GET drops its body, so the server sees an empty one, and `a_b` keeps its name because
  // nothing is converted.
  const { json: answered, ...reply } = await clientFor([json({ a_b: 1 })]).requestRaw('GET', '/', { ignored: true });
  assert.deepEqual([answered, reply.status, requests[0]?.body], [{ a_b: 1 }, 200, '']);
  const page: Answer = (response) => response.writeHead(201, { 'content-type': 'text/html' }).end('<p>');
  const { buffer, status } = await clientFor([page]).requestRaw('POST', '/', {});
  assert.deepEqual([buffer?.toString(), status], ['<p>', 201]);
});

const open = (answer: Answer, options: Partial<StreamOptions> = {}) => {
  // The client itself isn't used; the call only sets the answer and empties `requests`.
  clientFor([answer]);
  return streamSse('/', { baseUrl, getBearerToken: () => 'token', ...options });
};

async function allOf(stream: AsyncIterable<unknown>): Promise<unknown[]> {
  const messages: unknown[] = [];
  for await (const message of stream) messages.push(message);
  return messages;
}

test('streamed messages arrive whole, whatever the pieces in which they were sent', async () => {
  // Holds a comment, an event with a character of three bytes, a message of two data lines without
  // a space after the first colon, a surplus empty line, and a last message that only the end of
  // the stream completes.
  const sent = Buffer.from(': alive\n\nevent: token\ndata: {"t":"你"}\n\ndata:1\ndata: x\n\n\ndata: last');
  const slow: Answer = async (response) => {
    response.writeHead(200, { 'x-quorvane-protocol': '1', 'x-quorvane-protocol-features': 'a, ,b' });
    // Sending byte by byte lets a piece end inside the character or between the two line feeds
    // that close a message.
    for (const byte of sent) await new Promise((resolve) => response.write(Buffer.of(byte), resolve));
    response.end();
  };
  const handshakes: unknown[] = [];
  // Only the first header may pass, without its line break: the second is reserved and the third
  // has a space in its name.
  const headers = { 'X-Quorvane-Session': 'a\r\nb', 'Content-Type': 'x', 'no name': 'x' };
  const stream = open(slow, { extraHeaders: headers, onHandshake: (handshake) => handshakes.push(handshake) });
  assert.deepEqual(await allOf(stream), [
    { event: 'token', data: { t: '你' }, raw: '{"t":"你"}' },
    { data: null, raw: '1\nx' },
    { data: null, raw: 'last' },
  ]);
  assert.deepEqual(handshakes, [{ negotiatedVersion: '1', features: ['a', 'b'] }]);
  assert.equal(requests[0]?.headers['x-quorvane-session'], 'ab');
  assert.equal(requests[0]?.headers['content-type'], 'application/json');
});

test('a message of many megabytes arrives about as fast as it is sent', async () => {
  const size = 16 * 1024 * 1024;
  const start = workedTime();
  const [message] = await allOf(open((response) => response.writeHead(200).end(`data: "${'x'.repeat(size)}"\n\n`)));
  // The two further characters are the quotation marks, which `raw` keeps.
  assert.equal((message as { raw: string }).raw.length, size + 2);
  assert.ok(workedTime() - start < 8000);
});

test('a stream ends as it was ended', async () => {
  const endless: Answer = (response) => response.writeHead(200).write('data: 1\n\n');
  const stop = new AbortController();
  const stream = open(endless, { signal: stop.signal });
  // Reading one message first makes sure that the abort meets a stream already under way.
  assert.equal((await stream.next()).done, false);
  stop.abort();
  await assert.rejects(stream.next(), { name: 'AbortError' });
  await assert.rejects(allOf(open(endless, { totalTimeoutMs: 20 })), { name: 'TimeoutError' });
  await assert.rejects(open(json({ detail: 'Not Found' }, 404)).next(), { status: 404, detail: 'Not Found' });

  const closed = Promise.withResolvers<void>();
  const watched: Answer = (response) => response.on('close', closed.resolve).writeHead(200).write('data: 1\n\n');
  // `streamSse` is a generator, so leaving the loop finishes it and with it the response, which
  // closes the connection.
  for await (const _ of open(watched)) break;
  // This wait is the check itself: if the connection stayed open, the promise would never resolve.
  await closed.promise;
});
