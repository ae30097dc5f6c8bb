/*
 * Checks how versions rank and which ones count as an update, using one rising list and a few
 * refused texts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isNewerVersionInReleaseLine, isStrictlyNewerVersion } from './version.ts';

const rising = [
  '1.2.2',
  '1.2.3-1',
  '1.2.3-alpha',
  '1.2.3-alpha.1',
  '1.2.3-rc.9',
  '1.2.3-rc.10',
  'v1.2.3',
  '1.10.0',
  '2.0.0',
];

// Filtering the whole list also proves that no later version passes as older. "1.2.3-rc.10" must
// find exactly the five before it, "rc.9" among them, so 9 and 10 compare as numbers.
test('each version is newer than all before it, and never than itself', () => {
  for (const [at, version] of rising.entries()) {
    const older = rising.filter((other) => isStrictlyNewerVersion(version, other));
    assert.deepEqual(older, rising.slice(0, at));
  }
  assert.equal(isStrictlyNewerVersion('1.2.3+build.5', '1.2.3'), false);
});

test('another major version and what isn’t a version are no updates', () => {
  assert.equal(isNewerVersionInReleaseLine('1.10.0', '1.9.9'), true);
  for (const remote of ['2.0.0', '1.10', '01.10.0', '1.10.0 beta', '../x', '']) {
    assert.equal(isNewerVersionInReleaseLine(remote, '1.9.9'), false, remote);
  }
});
