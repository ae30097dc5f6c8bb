// Brings the numerals, half hours and weekdays of a Chinese time phrase into one form: 三点半 becomes 3点30分, 星期三 周三.

import { numeralValue } from '../texts/numerals.ts';

/** In times and dates nothing counts further. */
const MOST = 99;

const NUMERAL = '(?:\\d+|[零〇一二两三四五六七八九十]+)';
const HALF_PAST = new RegExp(`(${NUMERAL})\\s*点\\s*半`, 'g');
const HOUR_AND_MINUTE = new RegExp(`(${NUMERAL})\\s*点\\s*(${NUMERAL})\\s*分?`, 'g');
const BEFORE_UNIT = new RegExp(`${NUMERAL}(?=\\s*个?(?:分钟|分|小时|时|天|点|号|日|月))`, 'g');

/** Up to ninety-nine; nothing for another text. */
export function chineseNumberToInt(raw: string): number | undefined {
  const numeral = raw.trim();
  if (/^\d+$/.test(numeral)) return Number(numeral);
  // 二三 is 23, but a longer row of digits is none.
  if (/[百千]/.test(numeral) || (!numeral.includes('十') && numeral.length > 2)) return undefined;
  const value = numeralValue(numeral);
  if (value === 0) return numeral.length === 1 ? 0 : undefined;
  return value !== undefined && value <= MOST ? value : undefined;
}

export const normalizeNumerals = (source: string): string =>
  source
    .replace(HALF_PAST, (whole, hour: string) => {
      const value = chineseNumberToInt(hour);
      return value === undefined ? whole : `${value}点30分`;
    })
    .replace(HOUR_AND_MINUTE, (whole, hour: string, minute: string) => {
      const values = [chineseNumberToInt(hour), chineseNumberToInt(minute)];
      return values.includes(undefined) ? whole : `${values[0]}点${values[1]}分`;
    })
    .replace(/(^|每隔|每|\s)半\s*个?小时/g, '$130分钟')
    .replace(BEFORE_UNIT, (numeral) => String(chineseNumberToInt(numeral) ?? numeral))
    .replace(/(每周|周|星期|礼拜)\s*([日天一二三四五六])/g, (_, lead: string, day: string) =>
      lead === '每周' ? `每周${day}` : `周${day}`,
    )
    .replace(/星期|礼拜/g, '周')
    .replace(/(\d+)\s*个\s*(分钟|小时|天)/g, '$1$2');
