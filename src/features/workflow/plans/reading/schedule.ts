// How often a job of a plan runs, as a cron expression.

import { CLOCK_RE, type Clock, resolveClock } from '../../../../base/timePhrases/clock.ts';
import { chineseNumberToInt, normalizeNumerals } from '../../../../base/timePhrases/numerals.ts';
import { cronAt, WEEKDAYS } from '../../../../base/timePhrases/repeating.ts';
import { plain } from './markup.ts';

/**
 * Shorter intervals are raised to this, not refused.
 */
const FEWEST_MINUTES = 5;
const USUAL: Clock = { hour: 9, minute: 0 };
/**
 * The index is cron's number for the weekday, with Sunday as 0.
 */
const ENGLISH_DAYS = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat'];
/**
 * Captures just the three letters that ENGLISH_DAYS holds. It has no flag for case, so the text
 * must be in lower case.
 */
const ENGLISH_DAY = /\b(sun|mon|tue|wed|thu|fri|sat)(?:s|nes|rs|ur)?(?:days?)?\b/g;
/** They come again, but not in a way that the five fields can say. */
const OTHER_RHYTHMS =
  /每隔?(?:\d+|[两二三四五六七八九十])个?(?:天|周|月|年)|隔[天日周]|双周|每(?:季|年|半年|学期)|biweekly|fortnight|quarterly|annually|yearly|every(?:other|second)|every(?:\d+|two|three)(?:day|week|month|year)/;

/** Nothing for a text that is no schedule, and "" for one that no cron expression can say. */
export function scheduleToCron(schedule: string): string | undefined {
  // A blank between two numbers keeps them apart.
  const words = normalizeNumerals(plain(schedule)).toLowerCase();
  // The patterns for `text` are therefore written without blanks, as in "everyotherweek".
  const text = words.replace(/(?<!\d)\s+|\s+(?!\d)/g, '');
  // Must come first: "biweekly" contains "weekly" and would otherwise run every Monday.
  if (OTHER_RHYTHMS.test(text)) return '';
  // Only one alternative fills its group; filter drops the empty one, so the number is second
  // either way.
  const [, minutes] = /每隔?(\d+)分钟?|every(\d+)min/.exec(text)?.filter(Boolean) ?? [];
  if (minutes) return everyMinutes(Math.max(FEWEST_MINUTES, Number(minutes)));
  const hourly = /每隔?(\d*)个?小时|every(\d*)hours?|hourly/.exec(text);
  if (hourly) return everyMinutes(60 * Math.max(1, Number(hourly[1] || hourly[2] || 1)));
  const times = /(?:每[天日]|一天)([\d一二两三四五六七八九十]+)次/.exec(text)?.[1];
  const count = times === undefined ? 1 : (chineseNumberToInt(times) ?? 1);
  // Several runs a day are spread from 9:00 on, and days or clock times in the text no longer
  // count.
  if (count > 1) return `0 ${hoursOf(count).join(',')} * * *`;
  const days = daysOf(text, words);
  // Undefined and "" from daysOf pass through as they are. Times that don't fit into one
  // expression also give "".
  return days && (at(clocksIn(text), days) ?? '');
}

/**
 * Cron steps start afresh each hour or day, so only divisors of 60 minutes or 24 hours keep an
 * even rhythm: 90 minutes are 1.5 hours and give "", and so do 5 hours. Callers pass at least 5.
 */
function everyMinutes(minutes: number): string {
  if (60 % minutes === 0) return minutes === 60 ? '0 * * * *' : `*/${minutes} * * * *`;
  const hours = minutes / 60;
  if (!Number.isInteger(hours) || 24 % hours !== 0) return '';
  return hours === 24 ? '0 0 * * *' : `0 */${hours} * * *`;
}

function hoursOf(count: number): readonly number[] {
  // Spreads the runs over the twelve hours from 9 to 21: three runs give a step of 6, so 9, 15 and
  // 21. The count must be above 1, or this divides by zero.
  const step = Math.max(1, Math.floor(12 / (count - 1)));
  return Array.from({ length: Math.min(count, 13) }, (_, place) => 9 + place * step).filter((hour) => hour < 24);
}

