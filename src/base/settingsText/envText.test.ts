/*
 * Runs the editor of variables over whole texts, comparing line ends and blank lines too. An
 * expected undefined means that nothing needs writing, unlike the empty text left when the last
 * variable goes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type EnvPatch, patchEnvText } from './envText.ts';

/**
 * Removal comes first: with A both removed and set, its old line goes and A=3 is added at the end.
 */
const cases: readonly [what: string, text: string, patch: EnvPatch, expected: string | undefined][] = [
  ['a first variable', '', { set: { A: '1' } }, 'A=1\n'],
  ['every line of a name', '# keys\nexport A=1\nB=2\n A = 3', { set: { A: 'x' } }, '# keys\nA=x\nB=2\nA=x\n'],
  ['a line break in a value', 'A=1\n', { set: { A: 'a\r\nb' } }, 'A=ab\n'],
  ['a cleared value', 'A=1\n\n\n', { set: { A: undefined, B: '2' } }, 'A=\nB=2\n'],
  ['Windows line ends', 'A=1\r\n# b\r\n', { set: { C: '3' } }, 'A=1\r\n# b\r\nC=3\r\n'],
  ['a name removed and set anew', 'A=1\nB=2\n', { set: { A: '3' }, remove: ['A'] }, 'B=2\nA=3\n'],
  ['the last variable removed', 'A=1\n', { remove: ['A'] }, ''],
  ['nothing to do', 'A=1\n#A=2\n\n', { set: { A: '1' }, remove: ['B'] }, undefined],
];

for (const [what, text, patch, expected] of cases) {
  test(`changes variables: ${what}`, () => {
    assert.equal(patchEnvText(text, patch), expected);
  });
}
