/*
 * Checks the three kinds of answer from scheduleToCron: an expression, an empty string for a
 * rhythm that cron can't say, and undefined for text that is no schedule.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { scheduleToCron } from './schedule.ts';

// Includes the limits: 2 minutes are raised to 5, 25:70 is cut to 23:59, and 20 times a day become
// 13 hourly runs from 9 to 21.
for (const [schedule, cron] of [
  ['每30分钟', '*/30 * * * *'],
  ['每2分钟', '*/5 * * * *'],
  ['every 15 min', '*/15 * * * *'],
  ['hourly', '0 * * * *'],
  ['每 6 小时', '0 */6 * * *'],
  ['每天', '0 9 * * *'],
  ['每天 18:30', '30 18 * * *'],
  ['每天 25:70', '59 23 * * *'],
  ['每天下午3点', '0 15 * * *'],
  ['daily at 3 pm', '0 15 * * *'],
  ['每天3次', '0 9,15,21 * * *'],
  ['每天20次', '0 9,10,11,12,13,14,15,16,17,18,19,20,21 * * *'],
  ['每天9点和18点', '0 9,18 * * *'],
  ['工作日早上九点半', '30 9 * * 1-5'],
  ['每周五 10点', '0 10 * * 5'],
  ['每周日', '0 9 * * 0'],
  ['每周一、三', '0 9 * * 1,3'],
  ['每周一至周五 8:30', '30 8 * * 1-5'],
  ['weekly', '0 9 * * 1'],
  ['Mondays and Thursdays, 14:00', '0 14 * * 1,4'],
  ['每月 8:00', '0 8 1 * *'],
  ['每月15日', '0 9 15 * *'],
  ['monthly on the 15th', '0 9 15 * *'],
] as const) {
  test(`${schedule} runs at ${cron}`, () => assert.equal(scheduleToCron(schedule), cron));
}

test('what comes again in another rhythm is a schedule that no cron expression says', () => {
  for (const schedule of [
    '每90分钟',
    '每45分钟',
    '每两周',
    'every other week',
    '每季度',
    '每天9:00和18:30',
    '每月最后一天',
  ])
    assert.equal(scheduleToCron(schedule), '', schedule);
  // "Monday" alone names one day and says nothing of coming again.
  for (const other of ['当客户发来邮件', '3月5日前', 'Monday', ''])
    assert.equal(scheduleToCron(other), undefined, other);
});
