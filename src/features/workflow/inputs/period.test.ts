/*
 * Runs `extractPeriod` over a table of texts with the clock held at one day, so that years left
 * out are always inferred alike. The cases cover written and inferred years, labels that win over
 * earlier dates, and dates in paths, addresses or attachments that must not count.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { attachmentHeading } from '../../../base/documents/attachedText.ts';
import { extractPeriod } from './period.ts';

/**
 * Months count from 0, so this is 20 May 2025. December is therefore taken from 2024, March from
 * 2025.
 */
const now = new Date(2025, 4, 20);

for (const [text, period] of [
  ['2024年3月的报表', '2024-03'],
  ['2024 Q2', '2024-Q2'],
  ['2024年第二季度', '2024-Q2'],
  ['截至2024-03-15', '2024-03'],
  ['整理3月和4月的账', '2025-03'],
  ['整理12月的账', '2024-12'],
  ['看Q2数据', '2025-Q2'],
  ['第四季度总结', '2024-Q4'],
  ['对比2024年3月，所属期：2024年5月', '2024-05'],
  ['2024年3月毛利率35.25%', '2024-03'],
  ['版本 2024.03', undefined],
  ['每3个月一次，13月', undefined],
  ['打开 /data/2024-03/a.csv、D:\\2024-04\\b.csv 和 2024年5月.xlsx，见 https://a.example/2024-06', undefined],
  [`看附件\n${attachmentHeading('a.csv')}\n2024-03`, undefined],
  ['A'.repeat(200_000), undefined],
  [`2024${' '.repeat(200_000)}x`, undefined],
] as const) {
  test(`the period of "${text.slice(0, 40)}" is ${period}`, () => assert.equal(extractPeriod(text, { now }), period));
}

test('only months count where a date is wanted', () => {
  // The quarter comes first in the text but is passed over.
  assert.equal(extractPeriod('2024年第二季度，2024年5月', { now, dateOnly: true }), '2024-05');
});
