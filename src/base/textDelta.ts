// A text that grows while windows show it travels as its changes.

export interface TextDelta {
  /** So much of the text that the receiver holds stays. */
  readonly offset: number;
  /** What follows it. */
  readonly text: string;
}

/** No window gets changes of one text faster than this. */
export const UTTERANCE_DELTA_INTERVAL_MS = 100;

export function textDelta(previous: string, next: string): TextDelta {
  let offset = 0;
  if (next.startsWith(previous)) offset = previous.length;
  else while (offset < next.length && next[offset] === previous[offset]) offset++;
  // Half a character would not survive the way.
  if (/[\uD800-\uDBFF]/.test(next[offset - 1] ?? '')) offset--;
  return { offset, text: next.slice(offset) };
}

/** What is held stays as it is when changes before this one are missing. */
export const applyTextDelta = (held: string, { offset, text }: TextDelta): string =>
  offset > held.length ? held : held.slice(0, offset) + text;
