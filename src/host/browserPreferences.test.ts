/*
 * Runs rememberNothingTyped on a fresh temporary profile for each stored state and compares the
 * whole preferences file afterwards, so a lost or an additional setting fails the test too.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { rememberNothingTyped } from './browserPreferences.ts';

for (const [what, stored, kept] of [
  ['a new profile', undefined, {}],
  ['a damaged one', '{"a":', {}],
  ['one in use, which keeps its other settings', '{"a":1,"autofill":{"b":2}}', { a: 1, autofill: { b: 2 } }],
] as const) {
  test(`what people type is not remembered in ${what}`, () => {
    const profile = mkdtempSync(join(tmpdir(), 'profile-'));
    const file = join(profile, 'Default', 'Preferences');
    mkdirSync(join(profile, 'Default'));
    // The undefined case writes no file, so the read inside fails and the settings start from an
    // empty object.
    if (stored) writeFileSync(file, stored);
    rememberNothingTyped(profile);
    const autofill = { ...('autofill' in kept && kept.autofill), profile_enabled: false };
    assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), { ...kept, autofill, credentials_enable_service: false });
  });
}
