/*
 * Checks the path search against real files in a fresh temporary folder, since the search asks the
 * file system for execute rights. The entries are made as the module loads, before either group of
 * tests runs.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { findOnPath } from './programOnPath.ts';

const folder = mkdtempSync(join(tmpdir(), 'path-'));
for (const name of ['tool', 'tool.CMD', 'other.exe']) {
  writeFileSync(join(folder, name), '');
  chmodSync(join(folder, name), 0o755);
}
writeFileSync(join(folder, 'notes'), '');
chmodSync(join(folder, 'notes'), 0o644);
mkdirSync(join(folder, 'folder'));

const skip = process.platform === 'win32';

for (const [name, found] of [
  ['tool', 'tool'],
  ['notes', undefined],
  ['folder', undefined],
  ['missing', undefined],
] as const) {
  test(`finds ${found ?? 'nothing'} for "${name}"`, { skip }, () => {
    assert.equal(findOnPath(name, { PATH: `/none:${folder}` }), found ? join(folder, found) : null);
  });
}

for (const [name, found] of [
  ['tool', 'tool.CMD'],
  ['other.exe', 'other.exe'],
] as const) {
  test(`on Windows finds ${found} for "${name}", however the variable is written`, { skip }, () => {
    // Windows rules split at ";" and join with backslashes, so "." stands for the folder and bare
    // names come back. For "tool" .COM, .EXE and .BAT miss before .CMD.
    process.chdir(folder);
    assert.equal(findOnPath(name, { Path: 'C:\\none;.' }, 'win32'), found);
  });
}
