import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { sha256Hex } from '../../../base/digest.ts';
import { silentLog } from '../../../base/log/log.ts';
import { probeInstall } from './installProbe.ts';
import { RuzuRidaRuntime } from './ruzuridaRuntime.ts';
import { chooseScriptRuntime, scriptRuntimeVersion } from './scriptRuntimeChoice.ts';
import { commandLine } from './testing/commandLine.ts';

const skip = process.platform === 'win32';
const platform = `${process.platform}-${process.arch}`;

function runtimeIn(folder: string, manifestUrl = '', allowOnlineDownload = true) {
  return new RuzuRidaRuntime({
    bundledPath: join(folder, 'bundled'),
    downloadsPath: join(folder, 'downloads'),
    activeVersionFile: join(folder, 'active.json'),
    manifestUrl,
    allowOnlineDownload,
    log: silentLog,
  });
}

function folderWithBundled() {
  const folder = mkdtempSync(join(tmpdir(), 'ruzurida-'));
  for (const place of [join('bundled', platform), 'bundled']) {
    mkdirSync(join(folder, place), { recursive: true });
    writeFileSync(join(folder, place, 'claude'), '');
  }
  return folder;
}

for (const [what, active] of [
  ['unverified', { version: '1', path: process.execPath, verified: false }],
  ['gone', { version: '1', path: '/nowhere/claude', verified: true }],
  ['damaged', undefined],
] as const) {
  test(`a download that is ${what} gives way to the shipped copy for this computer`, () => {
    const folder = folderWithBundled();
    writeFileSync(join(folder, 'active.json'), JSON.stringify(active) ?? '{');
    assert.deepEqual(runtimeIn(folder).resolveActivation(), {
      executablePath: join(folder, 'bundled', platform, 'claude'),
      version: 'bundled',
      source: 'bundled',
    });
  });
}

async function publish(versions: (address: string) => object, files: Readonly<Record<string, string>> = {}) {
  const asked: string[] = [];
  const server = createServer(({ url = '' }, response) => {
    asked.push(url);
    response.end(files[url] ?? JSON.stringify({ latest: '2.0', versions: versions(address) }));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { address, asked, [Symbol.dispose]: () => void server.close() };
}

test('a version is used once its bytes are the published ones', { skip }, async () => {
  const folder = folderWithBundled();
  const program = '#!/bin/sh\n';
  using published = await publish(
    (address) => ({
      '2.0': { [platform]: { url: `${address}/program`, sha256: sha256Hex(program) }, url: 'https://other.example' },
      '2.1': { url: `${address}/program`, sha256: sha256Hex('other') },
      '2.2': { url: `${address}/program` },
    }),
    { '/program': program },
  );
  const runtime = runtimeIn(folder, published.address);
  const url = `${published.address}/program`;
  assert.deepEqual(await runtime.checkForUpdate(), { available: true, version: '2.0', url });
  await assert.rejects(
    runtime.downloadRuntime('2.1', () => {}),
    { code: 'DOWNLOAD_DAMAGED' },
  );
  await assert.rejects(
    runtime.downloadRuntime('2.2', () => {}),
    { code: 'VERSION_NOT_FOUND' },
  );
  await assert.rejects(
    runtime.downloadRuntime('../2.0', () => {}),
    { code: 'BAD_VERSION' },
  );
  assert.equal(runtime.resolveActivation().source, 'bundled');

  await runtime.downloadRuntime('2.0', () => {});
  const { executablePath, version } = runtime.resolveActivation();
  assert.deepEqual([version, readFileSync(executablePath, 'utf8')], ['2.0', program]);
  assert.deepEqual(await runtime.checkForUpdate(), { available: false });
});

test('nobody is asked about versions when downloads are not allowed', async () => {
  using published = await publish(() => ({}));
  const runtime = runtimeIn(folderWithBundled(), published.address, false);
  assert.deepEqual([await runtime.checkForUpdate(), published.asked], [{ available: false }, []]);
  await assert.rejects(runtimeIn('/nowhere').fetchManifest(), { code: 'NO_DOWNLOAD_ADDRESS' });
});

test('the Node on the computer stands in for a shipped one that does not run', { skip }, async () => {
  const broken = commandLine('process.exitCode = 1;');
  const own = commandLine(`console.log('node v1.2.3-rc (own)');`);
  const odd = commandLine(`console.log(' odd \\nv1.2.3');`);
  // A busy computer starts programs slowly.
  const versions = [broken, own, odd].map((program) => scriptRuntimeVersion(program, 60_000));
  assert.deepEqual(await Promise.all(versions), [undefined, 'v1.2.3', 'odd']);
  const choose = (shipped: string, installed?: string) =>
    chooseScriptRuntime(
      () => shipped,
      silentLog,
      async () => installed,
    );
  assert.deepEqual([await choose(own), await choose(broken, odd), await choose(broken)], [own, odd, undefined]);
});

test('what an installation lacks is named', () => {
  const folder = folderWithBundled();
  const reasons = [
    probeInstall('/nowhere/claude', folder),
    probeInstall(folder, '/nowhere/claude'),
    probeInstall(folder, folder),
    probeInstall(folder, join(folder, 'bundled', 'claude')),
  ];
  assert.deepEqual(
    reasons.map((probe) => (probe.installed ? 'installed' : probe.reason)),
    ['root_missing', 'executable_missing', 'executable_not_file', 'installed'],
  );
});
