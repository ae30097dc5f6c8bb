// Whole numbers as people write them: 12, 十二, 两千零五, or digit by digit as in 二〇二六.

const DIGITS: ReadonlyMap<string, number> = new Map([
  ...[...'零一二三四五六七八九'].map((digit, value) => [digit, value] as const),
  ['〇', 0],
  ['两', 2],
]);
const UNITS: ReadonlyMap<string, number> = new Map([
  ['十', 10],
  ['百', 100],
  ['千', 1000],
]);

/** Nothing for any other text, also for one that mixes both ways of writing. */
export function numeralValue(text: string): number | undefined {
  const numeral = text.trim();
  if (/^\d+$/.test(numeral)) return Number(numeral);
  if (numeral === '') return undefined;
  let total = 0;
  let pending = 0;
  for (const character of numeral) {
    const digit = DIGITS.get(character);
    const unit = UNITS.get(character);
    if (digit !== undefined) {
      pending = pending * 10 + digit;
    } else if (unit !== undefined) {
      total += (pending || 1) * unit;
      pending = 0;
    } else {
      return undefined;
    }
  }
  return total + pending;
}
