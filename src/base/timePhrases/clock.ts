// A time of the day as people say it: 下午3点, 8:30.

const PERIODS = '凌晨|早上|早|上午|中午|下午|傍晚|晚上|夜里|晚';
const TIME = '(\\d{1,2})\\s*(?:[:：]\\s*(\\d{1,2})|点(?:\\s*(\\d{1,2})\\s*分?)?)';
const NIGHT = /^(?:晚上|夜里|晚)$/;
const AFTERNOON = /^(?:下午|傍晚|晚上|夜里|晚)$/;

/** The phrase must have its numerals as digits. */
export const CLOCK_RE = new RegExp(`(${PERIODS})?\\s*${TIME}`);

export interface Clock {
  readonly hour: number;
  readonly minute: number;
  /** Midnight ends the day that the phrase names: 周五晚上12点 is the first minute of Saturday. */
  readonly nextDay?: true;
}

/** `eveningDefault`: the rest of the phrase says that it is in the evening. Nothing for a time that no clock shows. */
export function resolveClock(clock: readonly (string | undefined)[], eveningDefault = false): Clock | undefined {
  const [, period = '', hours, afterColon, afterPoint] = clock;
  const minute = Number(afterColon ?? afterPoint ?? 0);
  const said = Number(hours);
  if (said > 23 || minute > 59) return undefined;
  const isNight = NIGHT.test(period) || (period === '' && eveningDefault);
  if (said === 12 && isNight) return { hour: 0, minute, nextDay: true };
  if (said === 12 && period === '凌晨') return { hour: 0, minute };
  const isLater = AFTERNOON.test(period) || eveningDefault ? said < 12 : period === '中午' && said < 11;
  return { hour: isLater ? said + 12 : said, minute };
}
