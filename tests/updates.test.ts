import assert from 'node:assert/strict';
import { cpSync, globSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { ABI, groupOf, keys, PRESET, publishVersion } from '../src/app/updates/testing/publishVersion.ts';
import { bridgeScript } from '../src/bridge/bundle.ts';
import type { UpdateStatus } from '../src/bridge/requests/updates.ts';
import { startApplication } from './application.ts';

const root = dirname(import.meta.dirname);
const installed = mkdtempSync(join(tmpdir(), 'installed-'));

/** As an installer lays it out: what was built, without the tools. */
async function install(): Promise<string> {
  await bridgeScript('mainWindow');
  for (const part of ['dist/app', 'dist/packages', 'dist/pages', 'dist/bridge', 'resources']) {
    cpSync(join(root, part), join(installed, part), { recursive: true });
  }
  for (const texts of globSync('{src,pages,agent}/**/texts/*.json', { cwd: root })) {
    cpSync(join(root, texts), join(installed, texts));
  }
  symlinkSync(join(root, 'node_modules'), join(installed, 'node_modules'));
  const resources = join(installed, 'resources');
  writeFileSync(join(resources, 'build-manifest.json'), JSON.stringify({ preset: PRESET, shellAbi: ABI }));
  writeFileSync(join(resources, 'hot-update-ed25519.pub'), keys.publicKey.export({ type: 'spki', format: 'pem' }));
  return join(installed, 'dist', 'app', 'start.cjs');
}

const { folder, page, restart, stop } = await startApplication({ program: await install() });
after(async () => {
  await stop();
  rmSync(installed, { recursive: true, force: true });
});

/** The code as it was built, or with another first file. */
async function publish(version: string, main?: string): Promise<void> {
  const built = join(folder, version);
  for (const part of ['app', 'packages', 'bridge']) {
    cpSync(join(root, 'dist', part), join(built, part), { recursive: true });
  }
  if (main) groupOf(built, { 'app/main.cjs': main });
  const filesIn = (where: string) =>
    globSync('**/*.{cjs,json,html,js,css,svg,woff2}', { cwd: where }).map((path) => path.replaceAll('\\', '/'));
  const pages = join(root, 'dist', 'pages');
  mkdirSync(join(folder, 'cloud', 'updates'), { recursive: true });
  await publishVersion(join(folder, 'cloud', 'updates'), {
    version,
    groups: { main: { folder: built, files: filesIn(built) }, renderer: { folder: pages, files: filesIn(pages) } },
  });
}

const status = () => page.run<UpdateStatus>(`quorvane.appUpdate.status()`);
const check = () => page.run<UpdateStatus>(`quorvane.appUpdate.check()`);

test('a new version is taken at the next start; one that can’t be loaded gives way to it at once', async () => {
  const { codeVersion: first, supported } = await status();
  assert.equal(supported, true);
  await publish('0.1.1');
  const { ready, hotError } = await check();
  assert.deepEqual([ready, hotError], [{ version: '0.1.1', kind: 'hot' }, undefined]);
  assert.equal((await status()).codeVersion, first);
  await restart();
  assert.equal((await status()).codeVersion, '0.1.1');

  await publish('0.1.2', 'throw new Error("a bad day")');
  await check();
  await restart();
  const { codeVersion, givenUp } = await status();
  assert.deepEqual([codeVersion, givenUp], ['0.1.1', '0.1.2']);
  const { versions } = JSON.parse(readFileSync(join(folder, 'data', 'hot-update', 'state.json'), 'utf8'));
  assert.deepEqual([versions['0.1.1'].confirmed, versions['0.1.2'].bad], [true, true]);
});
