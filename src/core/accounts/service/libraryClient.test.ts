/*
 * Runs LibraryClient against a local HTTP server and checks which error each kind of answer
 * becomes. The server notes every URL it gets, and the first test compares that whole list, so it
 * has to run before the others send anything.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, test } from 'node:test';
import { LibraryClient, ServerError, ServerUnsupportedError } from './libraryClient.ts';

const reached: string[] = [];
const replies: Record<string, readonly [status: number, body: string]> = {
  '/api/full': [409, '{"message":["QUOTA_EXCEEDED: 已满"]}'],
  '/api/new': [404, '{"message":"Cannot GET /api/new"}'],
  '/api/gone': [404, '{"message":"没有这个方案"}'],
};
const service = createServer(({ url = '' }, response) => {
  reached.push(url);
  // A URL outside the table is answered with a redirect, so '/elsewhere' would show up in
  // `reached` if the client followed it.
  const [status, body] = replies[url] ?? [302, ''];
  response.writeHead(status, status === 302 ? { location: '/elsewhere' } : {}).end(body);
});
// Port 0 lets the system pick a free one, which is known only once the server listens.
await new Promise<void>((listening) => void service.listen(0, '127.0.0.1', listening));
after(() => service.close());

const clientOf = (baseUrl: string) => new LibraryClient({ baseUrl: () => baseUrl, token: () => 'token' });
const client = clientOf(`http://127.0.0.1:${(service.address() as AddressInfo).port}`);

test('the token follows no redirect, and no road that others can listen on', async () => {
  await assert.rejects(client.request('GET', '/moved'), { code: 'SERVER_UNREACHABLE' });
  assert.deepEqual(reached, ['/api/moved']);
  // Refused before anything is sent, so the host is never contacted.
  await assert.rejects(clientOf('http://vendor.example').request('GET', '/full'), /HTTP/);
});

test('a refusal has its code, and a service that lacks the road differs from one that lacks the thing', async () => {
  // The one-element list joins to "QUOTA_EXCEEDED: 已满", which splits into the code and the words.
  await assert.rejects(client.request('GET', '/full'), { code: 'QUOTA_EXCEEDED', message: '已满', status: 409 });
  await assert.rejects(client.request('GET', '/new'), ServerUnsupportedError);
  // ServerUnsupportedError doesn't extend ServerError, so this check would fail for it.
  await assert.rejects(client.request('GET', '/gone'), ServerError);
});
