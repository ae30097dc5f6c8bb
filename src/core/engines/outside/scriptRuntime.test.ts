/*
 * Tries the choice between a shipped and a downloaded Node in temporary folders, with the Node
 * that runs the tests in the place of the shipped one. Some cases write the folder of versions and
 * active.json by hand and look at what gets resolved. The download tests fetch a small archive
 * from a local HTTP server that `publish` starts, and check what stands on disk and in the
 * runtime's answers afterwards. Each test makes a folder of its own, so no active version carries
 * over to the next.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { sha256Hex } from '../../../base/digest.ts';
import { silentLog } from '../../../base/log/log.ts';
import { ScriptRuntime } from './scriptRuntime.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'script-runtime-'));
/**
 * The published Node is a shell script, which Windows can't run, so the download tests are left
 * out there.
 */
const skip = process.platform === 'win32';

function runtimeIn(folder: string, downloadAddress?: string) {
  return new ScriptRuntime({
    bundledPath: dirname(process.execPath),
    userDataPath: join(folder, 'versions'),
    activeVersionFile: join(folder, 'active.json'),
    useDownloadedForExecution: true,
    log: silentLog,
    ...(downloadAddress && { downloadAddress }),
  });
}

test('the shipped Node runs without a debugger of ours', async () => {
  const runtime = runtimeIn(newFolder());
  assert.deepEqual(runtime.getRuntimeInfo(), {
    version: process.version,
    executablePath: process.execPath,
    source: 'bundled',
  });
  const script = 'console.log(process.env.NODE_OPTIONS, process.env.OWN)';
  // Both inspect flags must go and `--no-warnings` must stay, whatever the spacing between them.
  // OWN shows that the caller's other variables still reach the child.
  const env = { NODE_OPTIONS: '--inspect=0  --no-warnings --inspect-brk', OWN: 'own' };
  const { process: child } = runtime.spawnManagedProcess(['-e', script], { env });
  const [output] = await once(child.stdout ?? child, 'data');
  assert.equal(String(output).trim(), '--no-warnings own');
});

// In the first and third case the executable does exist: `../versions/v1.2.3` joined to the folder
// of versions leads back into it. So just the `verified` flag and the check of the name can turn
// them down. The second case passes both and fails because there is no such file.
for (const [what, active] of [
  ['unverified', { version: 'v1.2.3', verified: false }],
  ['absent', { version: 'v9.9.9', verified: true }],
  ['outside the folder of versions', { version: '../versions/v1.2.3', verified: true }],
] as const) {
  test(`a downloaded version that is ${what} is not used`, () => {
    const folder = newFolder();
    mkdirSync(join(folder, 'versions', 'v1.2.3'), { recursive: true });
    // An empty file will do, because resolving looks at whether it exists and doesn't run it.
    writeFileSync(join(folder, 'versions', 'v1.2.3', skip ? 'node.exe' : 'node'), '');
    writeFileSync(join(folder, 'active.json'), JSON.stringify(active));
    assert.equal(runtimeIn(folder).resolveExecutable(), process.execPath);
  });
}

/** Publishes one version; its Node is a script. */
async function publish(t: import('node:test').TestContext, digest?: string) {
  const folder = newFolder();
  const name = `node-v7.8.9-${process.platform}-${process.arch}`;
  mkdirSync(join(folder, name, 'bin'), { recursive: true });
  writeFileSync(join(folder, name, 'README.md'), 'not needed');
  writeFileSync(join(folder, name, 'bin', 'node'), '#!/bin/sh\necho v7.8.9\n', { mode: 0o755 });
  execFileSync('tar', ['-czf', 'archive', name], { cwd: folder });
  const archive = readFileSync(join(folder, 'archive'));
  // A given `digest` takes the place of the archive's real one, which makes a sound archive look
  // changed.
  const files: Record<string, Buffer | string> = {
    '/v7.8.9/SHASUMS256.txt': `${digest ?? sha256Hex(archive)}  ${name}.tar.gz\n`,
    [`/v7.8.9/${name}.tar.gz`]: archive,
  };
  const server = createServer(({ url = '' }, response) => {
    // Any other path gets 404 with an empty body, which is how a version that was not published
    // looks.
    response.statusCode = files[url] ? 200 : 404;
    response.end(files[url]);
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system pick a free port, and the address can be read only once the server
  // listens.
  await once(server, 'listening');
  t.after(() => server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('a downloaded version takes over at once', { skip }, async (t) => {
  const folder = newFolder();
  const runtime = runtimeIn(folder, await publish(t));
  // This call also fills the remembered info, so the later one shows that a download clears it.
  assert.equal(runtime.getRuntimeInfo().source, 'bundled');
  const percents: number[] = [];
  await runtime.downloadScriptRuntime('7.8.9', ({ percent }) => percents.push(percent));
  assert.equal(percents.at(-1), 100);
  const path = join(folder, 'versions', 'v7.8.9');
  // The version was asked for without its "v" and is stored with it. The executable lies directly
  // in the version's folder, though the archive has it under `bin`.
  const info = { version: 'v7.8.9', executablePath: join(path, 'node'), source: 'downloaded' };
  assert.deepEqual(runtime.getRuntimeInfo(), info);
  assert.deepEqual(runtime.listDownloadedVersions(), [
    { version: 'v7.8.9', path, source: 'downloaded', verified: true },
  ]);
});

test('a changed download, an unknown version and an odd name change nothing', { skip }, async (t) => {
  const folder = newFolder();
  // Sixty-four characters have the length of a SHA-256 digest but don't match the archive.
  const runtime = runtimeIn(folder, await publish(t, '0'.repeat(64)));
  const download = (version: string) => runtime.downloadScriptRuntime(version, () => {});
  await assert.rejects(download('v7.8.9'), { code: 'DOWNLOAD_DAMAGED' });
  await assert.rejects(download('v1.0.0'), { code: 'VERSION_NOT_FOUND' });
  await assert.rejects(download('../v7.8.9'), { code: 'BAD_VERSION' });
  assert.equal(existsSync(join(folder, 'active.json')), false);
  assert.deepEqual(runtime.listDownloadedVersions(), []);
});
