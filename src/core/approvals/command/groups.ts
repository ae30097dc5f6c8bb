// Finds where a substitution ends, whatever it holds: quotes, comments, documents, further substitutions.

import { type DocumentMark, endOfLine, isEscaped, readDocuments, readMark } from './documents.ts';

export interface Group {
  readonly content: string;
  readonly next: number;
  /** False when the end is missing, or may lie elsewhere. */
  readonly isClear: boolean;
}

/** Deeper than any command that a person would read. */
const MAX_LEVELS = 50;
const ANSI_QUOTES = /\$'(?:[^'\\]|\\[\s\S])*'?/y;

/** The end of $'…', in which a backslash escapes. */
export function endOfAnsiQuotes(text: string, at: number): number {
  ANSI_QUOTES.lastIndex = at;
  return at + (ANSI_QUOTES.exec(text)?.[0].length ?? 1);
}

/** Whether a "#" there begins a comment. To a shell, only these signs end a word: no wider blank does. */
export function beginsWord(text: string, at: number): boolean {
  let before = at - 1;
  // A line that a backslash joins to the one before.
  while (text[before] === '\n' && isEscaped(text, before)) before -= 2;
  return before < 0 || (/[ \t\n;&|()]/.test(text[before] ?? '') && !isEscaped(text, before));
}

/** Reads from just after an opening parenthesis to the one that closes it, or to the end. */
export function readParenGroup(text: string, start: number, level = 0): Group {
  let [depth, quote, marks, variables, isClear] = [1, '', [] as DocumentMark[], 0, true];
  for (let at = start; at < text.length && level < MAX_LEVELS; at++) {
    const char = text[at];
    if (quote === "'") {
      if (char === "'") quote = '';
    } else if (char === '\\') at++;
    else if (char === '`') at = readBacktick(text, at + 1).next - 1;
    else if (char === '$' && text[at + 1] === '(') at = readParenGroup(text, at + 2, level + 1).next - 1;
    else if (char === '$' && text[at + 1] === '{') variables++;
    else if (char === '}' && variables > 0) variables--;
    else if (quote === '"') {
      if (char === '"') quote = '';
    } else if (/[()]/.test(char ?? '') && variables > 0) isClear = false;
    else if (char === '$' && text[at + 1] === "'") at = endOfAnsiQuotes(text, at) - 1;
    else if (char === '"' || char === "'") quote = char;
    else if (char === '#' && beginsWord(text, at)) at = endOfLine(text, at) - 1;
    else if (char === '<' && text[at + 1] === '<') {
      const found = readMark(text, at, '');
      if (found) marks.push(found.mark);
      at = (found?.next ?? at + 3) - 1;
    } else if (char === '\n' && marks.length > 0) {
      at = readDocuments(text, at, marks).next - 1;
      marks = [];
    } else if (char === '(') depth++;
    else if (char === ')' && --depth === 0) return { content: text.slice(start, at), next: at + 1, isClear };
  }
  return { content: text.slice(start), next: text.length, isClear: false };
}

/** Reads from just after a backquote to the next; what was escaped for the outer shell no longer is. */
export function readBacktick(text: string, start: number): Group {
  let end = start;
  while (end < text.length && text[end] !== '`') end += text[end] === '\\' ? 2 : 1;
  const content = text.slice(start, end).replace(/\\([`\\$])/g, '$1');
  return { content, next: Math.min(end + 1, text.length), isClear: end < text.length };
}

/** Reads "${ command; }", which newer shells run in place, from just after the brace. */
export function readBraceCommand(text: string, start: number): string {
  let [depth, end] = [1, start];
  for (; end < text.length && depth > 0; end++) depth += text[end] === '{' ? 1 : text[end] === '}' ? -1 : 0;
  return text.slice(start, end);
}
