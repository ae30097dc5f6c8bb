import assert from 'node:assert/strict';
import { test } from 'node:test';
import { chineseNumberToInt, normalizeNumerals } from './numerals.ts';
import { parseReminderNaturalLanguage } from './oneTime.ts';
import { parseCronNaturalLanguage } from './repeating.ts';

const now = new Date(2026, 4, 6, 9).getTime();
const at = (day: number, hour: number, minute = 0) => new Date(2026, 4, day, hour, minute).getTime();

test('numerals, half hours and weekdays get one form', () => {
  const values = ['十', '三十一', '两', '二三', '〇', '零零', '一二三', '一百'].map(chineseNumberToInt);
  assert.deepEqual(values, [10, 31, 2, 23, 0, undefined, undefined, undefined]);
  const phrases = ['三点半', '十点零五分', '每半小时', '十二月二十五号', '两个小时', '每星期五', '礼拜天'];
  assert.deepEqual(phrases.map(normalizeNumerals), [
    ...['3点30分', '10点5分', '每30分钟', '12月25号', '2小时', '每周五', '周天'],
  ]);
});

for (const [phrase, reading] of [
  ['10分钟后提醒我喝水', { onceAt: at(6, 9, 10), name: '喝水', content: '喝水' }],
  ['半小时后提醒我', { onceAt: at(6, 9, 30) }],
  ['明天下午3点提醒我开会', { onceAt: at(7, 15), name: '开会', content: '开会' }],
  ['今晚8点提醒我倒垃圾', { onceAt: at(6, 20), name: '倒垃圾', content: '倒垃圾' }],
  ['今晚12点提醒我关灯', { onceAt: at(7, 0), name: '关灯', content: '关灯' }],
  ['今天8点提醒我开会', { name: '开会', content: '开会' }],
  ['后天', { date: '2026-05-08' }],
  ['2025年13月1日 9点', {}],
  ['2月30号 9点', {}],
  ['400天后叫我', {}],
  ['8点提醒我开会', { name: '8点提醒我开会', content: '8点提醒我开会' }],
] as const) {
  test(`once: ${phrase}`, () => assert.deepEqual(parseReminderNaturalLanguage(phrase, now), reading));
}

for (const [phrase, cron, prompt] of [
  ['每天早上8点整理新闻', '0 8 * * *', '整理新闻'],
  ['每晚9点提醒我记账', '0 21 * * *', '提醒我记账'],
  ['每天晚上12点备份', '0 0 * * *', '备份'],
  ['每周一上午九点半开周会', '30 9 * * 1', '开周会'],
  ['每星期日10点', '0 10 * * 0', undefined],
  ['工作日每天9点打卡', '0 9 * * 1-5', '打卡'],
  ['周末10点', '0 10 * * 0,6', undefined],
  ['每月15号上午10点对账', '0 10 15 * *', '对账'],
  ['每月35号9点', undefined, undefined],
  ['每周五晚上12点', undefined, undefined],
  ['每隔15分钟检查邮箱', '*/15 * * * *', '检查邮箱'],
  ['每45分钟', 'every 45m', undefined],
  ['每小时', '0 * * * *', undefined],
  ['每3小时', 'every 3h', undefined],
  ['每1天', 'every 1d', undefined],
  ['每天提醒我喝水', undefined, '提醒我喝水'],
] as const) {
  test(`again and again: ${phrase}`, () => {
    const reading = parseCronNaturalLanguage(phrase);
    assert.deepEqual([reading.cron, reading.prompt, reading.unsupportedOneOff], [cron, prompt, false]);
  });
}

test('where the result goes is heard, and what happens once is told apart', () => {
  const { name, deliverHint } = parseCronNaturalLanguage('请帮我每天8点把日报发到企业微信');
  assert.deepEqual([name, deliverHint], ['日报发到企业微信', 'wecom']);
  const oneOff = ['明天9点开会', '每3天后'].map((phrase) => parseCronNaturalLanguage(phrase).unsupportedOneOff);
  assert.deepEqual(oneOff, [true, true]);
});
