import assert from 'node:assert/strict';
import { test } from 'node:test';
import { diffOf } from './change.ts';

for (const [what, before, after, lines] of [
  ['a new file', '', 'one\ntwo\n', ['+one', '+two']],
  ['a new file without an end of line', '', 'one', ['+one']],
  ['a changed line', 'one\ntwo\n', 'one\n2\n', [' one', '-two', '+2']],
  ['an end of line that was missing', 'one', 'one\n', [' one', '+']],
] as const) {
  test(`shows ${what}`, () => assert.deepEqual(diffOf(before, after).split('\n').slice(1), lines));
}
