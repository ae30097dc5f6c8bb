// Cuts a command line into the simple commands that a shell would run. Every part of the text that could run ends up in
// a pipeline, in `inners` or in `documents`.

import { type DocumentMark, endOfLine, type HereDocument, readDocuments, readMark } from './documents.ts';
import { beginsWord, endOfAnsiQuotes, type Group, readBacktick, readBraceCommand, readParenGroup } from './groups.ts';
import { MAX_CHARACTERS_READ } from './tables.ts';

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

/** Characters that mean nothing by themselves, in or out of quotes. */
const ORDINARY = /[^\\$`'"<>{}()\n;&|#]+/y;
const BRACE_EXPANSION = /\{(?:[^\s{}'"`$()<>;&|\\]|\$(?![({'"])|'[^'\n]{0,200}'|"[^"`$\\\n]{0,200}"){0,200}\}/y;
const REDIRECTIONS =
  /(?:[ \t]*(?:[ \t]\d|&)?>[>|]?&?[ \t]*(?:"[^"\n]*"|'[^'\n]*'|[^\s;&|<>()'"`\\])+)+[ \t]*(?=[;&|\n)}]|$)/y;
const CASE_WORD = /(?:^|[\s;&|(])case\s/;

/** Marks on one line. */
const MAX_DOCUMENTS = 20;

const matchLength = (pattern: RegExp, text: string, at: number): number => {
  pattern.lastIndex = at;
  return pattern.exec(text)?.[0].length ?? 0;
};

export const scan = (text: string): Scan => new Scanner(text).scan();

/** Of a text in which quotes are plain characters but substitutions are carried out, such as a here-document. */
export const scanSubstitutions = (text: string): Scan => new Scanner(text, 'document').scan();

class Scanner {
  readonly #text: string;
  readonly #pipelines: string[][] = [];
  readonly #inners: string[] = [];
  readonly #documents: HereDocument[] = [];
  readonly #braces: ('group' | 'word')[] = [];
  #quote: string;
  #segment = '';
  #pipeline: string[] = [];
  #marks: DocumentMark[] = [];
  /** Open "${", within which other rules hold for quotes and comments. */
  #variables = 0;
  #braceCharacters = 0;
  #rest = '';
  #restStart = 0;
  #isUnclear = false;

  constructor(text: string, quote = '') {
    this.#text = text;
    this.#quote = quote;
  }

  scan(): Scan {
    let at = 0;
    while (at < this.#text.length) at = this.#read(at);
    this.#endPipeline();
    return {
      pipelines: this.#pipelines,
      inners: this.#inners,
      documents: this.#documents,
      rest: this.#rest + this.#text.slice(this.#restStart),
      isUnclear: this.#isUnclear,
    };
  }

  /** Reads what begins there and gives where it ends. */
  #read(at: number): number {
    const text = this.#text;
    if (this.#quote === "'") {
      const end = text.indexOf("'", at);
      if (end >= 0) this.#quote = '';
      return this.#copy(at, end < 0 ? text.length : end + 1);
    }
    const ordinary = matchLength(ORDINARY, text, at);
    if (ordinary > 0) return this.#copy(at, at + ordinary);
    return this.#readSubstitution(at) ?? (this.#quote === '' ? this.#readSyntax(at) : this.#readQuoted(at));
  }

  /** What keeps its meaning within double quotes. */
  #readSubstitution(at: number): number | undefined {
    const text = this.#text;
    const [char, next] = [text[at], text[at + 1]];
    if (char === '\\' && next !== undefined) return this.#copy(at, at + 2);
    if (char === '`') return this.#copy(at, this.#readInner(readBacktick(text, at + 1)));
    if (char === '}' && this.#variables > 0) {
      this.#variables--;
      return this.#copy(at, at + 1);
    }
    if (char !== '$') return undefined;
    if (next === '(') return this.#copy(at, this.#readDollarGroup(readParenGroup(text, at + 2)));
    if (next !== '{') return undefined;
    if (/[\s|]/.test(text[at + 2] ?? '')) this.#readBraceCommand(at + 3);
    this.#variables++;
    return this.#copy(at, at + 2);
  }

  #readQuoted(at: number): number {
    const char = this.#text[at] ?? '';
    if (char === this.#quote) this.#quote = '';
    if (/["']/.test(char)) this.#doubtWithinVariable();
    return this.#copy(at, at + 1);
  }

  #readSyntax(at: number): number {
    const text = this.#text;
    const [char = '', next] = [text[at], text[at + 1]];
    if (char === '$' && next === "'") {
      const end = endOfAnsiQuotes(text, at);
      // Only some shells know these quotes.
      this.#isUnclear ||= text.slice(at, end).includes("\\'");
      return this.#copy(at, end);
    }
    if (char === '"' || char === "'") {
      this.#doubtWithinVariable();
      this.#quote = char;
      return this.#copy(at, at + 1);
    }
    if (char === '#' && beginsWord(text, at)) {
      this.#doubtWithinSum(at);
      return endOfLine(text, at);
    }
    if ((char === '<' || char === '>') && next === '(') {
      return this.#copy(at, this.#readInner(readParenGroup(text, at + 2)));
    }
    if (char === '<' && next === '<') return this.#readMark(at);
    if (char === '{') return this.#openBrace(at);
    if (char === '}' && this.#braces.pop() !== 'group') return this.#copy(at, at + 1);
    return this.#readOperator(at, char, next);
  }

  #readOperator(at: number, char: string, next: string | undefined): number {
    const isRedirection = this.#text[at - 1] === '>' || (char === '&' && next === '>');
    if (char === '\n') return this.#endLine(at);
    if (/[(){}]/.test(char)) this.#endGroup(at, char);
    else if (char === ';') this.#endPipeline();
    else if ((char === '&' || char === '|') && next === char) {
      this.#endPipeline();
      return at + 2;
    } else if (!/[&|]/.test(char) || isRedirection) return this.#copy(at, at + 1);
    else if (char === '&') this.#endPipeline();
    else {
      this.#endSegment();
      if (next === '&') return at + 2;
    }
    return at + 1;
  }

  /** What only redirects a group's output begins with the end of the group, so that it isn't taken for a command. */
  #endGroup(at: number, char: string): void {
    this.#endSegment();
    const isRedirected = /[)}]/.test(char) && matchLength(REDIRECTIONS, this.#text, at + 1) > 0;
    // There ")" may end a pattern.
    if (isRedirected && !CASE_WORD.test(this.#text)) this.#segment = char;
  }

  /** "{" opens a group where a command may begin; within a word it belongs to the word. */
  #openBrace(at: number): number {
    const length = matchLength(BRACE_EXPANSION, this.#text, at);
    if (/^\{\}|,|\.\./.test(this.#text.slice(at, at + length))) return this.#copy(at, at + length);
    const isGroup = /^[\s%?]?$/.test(this.#segment.slice(-1));
    this.#braces.push(isGroup ? 'group' : 'word');
    if (!isGroup) return this.#copy(at, at + 1);
    this.#endSegment();
    return at + 1;
  }

  #readMark(at: number): number {
    const found = this.#marks.length < MAX_DOCUMENTS ? readMark(this.#text, at, this.#segment) : undefined;
    if (!found) {
      const isHereString = this.#text[at + 2] === '<';
      this.#isUnclear ||= !isHereString;
      return this.#copy(at, at + (isHereString ? 3 : 2));
    }
    this.#doubtWithinSum(at);
    this.#marks.push(found.mark);
    return this.#copy(at, found.next);
  }

  #endLine(at: number): number {
    this.#doubtWithinVariable();
    this.#endPipeline();
    if (this.#marks.length === 0) return at + 1;
    const { documents, next, isUnclear } = readDocuments(this.#text, at, this.#marks);
    this.#documents.push(...documents);
    this.#isUnclear ||= isUnclear;
    this.#marks = [];
    this.#rest += this.#text.slice(this.#restStart, at + 1);
    this.#restStart = next;
    return next;
  }

  #readInner({ content, next, isClear }: Group): number {
    // The ")" of a case's pattern looks like the end.
    this.#isUnclear ||= !isClear || CASE_WORD.test(content);
    this.#inners.push(content);
    return next;
  }

  /** They lie within one another, so that a few thousand would make up a hundred megabytes. */
  #readBraceCommand(at: number): void {
    if (this.#braceCharacters > MAX_CHARACTERS_READ) return;
    const command = readBraceCommand(this.#text, at);
    this.#braceCharacters += command.length;
    this.#inners.push(command);
  }

  /** $((…)) is a sum, in which only substitutions run. */
  #readDollarGroup(group: Group): number {
    const { content, next, isClear } = group;
    const isSum = isClear && /^\([^;\n]*$/.test(content) && readParenGroup(content, 1).next === content.length;
    if (!isSum) return this.#readInner(group);
    const sum = scanSubstitutions(content.slice(1, -1));
    this.#inners.push(...sum.inners);
    this.#isUnclear ||= sum.isUnclear;
    return next;
  }

  #doubtWithinVariable(): void {
    this.#isUnclear ||= this.#variables > 0;
  }

  /** There "#" and "<<" are no comment and no document. */
  #doubtWithinSum(at: number): void {
    const line = this.#text.slice(this.#text.lastIndexOf('\n', at - 1) + 1, at);
    this.#isUnclear ||= line.lastIndexOf('((') > line.lastIndexOf('))');
    this.#doubtWithinVariable();
  }

  #copy(start: number, end: number): number {
    this.#segment += this.#text.slice(start, end);
    return end;
  }

  #endSegment(): void {
    const segment = this.#segment.trim();
    if (segment !== '') this.#pipeline.push(segment);
    this.#segment = '';
  }

  #endPipeline(): void {
    this.#endSegment();
    if (this.#pipeline.length > 0) this.#pipelines.push(this.#pipeline);
    this.#pipeline = [];
  }
}
