/*
 * Checks how many columns a text takes and where it is cut when room is short. Each shortened text
 * is measured again, since its "…" has to fit too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { clampByWidth, displayWidth } from './displayWidth.ts';

// The family is several emoji joined into one character: 2 columns, and 1 for the "!".
for (const [text, width] of [
  ['', 0],
  ['report', 6],
  ['报告 A', 6],
  ['👨‍👩‍👧!', 3],
  ['é', 1],
  ['تقرير', 5],
] as const) {
  test(`"${text}" takes ${width} columns`, () => {
    assert.equal(displayWidth(text), width);
  });
}

// With 25 columns the head gets 24, and the clause before the comma takes 20, over the 15 it
// needs.
for (const [text, width, short] of [
  ['整理报告', 8, '整理报告'],
  ['整理上个月的销售报告，然后发给王经理', 25, '整理上个月的销售报告…'],
  ['整理上个月的销售报告并发给王经理', 13, '整理上个月的…'],
  ['Prepare the quarterly statement', 20, 'Prepare the…'],
  ['Supercalifragilistic', 10, 'Supercali…'],
  ['v1.2.3 and other things', 8, 'v1.2.3…'],
] as const) {
  test(`"${text}" in ${width} columns is "${short}"`, () => {
    assert.equal(clampByWidth(text, width), short);
    assert.ok(displayWidth(clampByWidth(text, width)) <= width);
  });
}
