/*
 * Plays the migration through on real temporary folders, with the rename passed in so that its
 * failures can be chosen. Each test looks at the folder returned and at what is left on disk.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { migrateLegacyRuntimeRoot } from './oldFolder.ts';

function folders(...filled: readonly string[]) {
  // The new folder lies below `deep`, which doesn't exist unless 'new' is asked for, so the
  // migration has to create the parent.
  const root = mkdtempSync(join(tmpdir(), 'runtimes-'));
  const [legacy, next] = [join(root, 'old'), join(root, 'deep', 'new')];
  for (const folder of [legacy, next].filter((_, at) => filled.includes(['old', 'new'][at] ?? ''))) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'active.json'), folder);
  }
  return { legacy, next };
}

/**
 * Fails only for the old folder, with the given code, as another disk or a lock would.
 */
const refusing = (code: string) => (from: string, to: string) => {
  if (from.endsWith('old')) throw Object.assign(new Error(code), { code });
  renameSync(from, to);
};

for (const [what, rename] of [
  ['by a rename', renameSync],
  ['by a copy when it lies on another disk', refusing('EXDEV')],
] as const) {
  test(`the old folder moves ${what}`, () => {
    const { legacy, next } = folders('old');
    assert.equal(migrateLegacyRuntimeRoot(legacy, next, silentLog, rename as typeof renameSync), next);
    assert.deepEqual([readdirSync(next), existsSync(legacy)], [['active.json'], false]);
  });
}

test('a copy that was cut off doesn’t cost the only whole runtime', () => {
  const { legacy, next } = folders('old');
  // Had the leftover been copied into, `half` would show up beside `active.json` in the result.
  mkdirSync(`${next}.copy`, { recursive: true });
  writeFileSync(join(`${next}.copy`, 'half'), '');
  migrateLegacyRuntimeRoot(legacy, next, silentLog, refusing('EXDEV') as typeof renameSync);
  assert.deepEqual(readdirSync(next), ['active.json']);
});

test('a folder that can’t be moved serves once more', () => {
  const { legacy, next } = folders('old');
  // Only EXDEV leads to a copy; with EPERM the old folder stays untouched and is returned.
  assert.equal(migrateLegacyRuntimeRoot(legacy, next, silentLog, refusing('EPERM') as typeof renameSync), legacy);
  assert.ok(existsSync(join(legacy, 'active.json')));
});

test('where a new one is in use, the old one goes', () => {
  // Both are filled, so nothing is moved and only the old one is deleted.
  const { legacy, next } = folders('old', 'new');
  assert.equal(migrateLegacyRuntimeRoot(legacy, next, silentLog), next);
  assert.equal(existsSync(legacy), false);
});
