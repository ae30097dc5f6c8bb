import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { downloadResumable, downloadWhole, getUpdateResponse } from './download.ts';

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

/** Sends what is asked for. */
const sending: RequestListener = ({ headers: { range = '' } }, response) => {
  const from = Number(/\d+/.exec(range)?.[0] ?? 0);
  if (range) response.writeHead(206, { 'content-range': `bytes ${from}-20/${content.length}` });
  response.end(content.slice(from));
};

test('two that go on with the same file don’t ruin it', async () => {
  using server = await serving(sending);
  const file = partial('all that');
  const bring = () => downloadResumable(server.address, file, content.length);
  await Promise.all([bring(), bring()]);
  assert.equal(readFileSync(file, 'utf8'), content);
});

test('two that begin at the same time don’t take from each other what has come', async () => {
  const answers: ServerResponse[] = [];
  using server = await serving((_request, response) => {
    if (answers.push(response) === 2) answers[0]?.write('all that');
  });
  const file = partial('');
  const bring = (onProgress?: () => void) => downloadResumable(server.address, file, content.length, { onProgress });
  const first = bring(() => void (answers[1]?.headersSent || answers[1]?.write('all')));
  const second = bring(() => void (answers[0]?.writableEnded || answers[0]?.end(content.slice(8))));
  await first;
  assert.equal(readFileSync(file, 'utf8'), content);
  answers[1]?.end(content.slice(3));
  await second;
  assert.equal(readFileSync(file, 'utf8'), content);
});

test('what turns out to be of another file is fetched anew, and what the server makes up doesn’t stay', async () => {
  using server = await serving(sending);
  const bring = async (held: string, wanted: string) => {
    const file = partial(held);
    const isWhole = async () => readFileSync(file, 'utf8') === wanted;
    const isThere = await downloadWhole(server.address, file, { size: content.length, isWhole });
    assert.equal(existsSync(file), isThere);
    return isThere;
  };
  assert.equal(await bring('another ', content), true);
  assert.equal(await bring('all that', content.toUpperCase()), false);
});

test('what the disk has no room for isn’t begun, and what was there stays', async () => {
  const size = 2 ** 52;
  using server = await serving((_request, response) => {
    response.writeHead(206, { 'content-range': `bytes 8-20/${size}` }).end('more');
  });
  const file = partial('all that');
  await assert.rejects(downloadResumable(server.address, file, size), { code: 'ENOSPC' });
  assert.equal(readFileSync(file, 'utf8'), 'all that');
});

test('a server that falls silent in the middle is left', async () => {
  using server = await serving((_request, response) => void response.write('all that'));
  const bring = downloadResumable(server.address, partial(''), content.length, { timeoutMs: 500 });
  await assert.rejects(bring, { code: 'ETIMEDOUT' });
});

test('the request of a refused download ends at once', async () => {
  let signal: AbortSignal | null | undefined;
  const refusing: typeof fetch = async (_address, options) => {
    signal = options?.signal;
    return new Response('a long story', { status: 500 });
  };
  await assert.rejects(getUpdateResponse('https://a.example', { fetch: refusing }), { status: 500 });
  assert.equal(signal?.aborted, true);
});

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
