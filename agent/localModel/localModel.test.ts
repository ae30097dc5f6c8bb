/*
 * Tries the local model's command and its downloads against small HTTP servers on this machine.
 * The first and last tests start the real command in its own process and read the JSON lines that
 * it prints; the second calls downloadModel directly, to step in at an exact moment. Each test has
 * its own temporary home. Where a download must be caught halfway, the server watches the `.part`
 * file on disk and goes on only when something has arrived in it.
 */
import assert from 'node:assert/strict';
import { execFile, spawn } from 'node:child_process';
import { existsSync, globSync, mkdirSync, mkdtempSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { sha256Hex } from '../../src/base/digest.ts';
import { type Loose, list, record } from '../../src/base/loose.ts';
import { ENVIRONMENT, LOCAL_MODEL_FOLDER, LOCAL_MODEL_SERVER, type LocalModelOption } from '../contract.ts';
import { downloadModel } from './models.ts';

const home = () => mkdtempSync(join(tmpdir(), 'local-model-'));

/** Every line that the command prints; the last one is its answer. */
const run = (folder: string, feed: string, ...args: readonly (LocalModelOption | (string & {}))[]) =>
  new Promise<Loose[]>((resolve) => {
    const command = [join(import.meta.dirname, '..', 'main.ts'), 'get', 'cerebellum', ...args, '--json'];
    const env = { ...process.env, [ENVIRONMENT.home]: folder, [ENVIRONMENT.localModelFeed]: feed };
    // A refused order ends with exit code 1, which execFile reports as an error. It is passed
    // over, because the printed lines hold the answer in that case too.
    execFile(process.execPath, command, { env }, (_error, output) =>
      resolve(
        output
          .split('\n')
          .filter(Boolean)
          .map((line) => record(JSON.parse(line))),
      ),
    );
  });

/** Publishes two versions with one model, whose first download breaks off as soon as something of it lies in `folder`. */
async function vendor(folder: string) {
  // 400,000 characters of one byte each, so that `length` is also the size in bytes.
  const model = 'weights '.repeat(50_000);
  const ranges: (string | undefined)[] = [];
  const server = createServer((request, response) => {
    const offer = { id: 'small', address: 'small.gguf', size: model.length, sha256: sha256Hex(model) };
    // 1.10 is newer than 1.9, though it sorts before it as text. "forged" promises the digest of
    // an empty file and can't pass the check; "unchecked" comes without a digest and must not
    // appear among the models.
    const releases = [
      { version: '1.9', models: [offer] },
      { version: '1.10', models: [offer, { ...offer, id: 'forged', sha256: sha256Hex('') }, { id: 'unchecked' }] },
    ];
    if (request.url === '/releases.json') return void response.end(JSON.stringify({ releases }));
    const { range } = request.headers;
    ranges.push(range);
    // "bytes=65536-" gives 65536; a request without a range starts at 0.
    const from = Number(/\d+/.exec(range ?? '0')?.[0]);
    if (range) response.writeHead(206, { 'content-range': `bytes ${from}-${model.length - 1}/${model.length}` });
    else response.writeHead(200, { 'content-length': model.length });
    // Only the first request for the file is broken off. Later ones, the resumed download and the
    // forged model, get all that they ask for.
    if (ranges.length > 1) return void response.end(model.slice(from));
    response.write(model.slice(0, 100_000));
    const look = setInterval(() => {
      // Breaking off earlier would leave nothing to resume, and the second request would come
      // without a range.
      if (!globSync(join(folder, '**', '*.part')).some((part) => statSync(part).size > 0)) return;
      clearInterval(look);
      response.destroy();
    }, 20).unref();
  }).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  return {
    feed: `http://127.0.0.1:${(server.address() as AddressInfo).port}/releases.json`,
    ranges,
    // Connections kept alive would hold the server open, so they are closed along with it.
    [Symbol.dispose]: () => void server.close().closeAllConnections(),
  };
}

test('a model is installed, resumed after a break, checked, taken back and removed', async () => {
  const folder = home();
  using published = await vendor(folder);
  const ask = async (...args: readonly string[]) => (await run(folder, published.feed, ...args)).at(-1) ?? {};
  assert.equal((await ask('--upgrade', '1.9')).version, '1.9');
  // No version is named here, which takes the newest.
  const upgraded = await ask('--upgrade');
  assert.deepEqual([upgraded.version, upgraded.previous_version], ['1.10', '1.9']);

  const lines = await run(folder, published.feed, '--download', 'small');
  assert.deepEqual(lines.at(-1), { ok: true, changed: true });
  // The line before the answer is the last progress. downloadModel reports the full size however
  // short a time has passed since the line before.
  assert.equal(record(lines.at(-2)?.progress).done, 400_000);
  // At least four digits: the second attempt goes on from what was on disk, not from the start.
  assert.match(published.ranges[1] ?? '', /^bytes=\d{4,}-$/);
  assert.equal((await ask('--download', 'forged')).ok, false);
  const models = list((await ask('--models')).models).map(record);
  assert.deepEqual(
    models.map(({ id, downloaded }) => [id, downloaded]),
    [
      ['small', true],
      ['forged', false],
    ],
  );
  assert.equal((await ask('--start', 'small')).code, 'engine_missing');

  assert.equal((await ask('--rollback')).version, '1.9');
  assert.equal((await ask('--uninstall')).ok, true);
  // The path comes from the list printed before the uninstall and names a file that had been
  // downloaded in full.
  assert.equal(existsSync(String(models[0]?.path)), false);
});

test('a model that another process finishes first isn’t fetched again', async () => {
  const folder = home();
  const weights = 'weights';
  const part = () => globSync(join(folder, '**', '*.part'))[0] ?? '';
  let asked = 0;
  const server = createServer((_request, response) => {
    asked += 1;
    response.write(weights.slice(0, 3));
    const look = setInterval(() => {
      if (!part() || statSync(part()).size === 0) return;
      clearInterval(look);
      response.end(weights.slice(3));
    }, 20).unref();
  }).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const model = { id: 'm', name: 'M', address, size: weights.length, sha256: sha256Hex(weights), context_size: 1 };
  // Plays the other process: as soon as all 7 bytes are reported, the partial file gets its final
  // name, before downloadModel checks it. The digest can't be taken from the partial file any
  // more, so the finished one has to count.
  const otherFinishes = ({ done }: { readonly done: number }) => {
    if (done === model.size) renameSync(part(), part().replace(/\.part$/, ''));
  };
  assert.equal(await downloadModel(folder, model, otherFinishes), true);
  server.close().closeAllConnections();
  // A second request would mean that the vanished partial file was taken for a failed download.
  assert.equal(asked, 1);
});

test('only the recorded server is stopped, not who has its number now', async () => {
  const folder = home();
  mkdirSync(join(folder, ...LOCAL_MODEL_FOLDER), { recursive: true });
  // The script ignores the last argument. It only puts a model's path into the command line, as a
  // real server would have it.
  const child = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)', '/models/small.gguf'], {
    detached: true,
  });
  const note = (model_path: string) =>
    writeFileSync(
      join(folder, ...LOCAL_MODEL_FOLDER, LOCAL_MODEL_SERVER),
      JSON.stringify({ pid: child.pid, model_path }),
    );
  // An empty path is part of any command line and must not pass for a match.
  for (const other of ['/models/another.gguf', '']) {
    note(other);
    assert.deepEqual(await run(folder, '', '--stop'), [{ ok: true, changed: false, running: false }]);
  }
  // Both are null only while the child still runs.
  assert.equal(child.exitCode ?? child.signalCode, null);
  note('/models/small.gguf');
  // Listens before the stop, since the exit may come while the command is still being awaited.
  const ended = new Promise((resolve) => child.once('exit', resolve));
  assert.deepEqual(await run(folder, '', '--stop'), [{ ok: true, changed: true, running: false }]);
  await ended;
});
