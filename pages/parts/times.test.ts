/*
 * Checks the short form of a time in two locales against a fixed now; all dates are built in local
 * time, so the machine's time zone doesn't matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setLocale } from '../../src/base/texts/translate.ts';
import { shortTime } from './times.ts';

/**
 * Months count from 0: this is 15 July.
 */
const now = new Date(2026, 6, 15, 18, 30);

for (const [locale, time, shown] of [
  ['en-US', new Date(2026, 6, 15, 6, 12), /^6:12\sAM$/],
  ['zh-CN', new Date(2026, 6, 15, 6, 12), /^06:12$/],
  ['en-US', new Date(2026, 6, 14, 23, 59), /^Tue$/],
  ['en-US', new Date(2026, 2, 1), /^Mar 1$/],
  ['en-US', new Date(2025, 11, 31), /^12\/31\/2025$/],
] as const) {
  test(`${time.toISOString()} in ${locale} matches ${shown}`, () => {
    setLocale(locale);
    assert.match(shortTime(time.toISOString(), now), shown);
  });
}
