/*
 * Publishes a series of code versions to a running application and checks which one it uses
 * afterwards. Good versions are taken, while those that can't load or stay blank are given up for
 * the last good one. The tests share one installation and its record of versions, so their order
 * matters: 0.1.1 from the first test is what the later ones fall back to.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { UpdateStatus } from '../src/bridge/requests/updates.ts';
import { startApplication } from './application.ts';
import { layOutInstallation } from './installed.ts';
import { acceptNewCode, publishCode } from './publishedCode.ts';
import { until } from './until.ts';

/**
 * The program gets a folder of its own, apart from the application's data, and is prepared to
 * accept the published code before it starts.
 */
const installed = mkdtempSync(join(tmpdir(), 'installed-'));
const program = await layOutInstallation(installed);
acceptNewCode(installed);

const { folder, page, pid, restart, stop } = await startApplication({ program });
after(async () => {
  await stop();
  rmSync(installed, { recursive: true, force: true, maxRetries: 10 });
});

const ownEngines = { 'engine-manifest.json': '{ "ruzurida": { "include": true } }' };
/**
 * The changes are spread last, so a test can replace the manifests as well as add files.
 */
const publish = (version: string, changes: Parameters<typeof publishCode>[2] = {}) =>
  publishCode(join(folder, 'cloud'), version, { manifests: ownEngines, ...changes });

const healthFile = () => JSON.parse(readFileSync(join(folder, 'data', 'hot-update', 'state.json'), 'utf8'));
const status = () => page.run<UpdateStatus>(`quorvane.appUpdate.status()`);
const check = () => page.run<UpdateStatus>(`quorvane.appUpdate.check()`);

test('a new version is taken at the next start; one that can’t be loaded gives way to it at once', async () => {
  const { codeVersion: first, supported } = await status();
  assert.equal(supported, true);
  await publish('0.1.1');
  const { ready, hotError } = await check();
  assert.deepEqual([ready, hotError], [{ version: '0.1.1', kind: 'hot' }, undefined]);
  // A version that is ready isn't in use yet. The code changes with the restart.
  assert.equal((await status()).codeVersion, first);
  const misses = () =>
    page.run(`quorvane.getVendorHealth().then(({ components }) =>
      components.find(({ id }) => id === 'ruzurida_cli').status === 'missing')`);
  // False with the first version's manifest and true with the published one, so the answer shows
  // whose manifest is read.
  assert.equal(await misses(), false);
  await restart();
  assert.equal((await status()).codeVersion, '0.1.1');
  assert.equal(await misses(), true, 'the new version’s own manifest counts');

  // Throws as soon as it is loaded. A single restart has to be enough to end up on 0.1.1 again.
  await publish('0.1.2', { main: { 'app/main.cjs': 'throw new Error("a bad day")' } });
  await check();
  await restart();
  const { codeVersion, givenUp } = await status();
  assert.deepEqual([codeVersion, givenUp], ['0.1.1', '0.1.2']);
  // A version is confirmed some time after its start, so the file is polled. The `&&` hands back
  // the whole record once that has happened.
  const { versions } = await until(() => healthFile().versions['0.1.1'].confirmed && healthFile());
  assert.deepEqual([versions['0.1.1'].confirmed, versions['0.1.2'].bad], [true, true]);
});

test('a version whose window stays blank gives way to the last good one', async () => {
  // The page loads without an error but shows nothing, so the fault can't be noticed while the
  // code is loaded.
  await publish('0.1.3', { renderer: { 'index.html': '<div id="app"></div>' } });
  await check();
  await restart();
  // Unlike code that throws, this version is still in use after its first start. It is given up at
  // the restart that follows the recorded crash.
  assert.equal((await status()).codeVersion, '0.1.3');
  await until(() => healthFile().run.crashed);
  await restart();
  // Falls back to 0.1.1 and not to 0.1.2, which is marked as bad.
  assert.deepEqual(await status().then(({ codeVersion, givenUp }) => [codeVersion, givenUp]), ['0.1.1', '0.1.3']);
});

test('new pages are used at once, while the application goes on; from blank ones it goes back', async () => {
  await publish('0.1.4', { renderer: { 'index.html': '<div id="app"></div>' } });
  assert.deepEqual((await check()).ready, { version: '0.1.4', kind: 'pages' });
  // Compared at the end of both page changes: the same process id proves that the application
  // never restarted for them.
  const before = pid();
  // The page that asks may be gone before it hears the answer.
  await page.run(`void quorvane.appUpdate.apply()`);
  await until(async () => (await status()).givenUp === '0.1.4');
  // The old pages must be back on the screen, not just named in the status.
  await until(() => page.run(`document.querySelector('#app').childElementCount > 0`));
  assert.equal((await status()).codeVersion, '0.1.1');

  // Takes the real page and adds a mark to it, so the new pages work and can still be told from
  // the old ones.
  const index = readFileSync(join(folder, 'cloud', 'built', 'renderer', 'index.html'), 'utf8');
  await publish('0.1.5', { renderer: { 'index.html': index.replace('<head>', '<head><meta name="newer">') } });
  await check();
  await page.run(`void quorvane.appUpdate.apply()`);
  await until(() => page.run(`document.querySelector('meta[name=newer]') !== null`));
  const { codeVersion, ready } = await check();
  // With 0.1.5 in use, a further check has nothing left to offer.
  assert.deepEqual([codeVersion, ready, pid()], ['0.1.5', undefined, before]);
  await restart();
  assert.equal((await status()).codeVersion, '0.1.5');
});
