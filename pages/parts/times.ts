// Times as people read them in a list or beside a message, in the language of the page.

import { getLocale } from '../../src/base/texts/translate.ts';

type Form = 'time' | 'weekday' | 'day' | 'date' | 'moment';

const forms: Readonly<Record<Form, Intl.DateTimeFormatOptions>> = {
  time: { timeStyle: 'short' },
  weekday: { weekday: 'short' },
  day: { month: 'short', day: 'numeric' },
  date: { year: 'numeric', month: 'numeric', day: 'numeric' },
  moment: { dateStyle: 'medium', timeStyle: 'short' },
};
/** Making one takes longer than using it a hundred times. */
const formatters = new Map<string, Intl.DateTimeFormat>();

function formatted(form: Form, time: Date): string {
  const locale = getLocale();
  const name = `${locale} ${form}`;
  const formatter = formatters.get(name) ?? new Intl.DateTimeFormat(locale, forms[form]);
  formatters.set(name, formatter);
  return formatter.format(time);
}

export const momentOf = (timestamp: number): string => formatted('moment', new Date(timestamp));

export const dayOf = (isoTime: string): string => formatted('day', new Date(isoTime));

/** As short as it can be without doubt: the hour today, the day this week and this year. */
export function shortTime(isoTime: string, now = new Date()): string {
  const time = new Date(isoTime);
  const midnight = new Date(now.getFullYear(), now.getMonth(), now.getDate());
  const daysAgo = Math.ceil((midnight.getTime() - time.getTime()) / 86_400_000);
  if (daysAgo <= 0) return formatted('time', time);
  if (daysAgo < 7) return formatted('weekday', time);
  return formatted(time.getFullYear() === now.getFullYear() ? 'day' : 'date', time);
}
