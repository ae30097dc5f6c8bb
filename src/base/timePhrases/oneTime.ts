// Reads what is to happen once, and when: 明天下午3点提醒我开会. Times are those of this machine.

import { CLOCK_RE, type Clock, resolveClock } from './clock.ts';
import { normalizeNumerals } from './numerals.ts';
import {
  type DeliverHint,
  getDeliverHint,
  oneLine,
  trimEdgeSeparators,
  withoutClosingMarks,
  withoutLeadingSeparators,
} from './wording.ts';

const NAME_CHARS = 40;
const MOST_UNITS = 365;
const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const UNIT_MS: Readonly<Record<string, number>> = { 分: MINUTE_MS, 小: HOUR_MS, 时: HOUR_MS, 天: 24 * HOUR_MS };

const RELATIVE = /(\d+)\s*(分钟|分|小时|时|天)\s*(?:后|之后|以后)/;
const DAY_WORD = /大后天|今天|明天|后天|今晚|明晚/;
const DAYS_AHEAD: Readonly<Record<string, number>> = { 大后天: 3, 后天: 2, 明天: 1, 明晚: 1 };
const FULL_DATE = /(\d{4})[-年/.](\d{1,2})[-月/.](\d{1,2})\s*[日号]?/;
const MONTH_DAY = /(\d{1,2})月\s*(\d{1,2})\s*[日号]/;

export interface OneTimeReading {
  /** Milliseconds since 1970; always later than now. */
  readonly onceAt?: number;
  /** As 2026-05-01: a day without a time. */
  readonly date?: string;
  readonly name?: string;
  /** What is to be done. */
  readonly content?: string;
  readonly deliverHint?: DeliverHint;
}

export function parseReminderNaturalLanguage(input = '', now = Date.now()): OneTimeReading {
  const phrase = normalizeNumerals(oneLine(input));
  if (phrase === '') return {};
  const { rest, ...when } = relativeMoment(phrase, now) ?? namedDay(phrase, now) ?? { rest: phrase };
  const request = withoutLeadingSeparators(rest).replace(
    /^(?:请\s*)?(?:帮我|到点|记得)?\s*(?:提醒我|提醒|叫我)?\s*/,
    '',
  );
  const content = trimEdgeSeparators(withoutClosingMarks(request));
  const name = content.slice(0, NAME_CHARS).trim();
  const deliverHint = getDeliverHint(phrase);
  return { ...when, ...(name && { name, content }), ...(deliverHint && { deliverHint }) };
}

interface Found extends Pick<OneTimeReading, 'onceAt' | 'date'> {
  /** The phrase without its time. */
  readonly rest: string;
}

function relativeMoment(phrase: string, now: number): Found | undefined {
  const [whole, digits, unit = ''] = RELATIVE.exec(phrase) ?? [];
  if (whole === undefined) return undefined;
  const count = Number(digits);
  const isNear = count >= 1 && count <= MOST_UNITS;
  const onceAt = now + count * (UNIT_MS[unit.charAt(0)] ?? 0);
  return { rest: phrase.replace(whole, ''), ...(isNear && { onceAt }) };
}

function namedDay(phrase: string, now: number): Found | undefined {
  const found = FULL_DATE.exec(phrase) ?? MONTH_DAY.exec(phrase) ?? DAY_WORD.exec(phrase);
  if (!found) return undefined;
  const [day] = found;
  const withoutDay = phrase.replace(day, '');
  const time = CLOCK_RE.exec(withoutDay);
  const clock = time ? resolveClock(time, /晚$/.test(day)) : undefined;
  const rest = time ? withoutDay.replace(time[0], '') : withoutDay;
  const moment = momentOf(found, new Date(now), clock);
  if (!moment) return { rest };
  if (clock) return { rest, ...(moment.getTime() > now && { onceAt: moment.getTime() }) };
  const isPast = moment.getTime() < new Date(now).setHours(0, 0, 0, 0);
  return { rest, ...(!time && !isPast && { date: dateText(moment) }) };
}

/** Nothing for a day or a time that doesn't exist. */
function momentOf([word, ...parts]: RegExpExecArray, today: Date, clock?: Clock): Date | undefined {
  const numbers = parts.map(Number);
  const [year, month, day] =
    numbers.length === 0
      ? [today.getFullYear(), today.getMonth() + 1, today.getDate() + (DAYS_AHEAD[word] ?? 0)]
      : numbers.length === 2
        ? [today.getFullYear(), ...numbers]
        : numbers;
  const date = new Date(year ?? 0, (month ?? 0) - 1, day ?? 0);
  if (numbers.length > 0 && (date.getMonth() + 1 !== month || date.getDate() !== day)) return undefined;
  if (clock?.nextDay) date.setDate(date.getDate() + 1);
  const { hour = 0, minute = 0 } = clock ?? {};
  date.setHours(hour, minute);
  return date.getHours() === hour && date.getMinutes() === minute ? date : undefined;
}

const dateText = (date: Date): string =>
  [date.getFullYear(), date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, '0')).join('-');
