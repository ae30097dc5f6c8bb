/*
 * Checks safeFileName with a table of raw names, then its length limits, where a cut must fall
 * between visible characters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { safeFileName } from './fileName.ts';

for (const [raw, name] of [
  ['a/b:c?.txt', 'a_b_c_.txt'],
  ['季度报告 第三版.xlsx', '季度报告 第三版.xlsx'],
  ['CON.txt', '_CON.txt'],
  ['nul', '_nul'],
  ['console', 'console'],
  ['...', 'file'],
  ['  . ', 'file'],
  [undefined, 'file'],
  ['../../etc/passwd', '.._.._etc_passwd'],
  ['name. . ', 'name'],
  ['.gitignore', '.gitignore'],
] as const) {
  test(`${JSON.stringify(raw)} becomes "${name}"`, () => {
    assert.equal(safeFileName(raw), name);
  });
}

test('long names keep their extension and whole characters', () => {
  const family = '👨‍👩‍👧';
  const name = safeFileName(`${family.repeat(30)}.docx`);
  // The extension takes 5 of 80 UTF-16 units and a family 8: nine give 77, a tenth 85.
  assert.equal(name, `${family.repeat(9)}.docx`);
  // Here bytes decide: 66 × 3 = 198, and one more would pass 200.
  assert.equal(Buffer.byteLength(safeFileName('字'.repeat(90))), 198);
});
