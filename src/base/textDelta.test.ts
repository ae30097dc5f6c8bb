/*
 * Sends texts through `textDelta` and back through `applyTextDelta`, which must restore the new
 * text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { applyTextDelta, textDelta } from './textDelta.ts';

for (const [before, after] of [
  ['', 'a'],
  ['Hel', 'Hello'],
  ['Hello', 'Help'],
  ['long', ''],
  ['a😀', 'a😁b'],
  ['same', 'same'],
] as const) {
  test(`"${before}" becomes "${after}"`, () => {
    const delta = textDelta(before, after);
    assert.equal(applyTextDelta(before, delta), after);
    // Both emoji begin with the same surrogate, so the common start of 2 units is taken back to 1
    // and the delta carries the whole "😁b".
    assert.ok(delta.text.isWellFormed());
  });
}

test('a change to a text that is not there is left out', () => {
  assert.equal(applyTextDelta('Hel', { offset: 5, text: '!' }), 'Hel');
});
