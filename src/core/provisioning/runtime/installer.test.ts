import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import {
  cpSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { type Cloud, startCloud } from '../../../../cloud/server.ts';
import { publishRuntime } from '../../../../tools/publishRuntime.ts';
import { silentLog } from '../../../base/log/log.ts';
import { record } from '../../../base/loose.ts';
import type { RuntimeInstallState } from '../../../bridge/requests/runtimeBoot.ts';
import { CdnRuntime, type CdnRuntimeOptions } from './installer.ts';
import { PLATFORM, writeSmallRuntime } from './testing/smallRuntime.ts';

const scratch = mkdtempSync(join(tmpdir(), 'runtime-installer-'));
const newFolder = () => mkdtempSync(join(scratch, 'x-'));
const large = randomBytes(3_000_000);
const published = newFolder();
let cloud: Cloud;

/** Each test has a feed of its own, with what is the same in all of them: version 1.0.0. */
before(async () => {
  const tree = writeSmallRuntime(newFolder(), {
    version: '1.0.0',
    files: { 'vendor/large.bin': large, 'vendor/words.txt': 'one' },
  });
  await publishRuntime(tree, published, { platform: PLATFORM, version: '1.0.0', appVersion: '1.0.0' });
  cloud = await startCloud({ folder: join(scratch, 'cloud'), port: 0, control: true });
});
after(async () => {
  await cloud.close();
  rmSync(scratch, { recursive: true, force: true });
});

const served = () => join(scratch, 'cloud', 'runtimes');
const feedFile = () => join(served(), 'runtime-feed.json');

function open(changes: Partial<CdnRuntimeOptions> = {}) {
  rmSync(served(), { recursive: true, force: true });
  cpSync(published, served(), { recursive: true });
  const states: RuntimeInstallState[] = [];
  const options: CdnRuntimeOptions = {
    manifestUrl: `${cloud.url}/cdn/runtimes/runtime-feed.json`,
    root: newFolder(),
    platform: PLATFORM,
    appVersion: '1.0.0',
    allowLocalHttp: true,
    log: silentLog,
    progress: (state) => states.push(state),
    verify: async () => {},
    ...changes,
  };
  return { runtime: new CdnRuntime(options), options, states, root: options.root };
}

const control = (path: string, body: object) =>
  fetch(`${cloud.url}/_cloud/${path}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(body),
  });

function changeEntry(change: (entry: Record<string, unknown>) => void): void {
  const feed = JSON.parse(readFileSync(feedFile(), 'utf8'));
  change(feed.versions['1.0.0'][PLATFORM]);
  writeFileSync(feedFile(), JSON.stringify(feed));
}

const active = (root: string) => record(JSON.parse(readFileSync(join(root, 'active.json'), 'utf8')));

test('what is installed is the whole runtime, in force, and not fetched again', async () => {
  const { runtime, root, states } = open();
  const directory = await runtime.ensure();
  assert.equal(join(root, String(active(root).directory)), directory);
  assert.ok(readFileSync(join(directory, 'vendor', 'large.bin')).equals(large));
  assert.equal(readlinkSync(join(directory, 'vendor', 'node-link')), join('node', PLATFORM, 'node'));
  assert.equal(statSync(join(directory, 'vendor', 'node', PLATFORM, 'node')).mode & 0o777, 0o755);
  assert.deepEqual(readdirSync(root).sort(), ['active.json', active(root).directory]);
  assert.ok(states.some(({ status, percent }) => status === 'downloading' && percent === 100));
  assert.equal(await runtime.ensure(), directory);
});

for (const [what, change] of [
  ['has no smaller form', (entry) => delete entry.transport],
  [
    'has a smaller form that isn’t what it says',
    (entry) => Object.assign(entry.transport as object, { tarSha256: '0'.repeat(64) }),
  ],
] as const satisfies readonly (readonly [string, (entry: Record<string, unknown>) => unknown])[]) {
  test(`a runtime that ${what} comes as its usual archive`, async () => {
    const { runtime } = open();
    changeEntry(change);
    const directory = await runtime.ensure();
    assert.ok(readFileSync(join(directory, 'vendor', 'large.bin')).equals(large));
  });
}

test('a broken download goes on where it ended, as soon as somebody says so', async () => {
  const { runtime, states } = open({ retryDelaysMs: [600_000] });
  changeEntry((entry) => delete entry.transport);
  assert.equal(runtime.retryNow(), false);
  await control('scenario', { name: 'broken-stream', path: '.tar.gz', times: 1 });
  const installed = runtime.ensure();
  while (!states.at(-1)?.retry) await new Promise((resolve) => setTimeout(resolve, 10));
  const { bytesDownloaded = 0, retry } = states.at(-1) ?? {};
  assert.deepEqual(retry, { attempt: 1, max: 1, seconds: 600 });
  assert.ok(bytesDownloaded > 0);
  const before = states.length;
  await runtime.tidy();
  assert.equal(runtime.retryNow(), true);
  await installed;
  const later = states.slice(before).filter(({ status }) => status === 'downloading');
  assert.ok(later.every((state) => state.bytesDownloaded >= bytesDownloaded));
});

test('an archive that isn’t the promised one is fetched once more, and never used', async () => {
  const { runtime, root, states } = open({ retryDelaysMs: [50, 50, 50] });
  changeEntry((entry) => {
    delete entry.transport;
    entry.sha256 = '1'.repeat(64);
  });
  await assert.rejects(runtime.ensure(), { kind: 'integrity' });
  assert.deepEqual(new Set(states.map(({ retry }) => retry?.attempt)), new Set([undefined, 1]));
  assert.equal(states.at(-1)?.status, 'failed');
  assert.deepEqual(readdirSync(root), []);
});

test('an update copies what is the same from the installed runtime, and leaves that one there', async () => {
  const first = open();
  const old = await first.runtime.ensure();
  const tree = writeSmallRuntime(newFolder(), {
    version: '1.1.0',
    files: { 'vendor/large.bin': large, 'vendor/words.txt': 'two' },
  });
  await publishRuntime(tree, served(), { platform: PLATFORM, version: '1.1.0', appVersion: '1.0.0' });
  // Only the changes can be had.
  for (const form of ['gz', 'zst']) rmSync(join(served(), `1.1.0-${PLATFORM}.tar.${form}`));
  const next = await new CdnRuntime(first.options).ensure();
  assert.equal(readFileSync(join(next, 'vendor', 'words.txt'), 'utf8'), 'two');
  assert.ok(readFileSync(join(next, 'vendor', 'large.bin')).equals(large));
  assert.ok(existsSync(old));
  assert.equal(join(first.root, String(active(first.root).previousDirectory)), old);
});

test('what is damaged in the installed runtime doesn’t get into the next one', async () => {
  const { options, runtime } = open();
  writeFileSync(join(await runtime.ensure(), 'vendor', 'large.bin'), randomBytes(large.length));
  const tree = writeSmallRuntime(newFolder(), { version: '1.1.0', files: { 'vendor/large.bin': large } });
  await publishRuntime(tree, served(), { platform: PLATFORM, version: '1.1.0', appVersion: '1.0.0' });
  const next = await new CdnRuntime(options).ensure();
  assert.ok(readFileSync(join(next, 'vendor', 'large.bin')).equals(large));
});

test('an archive that holds another runtime than the feed says is refused', async () => {
  const { root, runtime } = open();
  const other = writeSmallRuntime(newFolder(), { version: '0.9.0' });
  await publishRuntime(other, served(), { platform: PLATFORM, version: '1.0.0', appVersion: '1.0.0' });
  await assert.rejects(runtime.ensure(), { message: '归档平台或版本与下载清单不一致' });
  assert.ok(!existsSync(join(root, 'active.json')));
});

test('a runtime that doesn’t work is never put in force; the earlier one stays', async () => {
  const { options, root, runtime } = open();
  const old = await runtime.ensure();
  const broken = new CdnRuntime({ ...options, verify: () => Promise.reject(new Error('it does not start')) });
  await assert.rejects(broken.ensure({ force: true }), { message: 'it does not start' });
  assert.equal(join(root, String(active(root).directory)), old);
  assert.equal(readdirSync(root).filter((name) => name.startsWith('r-')).length, 1);
});

test('what a killed installation left goes, also when nothing is left to install; files of others stay', async () => {
  const { root, runtime } = open();
  const leave = () => {
    const half = `r-${'a'.repeat(20)}-${'b'.repeat(8)}`;
    writeSmallRuntime(join(root, half), { version: '1.0.0' });
    writeFileSync(join(root, 'notes.txt'), 'mine');
    writeFileSync(join(root, `active-${crypto.randomUUID()}.tmp`), '{');
  };
  for (let times = 0; times < 2; times++) {
    leave();
    await runtime.ensure();
    assert.deepEqual(readdirSync(root).sort(), ['active.json', 'notes.txt', active(root).directory]);
  }
});

test('what was downloaded of a runtime that the feed no longer offers makes room before the next one comes', async () => {
  const { root, runtime } = open();
  const part = `${'a'.repeat(64)}.part`;
  writeFileSync(join(root, part), 'of another one');
  for (const form of ['gz', 'zst']) rmSync(join(served(), `1.0.0-${PLATFORM}.tar.${form}`));
  await assert.rejects(runtime.ensure());
  assert.deepEqual(readdirSync(root), []);
});

test('cancelled while it waits, it ends with the last error', async () => {
  const { runtime, states } = open({ retryDelaysMs: [600_000], manifestUrl: 'http://127.0.0.1:1/feed.json' });
  const installed = runtime.ensure();
  while (!states.at(-1)?.retry) await new Promise((resolve) => setTimeout(resolve, 10));
  runtime.cancel();
  await assert.rejects(installed);
  assert.equal(states.at(-1)?.status, 'failed');
});
