// The forms in which texts and program names are compared.

import { CONFUSABLE_RE, CONFUSABLES, DASH_RE, EXOTIC_SPACE_RE, INVISIBLE_RE } from './tables.ts';

const PLAIN_TEXT = /^[\x20-\x7e\n]*$/;

/** Letters that only look different become the same; so do dashes, spaces and line ends. */
export function normalizeForMatch(value: unknown): string {
  const given = value === undefined || value === null ? '' : String(value);
  if (PLAIN_TEXT.test(given)) return given;
  return given
    .normalize('NFKC')
    .replace(INVISIBLE_RE, '')
    .replace(CONFUSABLE_RE, (letter) => CONFUSABLES[letter] ?? letter)
    .replace(DASH_RE, '-')
    .replace(EXOTIC_SPACE_RE, ' ')
    .replace(/\r\n?|[\u2028\u2029\u0085]/g, '\n');
}

/** The name by which a program is known: no folder, no ending, in lower case. */
export function normalizeProgram(word: string): string {
  if (/^[a-z\d_-]+$/.test(word)) return word;
  const path = word.trim();
  const file = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
  const name = file.toLowerCase().replace(/^[@=,]+/, '');
  return name === '%comspec%' ? 'cmd' : name.replace(/\.(?:exe|com|cmd|bat)$/, '');
}

/** As one word for a POSIX shell. */
export const quoteArg = (word: string): string =>
  /^[\w@%+=:./-]+$/.test(word) ? word : `'${word.replaceAll("'", `'\\''`)}'`;
