import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { test } from 'node:test';
import AdmZip from 'adm-zip';
import { silentLog } from '../../../base/log/log.ts';
import { findOnPath } from '../../../base/programOnPath.ts';
import { PythonPackages } from './packages.ts';

const python = findOnPath('python3', process.env, process.platform, ['/usr/bin']) ?? '';
const skip = spawnSync(python, ['-c', 'import pip']).status !== 0 && 'this computer has no pip';

function packed(): Buffer {
  const records = 'quiet_voice-1.0.dist-info';
  const files = {
    'quiet_voice/__init__.py': '',
    [`${records}/METADATA`]: 'Metadata-Version: 2.1\nName: quiet-voice\nVersion: 1.0\n',
    [`${records}/WHEEL`]: 'Wheel-Version: 1.0\nRoot-Is-Purelib: true\nTag: py3-none-any\n',
    [`${records}/RECORD`]: '',
  };
  const archive = new AdmZip();
  for (const [name, content] of Object.entries(files)) archive.addFile(name, Buffer.from(content));
  return archive.toBuffer();
}

test('without a package tool beside the runtime a real package comes from a real index', { skip }, async () => {
  const file = 'quiet_voice-1.0-py3-none-any.whl';
  const server = createServer(({ url = '' }, response) => {
    if (url.endsWith('.whl')) response.end(packed());
    else response.setHeader('content-type', 'text/html').end(`<!DOCTYPE html><a href="/${file}">${file}</a>`);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  process.env.UV_DEFAULT_INDEX = `http://127.0.0.1:${(server.address() as AddressInfo).port}/simple/`;
  const root = mkdtempSync(`${tmpdir()}/packages-`);
  const packages = new PythonPackages({
    vendorDir: () => root,
    privateRoot: () => root,
    python: async () => python,
    log: silentLog,
  });
  const wanted = { spec: 'quiet-voice>=1', module: 'quiet_voice' };
  assert.equal(await packages.isUsable(wanted), false);
  assert.deepEqual(await packages.install(wanted, { id: 'voice', report: () => {} }), { ok: true });
  assert.equal(await packages.isUsable(wanted), true);
  server.close().closeAllConnections();
});
