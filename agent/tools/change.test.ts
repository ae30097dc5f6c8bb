/*
 * Checks `diffOf` on edge cases in two ways: the diff has exactly the expected number of lines,
 * and `applyPatch` makes the new text from the old one with it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { applyPatch } from 'diff';
import { diffOf } from './change.ts';

const numbers = (from: number, to: number) => Array.from({ length: to - from }, (_, n) => `${from + n}\n`).join('');
const strangers = (name: string) => Array.from({ length: 30_000 }, (_, n) => `${name} ${n}\n`).join('');

// The number counts block headers too: the far changes give 6 + 8 = 14 lines, the strangers 1 +
// 30,000 + 30,000.
for (const [what, before, after, length] of [
  ['a new file', '', 'one\ntwo\n', 3],
  ['a new file without an end of line', '', 'one', 3],
  ['an emptied file', 'one\ntwo\n', '', 3],
  ['an end of line that was missing', 'one', 'one\n', 4],
  ['two changes far apart', numbers(0, 3000), `x\n${numbers(1, 2500)}${numbers(2501, 3000)}`, 14],
  ['two texts without a common line', strangers('old'), strangers('new'), 60_001],
] as const) {
  test(`a diff of ${what} is short, and can be applied`, () => {
    const diff = diffOf(before, after);
    assert.equal(diff.split('\n').length, length);
    assert.equal(applyPatch(before, diff), after);
  });
}
