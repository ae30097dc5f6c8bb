/*
 * Writes each kind of manifest into a temporary directory and checks what `validateBuildManifest`
 * makes of it. A damaged file stops only a packaged build.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { validateBuildManifest } from './buildManifest.ts';
import { silentLog } from './log/log.ts';

// The last column is the expected region or, for a packaged build that must not start, the error
// code. An unknown region still gives a manifest, only without a region.
for (const [what, content, isPackaged, outcome] of [
  ['a region', '{"region":"intl"}', true, 'intl'],
  ['an unknown region', '{"region":"eu"}', true, undefined],
  ['no manifest', undefined, true, undefined],
  ['a damaged one in a development run', '{', false, undefined],
  ['a damaged one in a packaged build', '{', true, 'BUILD_MANIFEST_INVALID'],
] as const) {
  test(`${what}: ${outcome ?? 'starts without a region'}`, () => {
    const resourcesPath = mkdtempSync(join(tmpdir(), 'manifest-'));
    // No content means no file.
    if (content) writeFileSync(join(resourcesPath, 'build-manifest.json'), content);
    const check = () => validateBuildManifest({ resourcesPath, isPackaged, log: silentLog });
    if (outcome === 'BUILD_MANIFEST_INVALID') assert.throws(check, { code: outcome });
    else assert.equal(check()?.region, outcome);
  });
}
