/*
 * Checks which folder is chosen when the preferred one can be written, is blocked, doesn't answer
 * or has no usable substitute. Each test builds its own root over a fresh temporary home, since a
 * root keeps its first answer. The first two tests probe the real disk. The other two pass their
 * own `probe` and therefore go through `prime`, because `resolve` looks synchronously and doesn't
 * use it.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../log/log.ts';
import { createDocumentsRoot, type DocumentsRootOptions } from './documents.ts';

function documents(overrides: Partial<DocumentsRootOptions> = {}) {
  const home = mkdtempSync(join(tmpdir(), 'home-'));
  const documentsDir = join(home, 'Documents');
  const options = { documentsDir, homeDir: home, dataDir: join(home, 'data'), folderName: 'Quorvane', log: silentLog };
  return { home, documentsDir, root: createDocumentsRoot({ ...options, ...overrides }) };
}

test('the folder among the documents is made and left empty', async () => {
  const { documentsDir, root } = documents();
  const dir = join(documentsDir, 'Quorvane');
  assert.deepEqual(await root.prime(), { dir, preferred: dir, fallback: false });
  assert.deepEqual(readdirSync(dir), []);
  assert.equal(root.documentsPath('a', 'b'), join(dir, 'a', 'b'));
});

test('a blocked documents folder is replaced for the whole run, with a warning', async () => {
  const warnings: string[] = [];
  const { home, documentsDir, root } = documents({ log: { warn: (_source, message) => warnings.push(message) } });
  // A file can't hold folders, so the preferred path beneath it fails with ENOTDIR without any
  // change to access rights.
  writeFileSync(documentsDir, 'a file in its place');
  const { dir, fallback, reason } = root.resolve();
  assert.deepEqual([dir, fallback, reason], [join(home, 'Quorvane'), true, 'ENOTDIR']);
  // `prime` still probes, but `resolve` has settled the answer already: `settle` hands it back
  // before it reaches the warning, which keeps the count below at 1.
  assert.equal((await root.prime()).dir, dir);
  assert.equal(warnings.length, 1);
});

test('a documents folder that does not answer is given up after a while', async () => {
  // The preferred folder gets a promise that never ends, so only the 5 ms timer can win the race;
  // the fallback in the home folder answers at once.
  const probe = (folder: string) =>
    folder.includes('Documents') ? new Promise<string>(() => {}) : Promise.resolve(undefined);
  const { home, root } = documents({ probe, primeTimeoutMs: 5 });
  const { dir, reason } = await root.prime();
  assert.deepEqual([dir, reason], [join(home, 'Quorvane'), 'timeout']);
});

test('when nothing can be written, the usual folder stays the place', async () => {
  const { documentsDir, root } = documents({ probe: async () => 'EPERM' });
  const { dir, fallback, reason } = await root.prime();
  // `fallback` is false although there is a reason: with no usable folder `dir` stays `preferred`.
  assert.deepEqual([dir, fallback, reason], [join(documentsDir, 'Quorvane'), false, 'EPERM']);
});
