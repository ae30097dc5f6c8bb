import assert from 'node:assert/strict';
import { request } from 'node:http';
import { test } from 'node:test';
import { hangUpOf, readJson, sendJson, startLoopbackServer } from './loopbackServer.ts';

interface Asked {
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: string;
}

/** `fetch` sets the name of the host by itself. */
const statusOf = (port: number, { headers = {}, body = '{}' }: Asked) =>
  new Promise<number | undefined>((resolve, reject) => {
    request({ port, host: '127.0.0.1', method: 'POST', headers }, (answer) => {
      answer.resume();
      resolve(answer.statusCode);
    })
      .on('error', reject)
      .end(body);
  });

test('answers only who comes by the name of this machine and with the token', async () => {
  const server = await startLoopbackServer({
    answer: async (asked, response) => sendJson(response, 200, await readJson(asked, 100)),
  });
  const { port, token } = server;
  const authorization = `Bearer ${token}`;
  const cases: readonly (readonly [Asked, number])[] = [
    [{ headers: { authorization } }, 200],
    [{ headers: { authorization, host: `LOCALHOST:${port}` } }, 200],
    [{ headers: { authorization, host: 'evil.example' } }, 401],
    [{ headers: { authorization, host: `127.0.0.2:${port}` } }, 401],
    [{}, 401],
    [{ headers: { authorization: `Basic ${token}` } }, 401],
    [{ headers: { authorization: authorization.slice(0, -1) } }, 401],
    [{ headers: { authorization: `Bearer ${token.replace(/[a-f]/g, (digit) => digit.toUpperCase())}` } }, 401],
    [{ headers: { authorization }, body: '[]' }, 400],
    [{ headers: { authorization }, body: JSON.stringify({ text: 'x'.repeat(200) }) }, 400],
  ];
  for (const [asked, status] of cases) assert.equal(await statusOf(port, asked), status, JSON.stringify(asked));
  await server.stop();
  await assert.rejects(statusOf(port, { headers: { authorization } }));
});

test('each request has a connection of its own, which nobody closes just when it is used again', async () => {
  const connections = new Set<unknown>();
  const server = await startLoopbackServer({
    isAuthorized: () => true,
    answer: ({ socket }, response) => {
      connections.add(socket);
      sendJson(response, 200, {});
    },
  });
  for (let count = 0; count < 2; count++) await (await fetch(`http://127.0.0.1:${server.port}`)).json();
  assert.equal(connections.size, 2);
  await server.stop();
});

test('tells when the caller has hung up', async () => {
  const heard = Promise.withResolvers<void>();
  const caller = new AbortController();
  const server = await startLoopbackServer({
    answer(_, response) {
      hangUpOf(response).addEventListener('abort', () => heard.resolve());
      caller.abort();
    },
  });
  const headers = { authorization: `Bearer ${server.token}` };
  const asked = fetch(`http://127.0.0.1:${server.port}`, { headers, signal: caller.signal }).catch(() => {});
  await Promise.all([asked, heard.promise]);
  await server.stop();
});
