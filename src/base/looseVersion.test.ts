/*
 * Runs each pair of versions through the comparison both ways round and looks only at the sign of
 * what comes back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compareLooseVersion } from './looseVersion.ts';

for (const [one, other, order] of [
  ['1.2', '1.2.0', 0],
  ['1.10', '1.9', 1],
  ['1.2-beta', '1.2', 1],
  ['1.2+5', '1.2-6', -1],
  [undefined, '0', -1],
] as const) {
  test(`${one} against ${other} gives ${order}`, () => {
    assert.equal(Math.sign(compareLooseVersion(one, other)), order);
    // A plain `-order` would give -0 for equal versions, which strict equality tells apart from 0.
    assert.equal(Math.sign(compareLooseVersion(other, one)), order === 0 ? 0 : -order);
  });
}
