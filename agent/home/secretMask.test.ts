/*
 * Checks which values the mask takes for keys and replaces inside a sentence, and which plain
 * words it leaves as they stand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { secretMask } from './secretMask.ts';

for (const [key, isHidden] of [
  ['sk-a1b2c3d4e5', true],
  ['correcthorsebatterystaplecorrect', true],
  ['kzqxvbnmwrtplsdf', true],
  ['kzqx vbnm wrtp lsdf', true],
  ['lm-studio', false],
  ['not-needed', false],
] as const) {
  test(`a file that says "${key}" ${isHidden ? 'hides it' : 'goes on saying it'}`, () => {
    assert.equal(secretMask([key])(`Start ${key} first`), `Start ${isHidden ? '***' : key} first`);
  });
}
