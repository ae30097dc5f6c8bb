/*
 * Runs the real Python program through runPostInstallScript against a small HTTP server on this
 * computer. Each test says which file endings the server answers and what already lies in the
 * models folder, then looks at the addresses asked for, the failure and the files. The server and
 * the folder are new for each download, so the tests share nothing but the sample bytes.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { findOnPath } from '../../../base/programOnPath.ts';
import { runPostInstallScript } from './postInstall.ts';
import { OPENWAKEWORD_DOWNLOAD_PY } from './wakeWordProgram.ts';

const python = findOnPath('python3', process.env, process.platform, ['/usr/bin']) ?? undefined;
const skip = python === undefined && 'this computer has no Python';

/**
 * Buffer.alloc repeats the pattern, so bytes 4 to 7 of the first are TFL3 and the second starts
 * with byte 8, which is what the program looks for. At 2000 bytes, both are above its minimum of
 * 1024.
 */
const sound = { '.tflite': Buffer.alloc(2000, '0000TFL3'), '.onnx': Buffer.alloc(2000, '\x08') };

async function download(answers: Readonly<Record<string, Buffer>>, held = Buffer.alloc(0)) {
  const asked: string[] = [];
  const server = createServer(({ url = '' }, response) => {
    asked.push(url);
    // Whatever starts with /broken gets a 404, even if its ending has an answer. That is the first
    // prefix in the arguments below, so each fetch has to get over one failure.
    const [, answer] =
      Object.entries(url.startsWith('/broken') ? {} : answers).find(([ending]) => url.endsWith(ending)) ?? [];
    response.writeHead(answer ? 200 : 404).end(answer);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  const folder = mkdtempSync(join(tmpdir(), 'wake-'));
  const models = join(folder, 'openwakeword', 'resources', 'models');
  mkdirSync(models, { recursive: true });
  // The program finds addresses by searching this text, so the package needs no more than one
  // download_url. It names only the .tflite file; the program derives the .onnx address from it.
  writeFileSync(join(folder, 'openwakeword', '__init__.py'), `M = {"download_url": "http://${host}/hey.tflite"}`);
  if (held.length > 0) writeFileSync(join(models, 'hey.tflite'), held);
  const failure = await runPostInstallScript({
    ...{ python, id: 'wake', report: () => {}, log: silentLog, program: OPENWAKEWORD_DOWNLOAD_PY },
    args: [folder, JSON.stringify([`http://${host}/broken?`, ''])],
  });
  server.close();
  return { asked, failure, models };
}

test('the models that the package names come from the first address that has them', { skip }, async () => {
  // The held file starts correctly but is one byte short of 1024, so it must be fetched again and
  // replaced.
  const { failure, models } = await download(sound, sound['.tflite'].subarray(0, 1023));
  assert.equal(failure, undefined);
  // The exact list also shows that no .part file is left over.
  assert.deepEqual(readdirSync(models).toSorted(), ['hey.onnx', 'hey.tflite']);
  assert.ok(readFileSync(join(models, 'hey.tflite')).equals(sound['.tflite']));
});

test('what is there stays, and a page instead of a model is a failure', { skip }, async () => {
  // The page comes with status 200 and is long enough, so only its first byte gives it away.
  const { asked, failure } = await download({ '.onnx': Buffer.alloc(2000, '<html>') }, sound['.tflite']);
  assert.ok(asked.length > 0 && asked.every((url) => url.endsWith('.onnx')));
  assert.match(failure ?? '', /not a model file/);
});
