// A second look at quotes, for shells that know fewer of them.

import { RUNS_CMD } from './tables.ts';

/** As cmd would cut the text: only double quotes protect. */
export function roughFragments(text: string): string[] {
  const fragments: string[] = [];
  let [start, isQuoted] = [0, false];
  for (let at = 0; at <= text.length; at++) {
    const char = text[at];
    if (char === '"') isQuoted = !isQuoted;
    if (char !== undefined && (isQuoted || !/[;&|\n]/.test(char))) continue;
    const fragment = text.slice(start, at).trim();
    if (fragment !== '') fragments.push(fragment);
    start = at + 1;
  }
  return fragments;
}

/** Whether a segment redirects, groups or substitutes outside the protection of quotes. */
export function scanUnsafe(text: string, dialect: 'posix' | 'windows'): boolean {
  const isPosix = dialect === 'posix';
  let quote = '';
  for (let at = 0; at < text.length; at++) {
    const char = text[at] ?? '';
    if (quote === "'") {
      if (char === "'") quote = '';
    } else if ((isPosix && char === '\\') || (!isPosix && char === '^' && quote === '')) at++;
    else if (char === '`' || (char === '$' && text[at + 1] === '(')) return true;
    else if (quote === '"') {
      if (char === '"') quote = '';
    } else if (char === '"' || (isPosix && char === "'")) quote = char;
    else if (/[<>()]/.test(char) || (!isPosix && RUNS_CMD && /[&|]/.test(char))) return true;
  }
  return false;
}

/** Redirections after which no file is another: 2>&1 and >/dev/null. */
export const WRITES_NOTHING = /\d?>&[\d-](?![\w./-])|&?\d?>>?\s*\/dev\/null(?![\w./-])/g;

export function hasUnsafeShellSyntax(given: string): boolean {
  // What stood before mustn't come to stand before a sign that it would protect.
  const text = given.replace(WRITES_NOTHING, '_');
  return scanUnsafe(text, 'posix') || scanUnsafe(text, 'windows');
}
