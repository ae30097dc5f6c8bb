/*
 * Checks how configuration files in project folders are read, merged and cached, using real files
 * in temporary folders. One test goes through ProjectConfigs with a clock set by hand, to see
 * layers merged and an answer reused. The others call the reader or the parser of a single file
 * directly, where a problem has to come back as an issue and not as an exception.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { ProjectConfigs, parseProjectConfigLayer, readLayer } from './projectConfig.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'project-'));
function write(folder: string, config: unknown) {
  const path = join(folder, '.quorvane/config.json');
  mkdirSync(dirname(path), { recursive: true });
  // A string is written as it stands, so that a test can store broken JSON such as a lone brace.
  writeFileSync(path, typeof config === 'string' ? config : JSON.stringify(config));
  return path;
}

test('the deeper file goes first, and hooks add up', () => {
  const root = newFolder();
  const folder = join(root, 'app');
  mkdirSync(join(root, '.git'));
  mkdirSync(folder);
  const outer = write(root, { mode: 'craft', model: 'm', hooks: [1, 2] });
  const inner = write(folder, { permission_mode: 'plan', hooks: [3], thinking: 'loud' });
  let time = 0;
  const configs = new ProjectConfigs({ homeDir: '/nowhere', now: () => time });
  const config = configs.readProjectConfig(folder);
  assert.deepEqual(
    [config?.permissionMode, config?.model, config?.hooksCount, config?.sources, config?.issues],
    ['plan', 'm', 3, { permissionMode: inner, model: outer }, [`${inner}: thinking:loud`]],
  );
  // The clock still says 0, so the cached object itself comes back although the file is gone. At
  // 60,000 ms the 5000 ms are over, and only the outer file with "craft" is found.
  rmSync(inner);
  assert.equal(configs.readProjectConfig(folder), config);
  time = 60_000;
  assert.equal(configs.readProjectConfig(folder)?.permissionMode, 'craft');
});

for (const [config, issues] of [
  // Whoever wrote a project's files must not decide that everything runs unasked.
  [{ permissionMode: 'expert' }, ['permissionMode:expert']],
  [{ model: 'x'.repeat(201), hooks: {} }, ['model', 'hooks']],
  [[], ['not-an-object']],
  ['{', ['invalid-json']],
  [`"${'x'.repeat(70_000)}"`, ['too-large']],
] as const) {
  test(`the file ${JSON.stringify(config).slice(0, 40)} says nothing but its problem`, () => {
    const folder = newFolder();
    const path = write(folder, config);
    // The strict comparison also fails on leftover keys, so a refused value may not stay behind as
    // undefined. The large case has 70,002 bytes against a limit of 65,536.
    assert.deepEqual(readLayer(folder), { path, issues });
  });
}

test('a link that leads out of the folder is not followed', () => {
  const folder = newFolder();
  // The folder is linked, not the file: config.json is an ordinary file whose real path lies in
  // another temporary folder.
  symlinkSync(dirname(write(newFolder(), { mode: 'plan' })), join(folder, '.quorvane'));
  assert.deepEqual(readLayer(folder)?.issues, ['symlink-outside']);
  assert.equal(readLayer(newFolder()), undefined);
  assert.deepEqual(parseProjectConfigLayer({ other: 1 }, 'x'), { path: 'x', issues: [] });
});
