// Cuts a simple command into its words, as a POSIX shell or as Windows reads quotes and escapes.

import { readBacktick, readParenGroup } from './groups.ts';
import { WIN_ESCAPABLE } from './tables.ts';

const ORDINARY = /[\w./:,=@%+~*?[\]{}!#-]+/y;
const REDIRECTION = /&?(?:<<<|<<-?|<>|<&|<|>>|>\||>&|>)(?!\()/y;
const ANSI_QUOTES = /\$'((?:[^'\\]|\\[\s\S])*)'?/y;
const ANSI_ESCAPE = /\\(?:x([\da-fA-F]{1,2})|u([\da-fA-F]{1,4})|U([\da-fA-F]{1,8})|([0-7]{1,3})|([\s\S]))/g;
const POSIX_ESCAPABLE: ReadonlySet<string> = new Set(['"', '\\', '$', '`', '\n']);

function match(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at;
  return pattern.exec(text);
}

const character = (code: number) => (code <= 0x10ffff ? String.fromCodePoint(code) : '');

/** The text of $'…', where any character can be given by its number. */
const readAnsi = (body: string): string =>
  body.replace(ANSI_ESCAPE, (_, x?: string, u?: string, U?: string, octal?: string, other?: string) => {
    const hex = x ?? u ?? U;
    if (hex !== undefined) return character(Number.parseInt(hex, 16));
    if (octal !== undefined) return character(Number.parseInt(octal, 8));
    return other === 'n' || other === 'r' ? '\n' : other === 't' ? ' ' : (other ?? '');
  });

/** Where the substitution that begins there ends; the same index when none does. */
function endOfSubstitution(text: string, at: number): number {
  if (text[at] === '`') return readBacktick(text, at + 1).next;
  return text[at] === '$' && text[at + 1] === '(' ? readParenGroup(text, at + 2).next : at;
}

/** Redirections are left out; of here-strings and here-documents the mark stays, of here-strings also the text. */
export function tokenize(segment: string, posixEscapes = true): string[] {
  const text = segment.replace(/\$\{?IFS\}?/g, ' ');
  const escapable = posixEscapes ? POSIX_ESCAPABLE : WIN_ESCAPABLE;
  const words: string[] = [];
  let [word, quote, isPresent, isRedirected] = ['', '', false, false];
  const endWord = () => {
    if (!isPresent && word === '') return;
    if (!isRedirected) words.push(word);
    [word, isPresent, isRedirected] = ['', false, false];
  };
  /** Where the next character is taken as it stands. */
  const escapes = (char: string, next: string) => {
    if (char !== '\\') return !posixEscapes && quote === '' && (char === '^' || char === '`');
    return escapable.has(next) || (posixEscapes && quote === '');
  };
  for (let at = 0; at < text.length; at++) {
    const char = text[at] ?? '';
    const next = text[at + 1];
    if (quote === "'") {
      if (char === "'") quote = '';
      else word += char;
      continue;
    }
    const end = posixEscapes ? endOfSubstitution(text, at) : at;
    if (end > at) {
      word += text.slice(at, end);
      at = end - 1;
    } else if (next !== undefined && escapes(char, next)) {
      if (next !== '\n') word += next;
      at++;
    } else if (quote === '"') {
      if (char === '"') quote = '';
      else word += char;
    } else if (char === ' ' || char === '\n') endWord();
    else if (char === '"' || char === "'") {
      quote = char;
      isPresent = true;
    } else if (posixEscapes && char === '$' && next === "'") {
      const [whole = char, body = ''] = match(ANSI_QUOTES, text, at) ?? [];
      word += readAnsi(body);
      isPresent = true;
      at += whole.length - 1;
    } else if (posixEscapes && char === '$' && next === '"') continue;
    else {
      const operator = /[<>&]/.test(char) ? match(REDIRECTION, text, at)?.[0] : undefined;
      if (operator === undefined) {
        const ordinary = match(ORDINARY, text, at)?.[0] ?? char;
        word += ordinary;
        at += ordinary.length - 1;
        continue;
      }
      // The number of what is redirected.
      if (/^\d+$/.test(word) && !isPresent) word = '';
      endWord();
      if (operator.startsWith('<<')) words.push(operator.slice(0, operator === '<<<' ? 3 : 2));
      isRedirected = operator !== '<<<';
      at += operator.length - 1;
    }
  }
  endWord();
  return words;
}
