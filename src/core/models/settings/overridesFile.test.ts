/*
 * Checks saves against real files, each test in a new temporary folder, so that no state passes
 * between them. A test prepares the disk, calls `saveOverridesFile`, then reads the file or folder
 * back. They cover what a save keeps, replaces and drops, and what becomes of a file that can't be
 * parsed or read.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { saveOverridesFile } from './overridesFile.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'overrides-'));
const contentOf = (path: string) => JSON.parse(readFileSync(path, 'utf8'));

test('a save replaces what it manages and leaves everything else alone', () => {
  const path = join(emptyFolder(), 'settings.json');
  const old = '{"theme":"dark","locale":"ar","mine":1,"constructor":2,"brain":{"profiles":{"old":{}},"trial":3}}';
  // With the byte-order mark left in, `JSON.parse` would throw and the state would be `corrupt`
  // instead of `ok`.
  writeFileSync(path, `\uFEFF${old}`);
  const report = saveOverridesFile(path, { theme: 'light', brain: { profiles: { a: {} } } }, [
    'brain',
    'theme',
    'locale',
  ]);
  // `locale` is managed but missing from the new settings, so it goes; `mine` isn't managed, so it
  // stays. Inside `brain`, `profiles` is replaced whole and loses `old`, while `trial` survives.
  assert.deepEqual(contentOf(path), { mine: 1, theme: 'light', brain: { trial: 3, profiles: { a: {} } } });
  assert.deepEqual(report, {
    written: true,
    existingState: 'ok',
    preservedKeys: ['mine'],
    preservedBrainKeys: ['trial'],
    skippedKeys: ['constructor'],
  });
});

test('a save of one setting keeps the brain whole', () => {
  const path = join(emptyFolder(), 'settings.json');
  writeFileSync(path, '{"brain":{"profiles":{"a":{"model":"m"}}},"masking":false}');
  // `brain` isn't among the managed keys here, so it passes through whole, its profiles included.
  saveOverridesFile(path, { masking: true }, ['masking']);
  assert.deepEqual(contentOf(path), { brain: { profiles: { a: { model: 'm' } } }, masking: true });
});

// The first is broken JSON, the second valid JSON that holds no record.
for (const damaged of ['{"theme":', '["theme"]']) {
  test(`a file that holds ${damaged} is set aside before the new one is written`, () => {
    const folder = emptyFolder();
    const path = join(folder, 'settings.json');
    writeFileSync(path, damaged);
    const { existingState, backupPath = '' } = saveOverridesFile(path, { theme: 'light' }, ['theme']);
    assert.equal(existingState, 'corrupt');
    assert.equal(readFileSync(backupPath, 'utf8'), damaged);
    assert.deepEqual(contentOf(path), { theme: 'light' });
  });
}

test('a file that can not be read now stays where it is, and the save fails', () => {
  const folder = emptyFolder();
  // Reading a folder fails with a code other than `ENOENT`, which counts as unreadable for now,
  // not as damaged.
  mkdirSync(join(folder, 'settings.json'));
  assert.throws(() => saveOverridesFile(join(folder, 'settings.json'), { theme: 'light' }, ['theme']));
  assert.deepEqual(readdirSync(folder), ['settings.json']);
});

test('a save that fails leaves no file behind', () => {
  const folder = emptyFolder();
  mkdirSync(join(folder, 'settings.json.tmp'));
  assert.throws(() => saveOverridesFile(join(folder, 'settings.json'), { theme: 'light' }, ['theme']));
  assert.equal(existsSync(join(folder, 'settings.json')), false);
  // The folder made above may remain, but nothing may join it.
  assert.equal(readdirSync(folder).length <= 1, true);
});
