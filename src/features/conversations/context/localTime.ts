// A moment as people read it off a clock in their time zone. Never fails: an unusable zone counts as UTC.

export interface LocalTime {
  /** As in "2026-01-31". */
  readonly date: string;
  readonly weekday: string;
  /** As in "09:05". */
  readonly time: string;
  /** As in "UTC+08:00". */
  readonly offset: string;
}

/** By time zone, with "" for the system's own. Each takes a millisecond to make, and every turn asks for the time. */
const clocks = new Map<string, Intl.DateTimeFormat>();

export function safeTimeZone(timeZone = ''): string {
  try {
    return clockFor(timeZone).resolvedOptions().timeZone || 'UTC';
  } catch {
    return 'UTC';
  }
}

/** An invalid time counts as the start of 1970. */
export function describeLocalTime(now: Date, timeZone: string): LocalTime {
  const pieces = clockFor(timeZone).formatToParts(Number.isNaN(now.getTime()) ? 0 : now);
  const piece = (type: Intl.DateTimeFormatPartTypes) => pieces.find((one) => one.type === type)?.value ?? '';
  const offset = piece('timeZoneName').replace('GMT', 'UTC');
  return {
    date: `${piece('year')}-${piece('month')}-${piece('day')}`,
    weekday: piece('weekday'),
    time: `${piece('hour')}:${piece('minute')}`,
    offset: offset === 'UTC' ? 'UTC+00:00' : offset,
  };
}

function clockFor(timeZone: string): Intl.DateTimeFormat {
  const known = clocks.get(timeZone);
  if (known) return known;
  const clock = new Intl.DateTimeFormat('en-US', {
    ...(timeZone && { timeZone }),
    calendar: 'gregory',
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    weekday: 'long',
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
    timeZoneName: 'longOffset',
  });
  clocks.set(timeZone, clock);
  return clock;
}
