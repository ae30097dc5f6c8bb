// Cuts a command line into the simple commands that a shell would run. Every part of the text that could run ends up in
// a pipeline, in `inners` or in `documents`.

import { RUNS_CMD } from './tables.ts';

/** A here-document: lines that a command gets as its input. */
export interface HereDocument {
  /** The command as far as it stands before the document's mark. */
  readonly receiver: string;
  /** What follows the mark on its line. */
  readonly restOfLine: string;
  readonly body: string;
  /** Whether substitutions in the body stay as they are. */
  readonly isLiteral: boolean;
  readonly isLast: boolean;
}

export interface Scan {
  readonly pipelines: readonly (readonly string[])[];
  /** Commands whose output or file becomes part of another. */
  readonly inners: readonly string[];
  readonly documents: readonly HereDocument[];
  /** The text without the documents. */
  readonly rest: string;
  /** Shells may see the ends of quotes, comments or documents elsewhere. */
  readonly isUnclear: boolean;
}

interface DocumentMark {
  readonly receiver: string;
  readonly restOfLine: string;
  readonly delimiter: string;
  readonly isLiteral: boolean;
  readonly isIndented: boolean;
}

interface Group {
  readonly content: string;
  readonly next: number;
  readonly isClosed: boolean;
}

const DOCUMENT_MARK = /<<(-?) *((?:'[^'\n]*'|"[^"\n]*"|\\.|[^\s;&|<>()'"\\])+)/y;
const ANSI_QUOTES = /\$'(?:[^'\\]|\\[\s\S])*'?/y;
const ORDINARY = /[^\\$`'"<>{}()\n;&|#]+/y;
const BRACE_EXPANSION = /\{(?:[^\s{}'"`$()<>;&|\\]|\$(?![({'"])|'[^'\n]{0,200}'|"[^"`$\\\n]{0,200}"){0,200}\}/y;
const CASE_WORD = /(?:^|[\s;&|(])case\s/;
/** Deeper than any command that a person would read. */
const MAX_GROUPS = 50;

function matchAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at;
  return pattern.exec(text);
}

function isEscaped(text: string, at: number): boolean {
  let backslashes = 0;
  while (text[at - 1 - backslashes] === '\\') backslashes++;
  return backslashes % 2 === 1;
}

/** Whether a "#" there begins a comment. */
const beginsWord = (text: string, at: number): boolean =>
  at === 0 || (/[\s;&|()]/.test(text[at - 1] ?? '') && !isEscaped(text, at - 1));

const endOfLine = (text: string, at: number): number => {
  const end = text.indexOf('\n', at);
  return end < 0 ? text.length : end;
};

function readMark(text: string, at: number, receiver: string): { mark: DocumentMark; length: number } | undefined {
  if (text.startsWith('<<<', at)) return undefined;
  const [whole, dash, word] = matchAt(DOCUMENT_MARK, text, at) ?? [];
  if (whole === undefined || word === undefined) return undefined;
  const restOfLine = text.slice(at + whole.length, endOfLine(text, at));
  const delimiter = word.replace(/'([^']*)'|"([^"]*)"|\\(.)/g, '$1$2$3');
  const mark = { receiver, restOfLine, delimiter, isLiteral: /['"\\]/.test(word), isIndented: dash === '-' };
  return { mark, length: whole.length };
}

/** Reads the documents whose marks stand on the line that ends at `newline`. */
function readDocuments(text: string, newline: number, marks: readonly DocumentMark[]) {
  const documents: HereDocument[] = [];
  let [next, isUnclear] = [newline + 1, false];
  for (const mark of marks) {
    const isDelimiter = (line: string) => (mark.isIndented ? line.trimStart() : line) === mark.delimiter;
    const start = next;
    let line = start;
    for (;;) {
      const end = endOfLine(text, line);
      const isContinued = !mark.isLiteral && line > start && isEscaped(text, line - 1);
      const isEnd = !isContinued && isDelimiter(text.slice(line, end));
      next = Math.min(end + 1, text.length);
      if (isEnd || end === text.length) {
        const body = text.slice(start, isEnd ? line : end);
        const joined = body.replaceAll('\\\n', '').split('\n');
        isUnclear ||= !mark.isLiteral && joined.some(isDelimiter);
        isUnclear ||= mark.isIndented && text.slice(next).split('\n').some(isDelimiter);
        documents.push({ ...mark, body, isLast: text.slice(next).trim() === '' });
        break;
      }
      line = end + 1;
    }
  }
  return { documents, next, isUnclear };
}

/** Reads from just after an opening parenthesis to the one that closes it, or to the end. */
export function readParenGroup(text: string, start: number, level = 0): Group {
  let [depth, quote, marks] = [1, '', [] as DocumentMark[]];
  for (let at = start; at < text.length && level < MAX_GROUPS; at++) {
    const char = text[at];
    if (quote === "'") {
      if (char === "'") quote = '';
    } else if (char === '\\') at++;
    else if (char === '`') at = readBacktick(text, at + 1).next - 1;
    else if (char === '$' && text[at + 1] === '(') at = readParenGroup(text, at + 2, level + 1).next - 1;
    else if (quote === '"') {
      if (char === '"') quote = '';
    } else if (char === '$' && text[at + 1] === "'") at += (matchAt(ANSI_QUOTES, text, at)?.[0].length ?? 1) - 1;
    else if (char === '"' || char === "'") quote = char;
    else if (char === '#' && beginsWord(text, at)) at = endOfLine(text, at) - 1;
    else if (char === '<') {
      const found = readMark(text, at, '');
      if (found) marks.push(found.mark);
      at += found ? found.length - 1 : text.startsWith('<<<', at) ? 2 : 0;
    } else if (char === '\n' && marks.length > 0) {
      at = readDocuments(text, at, marks).next - 1;
      marks = [];
    } else if (char === '(') depth++;
    else if (char === ')' && --depth === 0) return { content: text.slice(start, at), next: at + 1, isClosed: true };
  }
  return { content: text.slice(start), next: text.length, isClosed: false };
}

/** Reads from just after a backquote to the next; what was escaped for the outer shell no longer is. */
export function readBacktick(text: string, start: number): Group {
  let end = start;
  while (end < text.length && text[end] !== '`') end += text[end] === '\\' ? 2 : 1;
  const content = text.slice(start, end).replace(/\\([`\\$])/g, '$1');
  return { content, next: Math.min(end + 1, text.length), isClosed: end < text.length };
}

/** "${ command; }", which newer shells run in place. */
function readBraceCommand(text: string, start: number): string {
  let [depth, end] = [1, start];
  for (; end < text.length && depth > 0; end++) depth += text[end] === '{' ? 1 : text[end] === '}' ? -1 : 0;
  return text.slice(start, end);
}

export function scan(text: string): Scan {
  const pipelines: string[][] = [];
  const inners: string[] = [];
  const documents: HereDocument[] = [];
  const braces: ('group' | 'word')[] = [];
  let [current, quote, isUnclear] = ['', '', false];
  let [rest, restStart] = ['', 0];
  let pipeline: string[] = [];
  let marks: DocumentMark[] = [];

  const endSegment = () => {
    const segment = current.trim();
    if (segment !== '') pipeline.push(segment);
    current = '';
  };
  const endPipeline = () => {
    endSegment();
    if (pipeline.length > 0) pipelines.push(pipeline);
    pipeline = [];
  };
  const readInner = (group: Group) => {
    const { content } = group;
    isUnclear ||= !group.isClosed || CASE_WORD.test(content);
    const isArithmetic =
      group.isClosed && content.startsWith('(') && readParenGroup(content, 1).next === content.length;
    if (isArithmetic) inners.push(...scan(content.slice(1, -1).replaceAll('#', ' ')).inners);
    else inners.push(content);
    return group.next;
  };
  /** Where "#" or "<<" may be part of a sum or of a variable's form. */
  const isInExpression = (at: number) => {
    const line = text.slice(text.lastIndexOf('\n', at - 1) + 1, at);
    return line.lastIndexOf('${') > line.lastIndexOf('}') || line.lastIndexOf('((') > line.lastIndexOf('))');
  };

  for (let at = 0; at < text.length; at++) {
    const ordinary = quote === "'" ? undefined : matchAt(ORDINARY, text, at)?.[0];
    if (ordinary) {
      current += ordinary;
      at += ordinary.length - 1;
      continue;
    }
    const char = text[at] ?? '';
    const next = text[at + 1];
    /** Copies up to there. */
    const copyTo = (end: number) => {
      current += text.slice(at, end);
      at = end - 1;
    };
    if (quote === "'") {
      if (char === "'") quote = '';
      current += char;
    } else if (char === '\\' && next !== undefined) copyTo(at + 2);
    else if (char === '$' && next === '(') copyTo(readInner(readParenGroup(text, at + 2)));
    else if (char === '`') copyTo(readInner(readBacktick(text, at + 1)));
    else if (char === '$' && next === '{' && /[\s|]/.test(text[at + 2] ?? '')) {
      inners.push(readBraceCommand(text, at + 3));
      current += char;
    } else if (quote === '"') {
      if (char === '"') quote = '';
      current += char;
    } else if (char === '$' && next === "'") {
      const quoted = matchAt(ANSI_QUOTES, text, at)?.[0] ?? char;
      // Only some shells know this kind of quotes.
      isUnclear ||= quoted.includes("\\'");
      copyTo(at + quoted.length);
    }
    else if (char === '"' || char === "'") {
      quote = char;
      current += char;
    } else if (char === '#' && beginsWord(text, at)) {
      isUnclear ||= isInExpression(at);
      at = endOfLine(text, at) - 1;
    } else if ((char === '<' || char === '>') && next === '(') copyTo(readInner(readParenGroup(text, at + 2)));
    else if (char === '<' && next === '<') {
      const found = readMark(text, at, current);
      if (found) marks.push(found.mark);
      isUnclear ||= found !== undefined && isInExpression(at);
      copyTo(at + (found?.length ?? (text[at + 2] === '<' ? 3 : 2)));
    } else if (char === '{') {
      const expansion = matchAt(BRACE_EXPANSION, text, at)?.[0];
      if (expansion !== undefined && /^\{\}|,|\.\./.test(expansion)) copyTo(at + expansion.length);
      else if (/(?:^|[\s%?])$/.test(current)) {
        braces.push('group');
        endSegment();
      } else {
        braces.push('word');
        current += char;
      }
    } else if (char === '}') {
      if (braces.pop() === 'group') endSegment();
      else current += char;
    } else if (char === '(' || char === ')') endSegment();
    else if (char === '\n') {
      endPipeline();
      if (marks.length === 0) continue;
      const read = readDocuments(text, at, marks);
      documents.push(...read.documents);
      isUnclear ||= read.isUnclear;
      marks = [];
      rest += text.slice(restStart, at + 1);
      restStart = read.next;
      at = read.next - 1;
    } else if (char === ';') endPipeline();
    else if (char === '&' && next === '&') {
      endPipeline();
      at++;
    } else if (char === '&' && next !== '>' && text[at - 1] !== '>') endPipeline();
    else if (char === '|' && next === '|') {
      endPipeline();
      at++;
    } else if (char === '|' && text[at - 1] !== '>') {
      endSegment();
      if (next === '&') at++;
    } else current += char;
  }
  endPipeline();
  return { pipelines, inners, documents, rest: rest + text.slice(restStart), isUnclear };
}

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

export const hasUnsafeShellSyntax = (text: string): boolean => scanUnsafe(text, 'posix') || scanUnsafe(text, 'windows');
