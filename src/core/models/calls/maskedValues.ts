// With data masking on, streamed text holds placeholders such as "[NAME_1]" where the finished message has the real
// values. Compares the two to learn which value stands behind which placeholder.

const KINDS = 'ID|USCC|BANK|PHONE|EMAIL|NAME|TERM|AMT';
export const PLACEHOLDER = new RegExp(`\\[(?:${KINDS})_\\d+\\]`, 'g');
const RUN_OF_PLACEHOLDERS = new RegExp(`(?:${PLACEHOLDER.source})+`, 'g');
const ANCHOR_LENGTHS = [8, 4, 2];
const MAX_VALUE = 60;

/** One placeholder, or several that touch: nobody can tell where the value of one ends and the next begins. */
interface Gap {
  readonly placeholder: string;
  readonly before: string;
  readonly after: string;
}

export function learnPlaceholderValues(streamed: string, final: string): ReadonlyMap<string, string> {
  const masked = streamed.trim();
  const whole = final.trim();
  const literals = masked.split(RUN_OF_PLACEHOLDERS);
  const gaps = (masked.match(RUN_OF_PLACEHOLDERS) ?? []).map(
    (placeholder, index): Gap => ({
      placeholder,
      before: literals[index] ?? '',
      after: literals[index + 1] ?? '',
    }),
  );
  if (!whole || gaps.length === 0) return new Map();
  const values = valuesOf(gaps, wholeMatch(gaps, whole));
  return values.size > 0 ? values : valuesOf(gaps, localMatches(gaps, whole));
}

function valuesOf(gaps: readonly Gap[], found: readonly (string | undefined)[]): ReadonlyMap<string, string> {
  const values = new Map<string, string>();
  for (const [index, { placeholder }] of gaps.entries()) {
    const value = found[index];
    const isSingle = placeholder.indexOf(']') === placeholder.length - 1;
    if (value && isSingle && !values.has(placeholder) && value.search(PLACEHOLDER) < 0) values.set(placeholder, value);
  }
  return values;
}

/** What stands in each gap when all text around the gaps is the same; nothing when it isn't. */
function wholeMatch(gaps: readonly Gap[], whole: string): readonly string[] {
  const found: string[] = [];
  let cursor = gaps[0]?.before.length ?? 0;
  if (!whole.startsWith(gaps[0]?.before ?? '')) return [];
  for (const [index, { after }] of gaps.entries()) {
    const isLast = index === gaps.length - 1;
    const end = isLast ? whole.length - after.length : whole.indexOf(after, cursor + 1);
    if (end <= cursor || !whole.startsWith(after, end)) return [];
    found.push(whole.slice(cursor, end));
    cursor = end + after.length;
  }
  return found;
}

/** What stands between the same few characters on both sides of a gap, looked for from left to right. */
function localMatches(gaps: readonly Gap[], whole: string): readonly (string | undefined)[] {
  let cursor = 0;
  return gaps.map(({ before, after }) => {
    for (const length of ANCHOR_LENGTHS) {
      const left = before.slice(-length);
      const right = after.slice(0, length);
      if (!left.trim() && !right.trim()) continue;
      const found = between(whole, left, right, cursor);
      if (!found) continue;
      cursor = found.start;
      return found.value;
    }
    return undefined;
  });
}

/** Without a left text the value begins the whole, without a right one it ends it. */
function between(whole: string, left: string, right: string, from: number) {
  let at = left ? whole.indexOf(left, from) : 0;
  while (at >= 0) {
    const start = at + left.length;
    const end = right ? whole.indexOf(right, start + 1) : whole.length;
    if (end <= start) return undefined;
    if (end - start <= MAX_VALUE) return { start, value: whole.slice(start, end) };
    // Whatever begins further away than this is too long as well.
    at = left ? whole.indexOf(left, end - MAX_VALUE - left.length) : -1;
  }
  return undefined;
}
