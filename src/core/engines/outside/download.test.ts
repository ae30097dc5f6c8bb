/*
 * Plays a download that was killed earlier and is now asked for again, against a local server that
 * understands ranges. Each case puts a different partial file into the folder, runs
 * downloadVersion, and then compares the installed bytes, the folder's contents and the ranges
 * that the server was asked for.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { sha256Hex } from '../../../base/digest.ts';
import { downloadVersion } from './download.ts';

const program = randomBytes(300_000);

async function openServer() {
  const asked: (string | undefined)[] = [];
  const server = createServer(({ headers: { range } }, response) => {
    asked.push(range);
    // "bytes=1000-" gives 1000; a request without a range starts at 0.
    const from = Number(/\d+/.exec(range ?? '')?.[0] ?? 0);
    const rest = program.subarray(from);
    // A range that begins at the end, 300000 of 300000 bytes, leaves nothing to send and is
    // answered with 416.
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
  // The name carries the digest of the wanted program, so the download takes this file for its own
  // beginning, whatever bytes are in it.
  writeFileSync(join(folder, `.${sha256Hex(program)}.part`), part);
  // The first and the last are leftovers that have to go; v1.0.0 is an installed version and has
  // to stay.
  for (const left of ['.download-killed', 'v1.0.0', 'v1.0.0.old-1767000000000']) mkdirSync(join(folder, left));
  return folder;
}

// The last column lists the ranges asked for, in order. A complete part needs no request at all.
// Wrong bytes show only once the digest is compared, so a second request without a range follows.
for (const [what, part, asked] of [
  ['goes on where it ended', program.subarray(0, 1000), ['bytes=1000-']],
  ['is used when all of it had come', program, []],
  ['starts over when it was of something else', randomBytes(1000), ['bytes=1000-', undefined]],
  ['starts over when nothing is left to come', randomBytes(program.length), [`bytes=${program.length}-`, undefined]],
] as const) {
  test(`a killed download ${what}; the version is there whole, and nothing else is left`, async () => {
    using server = await openServer();
    const folder = folderWith(part);
    // Starts with 100 so that the last check also holds when no progress is reported.
    const percents = [100];
    const place = await downloadVersion(
      { version: 'v2.0.0', address: server.address, sha256: sha256Hex(program) },
      folder,
      ({ percent }) => percents.push(percent),
      async (file, workshop) => renameSync(file, join(workshop, 'program')),
    );
    assert.ok(readFileSync(join(place, 'program')).equals(program));
    assert.deepEqual(readdirSync(folder).sort(), ['v1.0.0', 'v2.0.0']);
    assert.deepEqual([server.asked, percents.at(-1)], [asked, 100]);
  });
}
