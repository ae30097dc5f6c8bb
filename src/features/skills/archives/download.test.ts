/*
 * Runs httpGetBufferOnce against a small server on this computer whose paths count down the
 * redirects left, to check the limits on redirects, time and unencrypted addresses.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, test } from 'node:test';
import { httpGetBufferOnce } from './download.ts';

/** "/3" leads on to "/2" and so on; "/0" is the file. "/never" doesn't answer. */
const server = createServer(({ url = '' }, response) => {
  // "/never" gives NaN, which meets neither condition, so the request stays open.
  const left = Number(url.slice(1));
  if (left > 0) response.writeHead(302, { location: `/${left - 1}` }).end();
  else if (left === 0) response.end('the file');
});
await new Promise<void>((resolve) => {
  // Port 0 lets the system pick a free one, known once listening has begun.
  server.listen(0, '127.0.0.1', resolve);
});
after(() => {
  // The unanswered request could otherwise keep the server from closing.
  server.closeAllConnections();
  server.close();
});
const address = (path: string) => `http://127.0.0.1:${(server.address() as AddressInfo).port}/${path}`;

test('a file is fetched over a few redirects, within one deadline', async () => {
  assert.equal(String(await httpGetBufferOnce(address('5'))), 'the file');
  // Six redirects are one more than the default allows.
  await assert.rejects(httpGetBufferOnce(address('6')), { code: 'TOO_MANY_REDIRECTS' });
  await assert.rejects(httpGetBufferOnce(address('never'), 5, Date.now() + 100), { code: 'MARKET_TIMEOUT' });
  await assert.rejects(httpGetBufferOnce(address('0'), 5, Date.now() - 1), { code: 'MARKET_TIMEOUT' });
});

test('nothing is fetched from elsewhere without encryption', async () => {
  await assert.rejects(httpGetBufferOnce('http://market.example/registry.json'), /not an encrypted address/);
});
