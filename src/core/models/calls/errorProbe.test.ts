/*
 * Checks against a local HTTP server how probeBrainError words a refusal and when it tells
 * nothing. `probe` puts the reply into the shared `answer` and then asks, so the tests rely on
 * running one after another.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, test } from 'node:test';
import { probeBrainError } from './errorProbe.ts';

let answer = { status: 200, body: '' };
const server = createServer((_, response) => response.writeHead(answer.status).end(answer.body));
await once(server.listen(0, '127.0.0.1'), 'listening');
after(() => server.close().closeAllConnections());
const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

const probe = (status: number, body: unknown, provider = 'openai') => {
  answer = { status, body: typeof body === 'string' ? body : JSON.stringify(body) };
  return probeBrainError({ provider, baseUrl, apiKey: 'key', model: 'm' });
};

/**
 * 31 characters times 20 make 620, well over the limit of 300. The cut message keeps "The
 * deployment" (14) and 286 more, which is what the last pattern counts.
 */
const long = 'The deployment is being moved. '.repeat(20);
for (const [what, status, body, message] of [
  [
    'its words and our advice',
    401,
    { error: { message: 'Invalid API key' } },
    /^上游 401：Invalid API key（API Key 无效/,
  ],
  ['its words alone', 418, { detail: { message: ' Teapot ' } }, /^上游 418：Teapot$/],
  ['the title of its web page', 500, `<html><title>Down\n today</title>${long}`, /^上游 500：Down today$/],
  ['the status of an empty answer', 418, '', /^上游 418：HTTP 418$/],
  ['the beginning of a long message, not its JSON', 418, { message: long }, /^上游 418：The deployment.{285,290}$/],
] as const) {
  test(`a refusal is told with ${what}`, async () => {
    const result = await probe(status, body);
    assert.equal(result?.status, status);
    assert.match(result?.message ?? '', message);
  });
}

test('an empty balance of the platform is told as such', async () => {
  // The notice replaces the whole message, so the usual "上游 402" isn't in front of it.
  assert.match((await probe(402, {}, 'quorvane'))?.message ?? '', /^Orvel不足/);
});

test('there is nothing to tell of an answer, of nobody, or without a model', async () => {
  assert.equal(await probe(200, '{}'), undefined);
  const nobody = { provider: 'openai', baseUrl: 'http://127.0.0.1:1', apiKey: 'key', model: 'm' };
  // Nothing is expected to listen on port 1; the failed connection is caught inside and becomes
  // undefined.
  assert.equal(await probeBrainError(nobody), undefined);
  // The blank model is trimmed to nothing, which ends the probe before it sends anything.
  assert.equal(await probeBrainError({ ...nobody, baseUrl, model: ' ' }), undefined);
});
