// The text of files that people made. What isn't Unicode is read by the languages of this computer: most old files come from
// its like.

import { formatterLocale } from '../texts/uiLocale.ts';
import { decodeTextBytes as decodeByLanguage } from './messages/languageDecoding.ts';
import { decodeTextBytes } from './textDecoding.ts';

const LINE_FEED = 0x0a;

export const languages = (): readonly string[] => [formatterLocale()];

/** `isCut`: the bytes are only the beginning of the file. */
export function fileText(bytes: Buffer, isCut = false): string {
  const { text, encoding } = decodeTextBytes(bytes, { truncated: isCut });
  if (encoding !== 'gb18030') return text;
  // A character that was cut in two would speak against every encoding.
  const whole = isCut ? bytes.subarray(0, bytes.lastIndexOf(LINE_FEED) + 1) : bytes;
  return whole.length > 0 ? decodeByLanguage(whole, languages()) : text;
}
