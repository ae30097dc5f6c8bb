/*
 * Checks that `numeralValue` reads numerals with units or digit by digit, and rejects other texts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { numeralValue } from './numerals.ts';

// In "一百零五" the unit adds 100 and the digits after it 5; "1百" mixes both ways of writing.
for (const [numeral, value] of [
  ['05', 5],
  ['十', 10],
  ['十二', 12],
  ['二十', 20],
  ['一百零五', 105],
  ['一〇五', 105],
  ['一千零十', 1010],
  ['两千', 2000],
  ['零', 0],
  ['1百', undefined],
  ['半', undefined],
  [' ', undefined],
] as const) {
  test(`"${numeral}" is ${value ?? 'no number'}`, () => assert.equal(numeralValue(numeral), value));
}
