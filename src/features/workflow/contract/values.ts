// Values as models read them, and numbers and fields as models write them.

import { list, record } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';

const DEFAULT_MAX_CHARS = 6000;
export const DATA_INPUT_MAX_CHARS = 400_000;

/** JSON for whatever is no text; what a person answered reads as they said it. */
export function variableToText(value: unknown, limit = DEFAULT_MAX_CHARS): string {
  const text = wholeText(value);
  return text.length > limit ? `${headOf(text, limit)}\n…` : text;
}

function wholeText(value: unknown): string {
  if (value === undefined || value === null) return '';
  if (typeof value === 'string') return value;
  const { selectedOption, reply } = record(value);
  if (typeof reply === 'string') {
    return [selectedOption, reply].filter((part) => typeof part === 'string' && part.trim() !== '').join('\n');
  }
  try {
    return JSON.stringify(value, null, 2) ?? String(value);
  } catch {
    // It holds itself, or a number that JSON doesn't know.
    return String(value);
  }
}

/** Nothing may be counted from a part as if it were the whole, so data that are too long say so. */
export function dataInputText(value: unknown, limit = DATA_INPUT_MAX_CHARS): string {
  const text = wholeText(value);
  if (text.length <= limit) return text;
  const missing = text.length - limit;
  return `${headOf(text, limit)}
（这份数据共 ${text.length} 字，超出单份上限，这里只给了前 ${limit} 字，后面 ${missing} 字没有给到。不能只按给到的部分算总数 / 排名：缺的部分请从数据来源重新读取；读不到就在数据块里写 "data_unavailable": true，并在 "reason" 里说明缺了哪部分。）`;
}

const NUMBER = /^[+-]?(?:\d+(?:\.\d+)?|\.\d+)(?:e[+-]?\d+)?$/i;

/** "1,234.5元" is 1234.5 and "12%" is 12. */
export function toNumber(value: unknown): number | undefined {
  if (typeof value !== 'number' && typeof value !== 'string') return undefined;
  const plain = String(value)
    .replace(/[,\s¥$€£￥元]/g, '')
    .replace(/%$/, '');
  const read = typeof value === 'number' ? value : NUMBER.test(plain) ? Number(plain) : NaN;
  return Number.isFinite(read) ? read : undefined;
}

/** The values at a path such as `rows[].amount`. */
export function pickPath(
  data: unknown,
  path: string,
): { readonly values: readonly unknown[]; readonly found: boolean } {
  let values: readonly unknown[] = [data];
  let isSpread = false;
  for (const segment of path.split('.').filter((part) => part !== '')) {
    const name = segment.replace(/\[\]$/, '');
    const members = name === '' ? values : values.map((value) => memberOf(value, name));
    if (segment.endsWith('[]')) {
      isSpread ||= members.some((member) => Array.isArray(member));
      values = members.flatMap(list);
    } else {
      values = members.filter((member) => member !== undefined);
    }
  }
  return { values, found: values.length > 0 && (isSpread || values[0] !== undefined) };
}

const memberOf = (value: unknown, name: string): unknown =>
  typeof value === 'object' && value !== null && Object.hasOwn(value, name)
    ? (value as Record<string, unknown>)[name]
    : undefined;
