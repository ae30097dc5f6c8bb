/*
 * Checks the guard on outgoing requests while it is installed in this very process. A local server
 * stands for a permitted target, and the log file shows which requests were refused. The tables
 * then test the judgement of hosts and their extraction from targets without any network.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync } from 'node:fs';
import { createServer, get, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { hostOfTarget, installOfflineEgressGuard, isPrivateHost } from './egressGuard.ts';
import { silentLog } from './log/log.ts';

test('only hosts of the company are reached, whichever function asks, and each refusal has its line', async () => {
  const server = createServer((_request, response) => response.end('here'));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const logFile = join(mkdtempSync(join(tmpdir(), 'egress-')), 'logs', 'offline-egress.log');
  const privateHosts: string[] = [];
  // The hosts are given as a function over this array, so the name pushed later must count without
  // a new installation.
  const undo = installOfflineEgressGuard({ logFile, privateHosts: () => privateHosts, logger: silentLog });
  // A second one changes nothing, nor does taking it away.
  installOfflineEgressGuard({ logFile, privateHosts: () => ['example.com'], logger: silentLog })();

  const blocked = { code: 'OFFLINE_EGRESS_BLOCKED', message: /example\.com blocked/ };
  await assert.rejects(fetch('https://example.com/a'), blocked);
  // When both are given, hostname decides and host is ignored. Refusals by request and get are
  // thrown at once, while fetch rejects its promise.
  assert.throws(() => request({ hostname: 'example.com', host: 'other:80' }), blocked);
  assert.throws(() => get('http://example.com'), blocked);
  assert.equal(await (await fetch(address)).text(), 'here');
  await new Promise((resolve) => get(address, (response) => response.resume().on('end', resolve)));
  const lines = readFileSync(logFile, 'utf8').trimEnd().split('\n');
  // Exactly three lines: the permitted requests leave none, and get isn't logged a second time as
  // request. The first field is left out of the comparison.
  assert.deepEqual(
    lines.map((line) => line.split('\t').slice(1)),
    ['fetch', 'http.request', 'http.get'].map((via) => [via, 'example.com']),
  );

  privateHosts.push('invalid');
  // Names under .invalid never resolve, so this still fails, but an error without a code of its
  // own shows that the guard let it pass.
  await assert.rejects(fetch('http://models.invalid'), (error: Error) => !('code' in error));
  undo();
  server.close();
});

// A public address stays outside even when it is listed, also in its IPv6-mapped form. A listed
// name covers its subdomains, but not a name that merely ends in the same letters. The 172 block
// ends at 172.31.
for (const [host, isPrivate] of [
  ['', true],
  ['LOCALHOST', true],
  ['printer.local', true],
  ['[::1]', true],
  ['[fd12:3456::1]', true],
  ['fe80::1', true],
  ['172.16.0.1', true],
  ['172.32.0.1', false],
  ['192.168.1.20', true],
  ['8.8.8.8', false],
  ['models.acme.example', true],
  ['notacme.example', false],
  ['::ffff:8.8.8.8', false],
] as const) {
  test(`"${host}" ${isPrivate ? 'belongs' : 'doesn’t belong'} to the company`, () => {
    assert.equal(isPrivateHost(host, ['acme.example', '8.8.8.8']), isPrivate);
  });
}

test('a target is judged by its host alone', () => {
  const targets = [new URL('http://[::1]:80/'), new Request('https://a.example/b'), { host: 'b.example:80' }, {}, 7];
  assert.deepEqual(targets.map(hostOfTarget), ['[::1]', 'a.example', 'b.example', '', '']);
  // The port is cut from host, but the colons of a bare IPv6 hostname must not be taken for one.
  assert.deepEqual([{ hostname: '::ffff:8.8.8.8' }, { host: '[::1]:80' }].map(hostOfTarget), [
    '::ffff:8.8.8.8',
    '[::1]',
  ]);
});
