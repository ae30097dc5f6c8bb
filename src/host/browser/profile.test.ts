/*
 * Runs the profile helpers against real temporary folders, since their whole effect is on disk.
 * Each test lays out a fresh folder, calls the helper and compares what is left there; only the
 * version comparison works on plain strings.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { beginAnew, dropForeignLock, isNewer, rememberNothingTyped } from './profile.ts';

// With `undefined` no Preferences file is written; the cut-off JSON fails to parse and counts as
// empty settings.
for (const [what, stored, kept] of [
  ['a new profile', undefined, {}],
  ['a damaged one', '{"a":', {}],
  ['one in use, which keeps its other settings', '{"a":1,"autofill":{"b":2}}', { a: 1, autofill: { b: 2 } }],
] as const) {
  // Spreading `false` adds nothing, so only the last row expects `{ b: 2, profile_enabled: false
  // }`.
  test(`what people type is not remembered in ${what}`, () => {
    const profile = mkdtempSync(join(tmpdir(), 'profile-'));
    const file = join(profile, 'Default', 'Preferences');
    mkdirSync(join(profile, 'Default'));
    if (stored) writeFileSync(file, stored);
    rememberNothingTyped(profile);
    const autofill = { ...('autofill' in kept && kept.autofill), profile_enabled: false };
    assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), { ...kept, autofill, credentials_enable_service: false });
  });
}

// The first call finds no link and must not throw. `new-4711` begins with `new-` and stays, but
// not with `newer-`, so the hyphen matters.
test('a lock that the browser left under another name of this computer goes', () => {
  const profile = mkdtempSync(join(tmpdir(), 'profile-'));
  const lock = join(profile, 'SingletonLock');
  dropForeignLock(profile, 'new');
  symlinkSync('new-4711', lock);
  dropForeignLock(profile, 'new');
  assert.deepEqual(readdirSync(profile), ['SingletonLock']);
  dropForeignLock(profile, 'newer');
  assert.deepEqual(readdirSync(profile), []);
});

// `Default` reappears without `History` because `beginAnew` writes the preferences again.
test('a profile that begins anew keeps only our lock', () => {
  const profile = mkdtempSync(join(tmpdir(), 'profile-'));
  for (const folder of ['running', 'Default']) mkdirSync(join(profile, folder));
  writeFileSync(join(profile, 'Default', 'History'), '');
  beginAnew(profile);
  assert.deepEqual(readdirSync(profile, { recursive: true }).toSorted(), ['Default', 'Default/Preferences', 'running']);
  for (const [version, than, expected] of [
    ['157.0.1.2', '156.9.9.9', true],
    ['99.0', '156.0', false],
    ['', '156.0', false],
  ] as const) {
    // Numbers are compared, as text would put 99 above 156; an empty version gives NaN, which is
    // never greater.
    assert.equal(isNewer(version, than), expected);
  }
});
