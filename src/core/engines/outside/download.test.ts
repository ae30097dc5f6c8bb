import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import { sha256Hex } from '../../../base/digest.ts';
import { download } from './download.ts';

const program = randomBytes(300_000);

async function openServer() {
  const asked: (string | undefined)[] = [];
  const server = createServer(({ headers: { range } }, response) => {
    asked.push(range);
    const from = Number(/\d+/.exec(range ?? '')?.[0] ?? 0);
    const rest = program.subarray(from);
    const status = from === 0 ? 200 : rest.length > 0 ? 206 : 416;
    const end = `${program.length - 1}/${program.length}`;
    response.writeHead(status, { 'content-length': rest.length, 'content-range': `bytes ${from}-${end}` });
    response.end(rest);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { address, asked, [Symbol.dispose]: () => void server.close() };
}

/** What an earlier download had got when the application was killed. */
function folderWith(part: Uint8Array) {
  const folder = mkdtempSync(join(tmpdir(), 'programs-'));
  writeFileSync(join(folder, `.${sha256Hex(program)}.part`), part);
  mkdirSync(join(folder, '.download-killed'));
  mkdirSync(join(folder, 'v1.0.0'));
  return folder;
}

test('an interrupted download goes on where it ended, and what others left goes', async () => {
  using server = await openServer();
  const folder = folderWith(program.subarray(0, 1000));
  const percents: number[] = [];
  const bring = () => download(server.address, sha256Hex(program), folder, ({ percent }) => percents.push(percent));
  const file = await bring();
  assert.ok(readFileSync(file).equals(program));
  assert.equal(percents.at(-1), 100);
  assert.deepEqual(readdirSync(folder).sort(), [basename(file), 'v1.0.0']);
  // Killed before anybody took it.
  assert.equal(await bring(), file);
  assert.deepEqual(server.asked, ['bytes=1000-']);
});

for (const bytes of [1000, program.length]) {
  test(`${bytes} bytes of something else are given up`, async () => {
    using server = await openServer();
    const folder = folderWith(randomBytes(bytes));
    const bring = () => download(server.address, sha256Hex(program), folder, () => {});
    await assert.rejects(bring(), { code: 'DOWNLOAD_DAMAGED' });
    assert.ok(readFileSync(await bring()).equals(program));
  });
}
