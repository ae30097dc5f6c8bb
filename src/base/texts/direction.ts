// Names and commands in a text that is read the other way: without marks their punctuation jumps to the wrong end, and
// "./build.sh -f" reads "build.sh -f/.". The marks can't be seen, so they are for people only: a path with them is none.

import { isRtl } from './uiLocale.ts';

const FIRST_STRONG_ISOLATE = '\u2068';
const POP_ISOLATE = '\u2069';
const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;

/** The value as it may stand in a text of this language. */
export function isolated(value: string, locale: string): string {
  const isForeign = isRtl(locale) ? /\D/.test(value) : RIGHT_TO_LEFT.test(value);
  return isForeign ? FIRST_STRONG_ISOLATE + value + POP_ISOLATE : value;
}
