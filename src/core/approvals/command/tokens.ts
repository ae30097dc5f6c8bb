// Cuts a simple command into its words, as a POSIX shell or as Windows reads quotes and escapes.

import { readBacktick, readParenGroup } from './groups.ts';
import { quoteArg } from './normalize.ts';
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

/** What the words of a command that gets lines, or a text, as its input end with; nobody can type these. */
export const DOCUMENT = '\0<<';
export const HERE_STRING = '\0<<<';

const asWritten: ReadonlyMap<string, string> = new Map([
  [HERE_STRING, '<<<'],
  // Its lines are read with the command that they belong to.
  [DOCUMENT, "<<<''"],
]);

/** The words as a command line again. */
export const joinWords = (words: readonly string[]): string =>
  words.map((word) => asWritten.get(word) ?? quoteArg(word)).join(' ');

/** Without what the program gets to read. */
export const withoutInput = (args: readonly string[]): readonly string[] => {
  const end = args.findIndex((word) => word === DOCUMENT || word === HERE_STRING);
  return end < 0 ? args : args.slice(0, end);
};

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

/** Redirections are left out. Wherever a here-document or a here-string stands, its mark, and the text, come last. */
export function tokenize(segment: string, posixEscapes = true): string[] {
  const text = segment.replace(/\$\{?IFS\}?/g, ' ');
  const escapable = posixEscapes ? POSIX_ESCAPABLE : WIN_ESCAPABLE;
  const words: string[] = [];
  const input: string[] = [];
  let [word, quote, isPresent, operator] = ['', '', false, ''];
  const endWord = () => {
    if (!isPresent && word === '') return;
    if (operator === '') words.push(word);
    else if (operator === '<<<') input.push(HERE_STRING, word);
    [word, isPresent, operator] = ['', false, ''];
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
      const redirection = /[<>&]/.test(char) ? match(REDIRECTION, text, at)?.[0] : undefined;
      if (redirection === undefined) {
        const ordinary = match(ORDINARY, text, at)?.[0] ?? char;
        word += ordinary;
        at += ordinary.length - 1;
        continue;
      }
      // The number of what is redirected.
      if (/^(?:\d+|\{\w+\})$/.test(word) && !isPresent) word = '';
      endWord();
      if (/^<<-?$/.test(redirection)) input.push(DOCUMENT);
      operator = redirection;
      at += redirection.length - 1;
    }
  }
  endWord();
  return [...words, ...input];
}
