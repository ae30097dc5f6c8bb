import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { downloadResumable, getUpdateResponse } from './download.ts';

const content = 'all that was promised';

async function serving(answer: RequestListener) {
  const server = createServer(answer).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  return { address, [Symbol.dispose]: () => void server.close().closeAllConnections() };
}

const partial = (held: string) => {
  const file = join(mkdtempSync(join(tmpdir(), 'download-')), 'file');
  writeFileSync(file, held);
  return file;
};

for (const [what, held, range, outcome] of [
  ['goes on where it ended', 'all that', `bytes 8-20/${content.length}`, 'whole'],
  ['starts over when the server sends everything', 'all of', undefined, 'whole'],
  ['starts over when the file is too long', `${content}, and more`, undefined, 'whole'],
  ['gives up what the server continues elsewhere', 'all that', `bytes 9-20/${content.length}`, 'gone'],
  ['gives up what has another length by now', 'all that', 'bytes 8-20/99', 'gone'],
] as const) {
  test(`an interrupted download ${what}`, async () => {
    using server = await serving((_request, response) => {
      if (range) response.writeHead(206, { 'content-range': range }).end(content.slice(held.length));
      else response.end(content);
    });
    const file = partial(held);
    const done = downloadResumable(server.address, file, content.length);
    if (outcome === 'gone') {
      await assert.rejects(done, /Content-Range/);
      assert.equal(existsSync(file), false);
    } else {
      await done;
      assert.equal(readFileSync(file, 'utf8'), content);
    }
  });
}

test('more, less or another length than promised fails', async () => {
  using server = await serving((request, response) => {
    if (request.url === '/long') response.flushHeaders();
    response.end(request.url === '/short' ? '' : `${content}!`);
  });
  for (const path of ['', 'long', 'short']) {
    await assert.rejects(downloadResumable(server.address + path, partial(''), content.length), path);
  }
});

test('redirects are followed five times, never from https to http; a silent server is left', async () => {
  using server = await serving(({ url = '' }, response) => {
    const left = Number(url.slice(1));
    if (url === '/silent') return;
    if (left === 0) response.end(content);
    else response.writeHead(302, { location: `/${left - 1}` }).end();
  });
  const followed = await getUpdateResponse(`${server.address}5`);
  followed.end();
  assert.equal(followed.statusCode, 200);
  await assert.rejects(getUpdateResponse(`${server.address}6`), /重定向次数/);
  await assert.rejects(getUpdateResponse(`${server.address}silent`, { timeoutMs: 50 }), { code: 'ETIMEDOUT' });
  const downgrading = async () => new Response(null, { status: 302, headers: { location: 'http://a.example/' } });
  await assert.rejects(getUpdateResponse('https://a.example/', { fetch: downgrading }), /https→http/);
  for (const address of ['file:///etc/passwd', 'https://user:word@a.example/']) {
    await assert.rejects(getUpdateResponse(address), /地址/);
  }
});
