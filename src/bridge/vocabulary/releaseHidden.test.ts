/*
 * Checks page paths and settings links against the hidden features, one named test for each row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isReleaseHiddenPath, isReleaseHiddenSettingsLink, RELEASE_HIDDEN } from './releaseHidden.ts';

/**
 * RELEASE_HIDDEN is frozen, so the flag is switched on in a copy.
 */
const withStudioHidden = { ...RELEASE_HIDDEN, mirawen: true };

// Rows without flags pass undefined, which selects the default flags.
for (const [path, isHidden, flags] of [
  ['/outbound-call', true],
  ['/outbound-call/campaigns', true],
  ['/outbound-calls', false],
  ['/solution-studio', false],
  ['/solution-studio/x', true, withStudioHidden],
  ['/solution-studio-x', false, withStudioHidden],
  ['', false],
  [undefined, false],
] as const) {
  test(`the page ${path} is ${isHidden ? 'hidden' : 'shown'}`, () =>
    assert.equal(isReleaseHiddenPath(path, flags), isHidden));
}

// The %20 decodes to a leading space, which is trimmed; the path and the letter case must match
// exactly.
for (const [link, isHidden] of [
  ['/settings?section=company', true],
  ['/settings?tab=1&section=company', true],
  ['/settings?section=%20company', true],
  ['/settings/?section=company', false],
  ['/settings?section=Company', false],
  ['/settings', false],
  [7, false],
] as const) {
  test(`the link ${link} leads to a ${isHidden ? 'hidden' : 'shown'} section`, () =>
    assert.equal(isReleaseHiddenSettingsLink(link), isHidden));
}
