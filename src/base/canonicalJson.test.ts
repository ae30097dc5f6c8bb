/*
 * Checks that nested fields are sorted while array order stays.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canonicalJson } from './canonicalJson.ts';

test('the order in which fields were set leaves no trace', () => {
  // Names compare as text, so "10" comes before "9", though JavaScript itself would list 9 first.
  const value = { b: [{ z: 1, y: undefined, 10: 'ten', 9: '"nine"' }, null], a: '中' };
  assert.equal(canonicalJson(value), '{"a":"中","b":[{"10":"ten","9":"\\"nine\\"","z":1},null]}');
});
