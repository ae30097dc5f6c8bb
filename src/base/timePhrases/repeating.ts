// Reads what is to happen again and again, and how often: 每天早上8点整理新闻.

import { CLOCK_RE, type Clock, resolveClock } from './clock.ts';
import { normalizeNumerals } from './numerals.ts';
import { type DeliverHint, getDeliverHint, oneLine, withoutClosingMarks, withoutLeadingSeparators } from './wording.ts';

const NAME_CHARS = 18;
const MOST_UNITS = 9999;
export const WEEKDAYS = '日一二三四五六';

export interface RepeatReading {
  /** Five fields, or "every 45m", "every 3h", "every 2d". */
  readonly cron?: string;
  readonly name?: string;
  /** What is to be done. */
  readonly prompt?: string;
  readonly deliverHint?: DeliverHint;
  /** It happens once. */
  readonly unsupportedOneOff: boolean;
}

/** The days on which it happens at a time of the day: day of the month, month, weekday. */
type Days = (match: RegExpExecArray) => string | undefined;
type Interval = (match: RegExpExecArray) => string | undefined;
type Rule = { readonly words: RegExp } & ({ readonly days: Days } | { readonly interval: Interval });

/** The first that fits counts. */
const RULES: readonly Rule[] = [
  {
    words: /每隔?\s*(\d+)\s*(分钟|分|小时|时|天)(?!后)/,
    interval: ([, count, unit = '']) => everyOf(Number(count), unit),
  },
  {
    words: /每月\s*(\d{1,2})\s*[号日]/,
    days: ([, day]) => (Number(day) >= 1 && Number(day) <= 31 ? `${Number(day)} * *` : undefined),
  },
  { words: /每周\s*([日天一二三四五六])/, days: ([, day = '']) => `* * ${Math.max(0, WEEKDAYS.indexOf(day))}` },
  { words: /每个?工作日|工作日每天|每天工作日|工作日/, days: () => '* * 1-5' },
  { words: /每个?周末|周末每天|周末/, days: () => '* * 0,6' },
  { words: /每[天日晚早]/, days: () => '* * *' },
  { words: /每个?小时/, interval: () => '0 * * * *' },
  { words: /每分钟/, interval: () => '* * * * *' },
];
const ONE_OFF = /明天|后天|今天|今晚|明晚|下周|下个月|\d+\s*(?:分钟|小时|天)\s*(?:后|之后|以后)/;

function everyOf(count: number, unit: string): string | undefined {
  if (count < 1 || count > MOST_UNITS) return undefined;
  if (unit === '天') return `every ${count}d`;
  if (!unit.startsWith('分')) return count === 1 ? '0 * * * *' : `every ${count}h`;
  if (count === 1) return '* * * * *';
  return count < 60 && 60 % count === 0 ? `*/${count} * * * *` : `every ${count}m`;
}

export function parseCronNaturalLanguage(input = ''): RepeatReading {
  const phrase = normalizeNumerals(oneLine(input));
  if (phrase === '') return { unsupportedOneOff: false };
  const deliverHint = getDeliverHint(phrase);
  const hint = deliverHint && { deliverHint };
  const rule = RULES.find(({ words }) => words.test(phrase));
  if (!rule && ONE_OFF.test(phrase)) return { ...hint, unsupportedOneOff: true };
  const { cron, rest } = rule ? readRule(rule, phrase) : { rest: phrase };
  const prompt = withoutLeadingSeparators(
    withoutLeadingSeparators(rest).replace(/^(?:请\s*)?(?:帮我|自动|定时|到点)\s*/, ''),
  ).trim();
  const name = withoutClosingMarks(prompt.replace(/^[把将]/, ''))
    .slice(0, NAME_CHARS)
    .trim();
  return { ...(cron && { cron }), ...(name && { name }), ...(prompt && { prompt }), ...hint, unsupportedOneOff: false };
}

function readRule(rule: Rule, phrase: string): { readonly cron?: string | undefined; readonly rest: string } {
  const match = rule.words.exec(phrase);
  if (!match) return { rest: phrase };
  const rest = phrase.replace(match[0], '');
  if ('interval' in rule) return { cron: rule.interval(match), rest };
  const time = CLOCK_RE.exec(rest);
  if (!time) return { rest };
  const isEvening = /每[天日晚早]/.exec(phrase)?.[0] === '每晚';
  return { cron: cronAt(resolveClock(time, isEvening), rule.days(match)), rest: rest.replace(time[0], '') };
}

/** Midnight at the end of certain days is on the days after them: that isn't guessed. */
export const cronAt = (clock: Clock | undefined, days: string | undefined): string | undefined =>
  clock && days && (!clock.nextDay || days === '* * *') ? `${clock.minute} ${clock.hour} ${days}` : undefined;
