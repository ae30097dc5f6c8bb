import assert from 'node:assert/strict';
import { cpSync, globSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { ABI, groupOf, keys, PRESET, publishVersion } from '../src/app/updates/testing/publishVersion.ts';
import type { UpdateStatus } from '../src/bridge/requests/updates.ts';
import { startApplication } from './application.ts';
import { layOutInstallation } from './installed.ts';
import { until } from './until.ts';

const root = dirname(import.meta.dirname);
const installed = mkdtempSync(join(tmpdir(), 'installed-'));

async function install(): Promise<string> {
  const program = await layOutInstallation(installed);
  const resources = join(installed, 'resources');
  writeFileSync(join(resources, 'build-manifest.json'), JSON.stringify({ preset: PRESET, shellAbi: ABI }));
  writeFileSync(join(resources, 'hot-update-ed25519.pub'), keys.publicKey.export({ type: 'spki', format: 'pem' }));
  return program;
}

const { folder, page, pid, restart, stop } = await startApplication({ program: await install() });
after(async () => {
  await stop();
  rmSync(installed, { recursive: true, force: true });
});

const built = {
  main: join(folder, 'built', 'main'),
  renderer: join(folder, 'built', 'renderer'),
  manifests: join(folder, 'built', 'manifests'),
};
for (const part of ['app', 'packages', 'bridge']) {
  cpSync(join(root, 'dist', part), join(built.main, part), { recursive: true });
}
cpSync(join(root, 'dist', 'pages'), built.renderer, { recursive: true });
groupOf(built.manifests, { 'engine-manifest.json': '{ "ruzurida": { "include": false } }' });

/** The code as it was built, but for these files. */
async function publish(version: string, changes: Partial<Record<keyof typeof built, Record<string, string>>> = {}) {
  const groupWith = (group: keyof typeof built) => {
    const changed = join(folder, version, group);
    cpSync(built[group], changed, { recursive: true });
    groupOf(changed, changes[group] ?? {});
    const files = globSync('**/*.{cjs,json,html,js,css,svg,woff2}', { cwd: changed });
    return { folder: changed, files: files.map((path) => path.replaceAll('\\', '/')) };
  };
  await publishVersion(join(folder, 'cloud', 'updates'), {
    version,
    groups: { main: groupWith('main'), renderer: groupWith('renderer'), manifests: groupWith('manifests') },
  });
}

const healthFile = () => JSON.parse(readFileSync(join(folder, 'data', 'hot-update', 'state.json'), 'utf8'));
const status = () => page.run<UpdateStatus>(`quorvane.appUpdate.status()`);
const check = () => page.run<UpdateStatus>(`quorvane.appUpdate.check()`);

test('a new version is taken at the next start; one that can’t be loaded gives way to it at once', async () => {
  const { codeVersion: first, supported } = await status();
  assert.equal(supported, true);
  await publish('0.1.1');
  const { ready, hotError } = await check();
  assert.deepEqual([ready, hotError], [{ version: '0.1.1', kind: 'hot' }, undefined]);
  assert.equal((await status()).codeVersion, first);
  const isRuzuRidaLeftOut = () =>
    page.run(`quorvane.getVendorHealth().then(({ components }) =>
      components.find(({ id }) => id === 'ruzurida_cli').status === 'ok')`);
  assert.equal(await isRuzuRidaLeftOut(), false);
  await restart();
  assert.equal((await status()).codeVersion, '0.1.1');
  assert.equal(await isRuzuRidaLeftOut(), true, 'the new version’s own manifest counts');

  await publish('0.1.2', { main: { 'app/main.cjs': 'throw new Error("a bad day")' } });
  await check();
  await restart();
  const { codeVersion, givenUp } = await status();
  assert.deepEqual([codeVersion, givenUp], ['0.1.1', '0.1.2']);
  const { versions } = await until(() => healthFile().versions['0.1.1'].confirmed && healthFile());
  assert.deepEqual([versions['0.1.1'].confirmed, versions['0.1.2'].bad], [true, true]);
});

test('a version whose window stays blank gives way to the last good one', async () => {
  await publish('0.1.3', { renderer: { 'index.html': '<div id="app"></div>' } });
  await check();
  await restart();
  assert.equal((await status()).codeVersion, '0.1.3');
  await until(() => healthFile().run.crashed);
  await restart();
  assert.deepEqual(await status().then(({ codeVersion, givenUp }) => [codeVersion, givenUp]), ['0.1.1', '0.1.3']);
});

test('new pages are used at once, while the application goes on', async () => {
  const index = readFileSync(join(built.renderer, 'index.html'), 'utf8');
  await publish('0.1.4', { renderer: { 'index.html': index.replace('<head>', '<head><meta name="newer">') } });
  assert.deepEqual((await check()).ready, { version: '0.1.4', kind: 'pages' });
  const before = pid();
  // The page that asks may be gone before it hears the answer.
  await page.run(`void quorvane.appUpdate.apply()`);
  await until(() => page.run(`document.querySelector('meta[name=newer]') !== null`));
  const { codeVersion, ready } = await check();
  assert.deepEqual([codeVersion, ready, pid()], ['0.1.4', undefined, before]);
  await restart();
  assert.equal((await status()).codeVersion, '0.1.4');
});