/** Day of the month, month and weekday; "" for days that these can't say. `text` has no blanks, `words` has them. */
function daysOf(text: string, words: string): string | undefined {
  if (/工作日|weekday|workday|workingday/.test(text)) return '* * 1-5';
  if (/每个?周末|everyweekend|weekends/.test(text)) return '* * 0,6';
  // Needs the text with its blanks, since the pattern relies on word boundaries.
  const named = [...words.matchAll(ENGLISH_DAY)].map(([, day = '']) => ENGLISH_DAYS.indexOf(day));
  // A day's name alone may be a single date; "every" or a plural makes it a schedule.
  if (named.length > 0 && /\b(?:every|each|weekly)\b|days\b/.test(words)) return `* * ${inOrder(named)}`;
  if (/每周|weekly|everyweek/.test(text) || /每.*周[日天一二三四五六]|周[日天一二三四五六].*每/.test(text))
    return `* * ${weekdaysIn(text)}`;
  if (/每[天日晚早]|daily|everyday|everymorning|everyevening/.test(text)) return '* * *';
  if (/每个?月|monthly|everymonth/.test(text)) return monthDaysIn(text);
  return undefined;
}

/**
 * Compares as numbers, since sorting as text would put 18 before 9.
 */
const inOrder = (numbers: readonly number[]): string =>
  [...new Set(numbers)].toSorted((one, other) => one - other).join(',');

/** "每周一、三", "每周一至周五". Monday where none is named. */
function weekdaysIn(text: string): string {
  // For "每周一至周五" this captures "一至周五", with the joining marks that the range below needs.
  const [, named = ''] = /周((?:[日天一二三四五六](?:[、,，和及至到~～/-]?周?)?)+)/.exec(text) ?? [];
  // A name that WEEKDAYS lacks counts as 0.
  const dayOf = (name = '') => Math.max(0, WEEKDAYS.indexOf(name));
  const range = /([日天一二三四五六])[至到~～-]周?([日天一二三四五六])/.exec(named);
  if (range) {
    const [from, to] = [dayOf(range[1]), dayOf(range[2])];
    // A range across the week's end is written out as a list: Friday to Sunday is 5 to 0 and gives
    // 0,5,6.
    return to > from ? `${from}-${to}` : [...Array(7).keys()].filter((day) => day >= from || day <= to).join(',');
  }
  const days = [...named].filter((name) => /[日天一二三四五六]/.test(name)).map(dayOf);
  return days.length > 0 ? inOrder(days) : '1';
}

/** The first where none is named. */
function monthDaysIn(text: string): string {
  // The five fields have no word for the last day of a month.
  if (/月[底末]|最后|last|endof/.test(text)) return '';
  const days = [...text.matchAll(/(\d{1,2})(?:[日号]|st|nd|rd|th)/g)].map(([, day]) => Number(day));
  if (days.some((day) => day < 1 || day > 31)) return '';
  return `${days.length > 0 ? inOrder(days) : 1} * *`;
}

function clocksIn(text: string): readonly Clock[] {
  const found = [
    ...text.matchAll(/(\d{1,2})(?:[:：.](\d{2}))?([ap])\.?m/g).map(([, hour, minute, half]) => {
      // The remainder turns 12 am into 0 and 12 pm into 12.
      const twelve = Number(hour) % 12;
      return { hour: half === 'p' ? twelve + 12 : twelve, minute: Number(minute ?? 0) };
    }),
  ];
  // Once a time with am or pm is found, times written in other ways are not looked for.
  if (found.length > 0) return found;
  const isEvening = text.includes('每晚');
  // matchAll throws on a pattern without the global flag, hence the new RegExp.
  const spoken = [...text.matchAll(new RegExp(CLOCK_RE, 'g'))].flatMap(([whole, period, hour, ...minutes]) => {
    const [colon, point] = minutes.map((minute) => minute && String(Math.min(59, Number(minute))));
    return resolveClock([whole, period, String(Math.min(23, Number(hour))), colon, point], isEvening) ?? [];
  });
  return spoken.length > 0 ? spoken : [USUAL];
}

/** Several times of the day need the same minute. */
function at(clocks: readonly Clock[], days: string): string | undefined {
  const each = clocks.map((clock) => cronAt(clock, days));
  const [first] = clocks;
  // One minute field serves all hours, so 9:00 and 18:30 can't share an expression, while 9:00 and
  // 18:00 give "0 9,18".
  if (each.includes(undefined) || clocks.some(({ minute }) => minute !== first?.minute)) return undefined;
  return `${first?.minute} ${inOrder(clocks.map(({ hour }) => hour))} ${days}`;
}
