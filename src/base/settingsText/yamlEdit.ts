// Changes the text of a YAML file so that it reads as wanted, by replacing no more than the changed values: comments,
// order, indentation, quotes and line ends of everything else stay as they are.

import { isDeepStrictEqual } from 'node:util';
import {
  isCollection,
  isMap,
  isPair,
  isScalar,
  isSeq,
  type Node,
  type Pair,
  parseDocument,
  stringify,
  visit,
} from 'yaml';

/** What a file of settings holds, as plain data. */
export type Settings = Record<string, unknown>;

export const isSettings = (value: unknown): value is Settings =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

const DEFAULT_INDENT = 2;
// Older YAML readers take "yes" or "1:30" for something else than text: such texts get quotes.
const format = { lineWidth: 0, minContentWidth: 0, aliasDuplicateObjects: false, compat: 'yaml-1.1' } as const;
const onOneLine = {
  ...format,
  collectionStyle: 'flow',
  doubleQuotedMinMultiLineLength: Number.MAX_SAFE_INTEGER,
} as const;

export function detectEol(text: string): '\r\n' | '\n' {
  const crlf = text.split('\r\n').length - 1;
  return crlf > text.split('\n').length - 1 - crlf ? '\r\n' : '\n';
}

/** `before` is what the text says now. */
export function editYaml(text: string, before: Settings, after: Settings): string {
  // Some editors begin every file with it. It takes up no column.
  const [byteOrderMark = ''] = /^\uFEFF/.exec(text) ?? [];
  const content = text.slice(byteOrderMark.length);
  const source = content === '' || content.endsWith('\n') ? content : content + detectEol(content);
  return byteOrderMark + spliced(source, new SourceText(source).changes(before, after));
}

/** Values that refer to others get these as values of their own. */
export function withoutAliases(text: string): string {
  const document = parseDocument(text);
  const splices: Splice[] = [];
  visit(document, {
    Alias: (_, alias) => {
      const [from = 0, to = 0] = alias.range ?? [];
      splices.push({ from, to, text: inline(alias.toJS(document)) });
    },
  });
  return spliced(text, splices);
}

interface Splice {
  readonly from: number;
  readonly to: number;
  readonly text: string;
}

function spliced(text: string, splices: readonly Splice[]): string {
  let result = '';
  let position = 0;
  for (const splice of splices.toSorted((one, other) => one.from - other.from)) {
    result += text.slice(position, splice.from) + splice.text;
    position = Math.max(position, splice.to);
  }
  return result + text.slice(position);
}

const cut = (from: number, to: number): Splice => ({ from, to, text: '' });
const insert = (at: number, text: string): Splice => ({ from: at, to: at, text });

class SourceText {
  readonly #text: string;
  readonly #top: Node | null;
  readonly #eol: string;
  readonly #indent: number;

  constructor(text: string) {
    this.#text = text;
    this.#top = parseDocument(text).contents;
    this.#eol = detectEol(text);
    const nested = pairsOf(this.#top).find(({ value }) => isMap(value) && !value.flow)?.value;
    this.#indent = (nested && this.#columnOf(nested)) || DEFAULT_INDENT;
  }

  changes(before: Settings, after: Settings): readonly Splice[] {
    if (this.#top && pairsOf(this.#top).length > 0 && keepsEntries(this.#top, before, after)) {
      return this.#mapChanges(this.#top, before, after);
    }
    const [from, to] = this.#top?.range ?? [this.#text.length, this.#text.length];
    return [cut(from, to), this.#insertLines(this.#endOfEntry(this.#top, 0), this.#lines(after, 0))];
  }

  #mapChanges(map: Node, before: Settings, after: Settings): readonly Splice[] {
    const pairs = pairsOf(map);
    const column = this.#columnOf(map);
    const changes = pairs.flatMap((pair) => {
      const name = nameOf(pair);
      if (!Object.hasOwn(after, name)) return [cut(this.#startOfLine(pair.key), this.#endOfEntry(pair, column))];
      return isDeepStrictEqual(before[name], after[name])
        ? []
        : this.#valueChanges(pair, before[name], after[name], map);
    });
    const names = new Set(pairs.map(nameOf));
    const added = Object.fromEntries(Object.entries(after).filter(([name]) => !names.has(name)));
    if (!takesLines(added)) return changes;
    const last = pairs.at(-1);
    const addition = isFlow(map)
      ? insert(this.#endOf(last), `, ${inline(added).slice(1, -1).trim()}`)
      : this.#insertLines(this.#endOfEntry(last, column), this.#lines(added, column));
    return [...changes, addition];
  }

  #valueChanges(pair: SourcePair, before: unknown, after: unknown, parent: Node): readonly Splice[] {
    const { key, value } = pair;
    if (isMap(value) && isSettings(before) && isSettings(after) && keepsEntries(value, before, after)) {
      if (takesLines(before) && takesLines(after)) return this.#mapChanges(value, before, after);
    }
    if (isSeq(value) && !isFlow(value) && Array.isArray(before) && Array.isArray(after) && continues(before, after)) {
      const column = this.#columnOf(value);
      return [this.#insertLines(this.#endOfEntry(pair, column), this.#lines(after.slice(before.length), column))];
    }
    // The whole value gives way: it stands beside the colon, or on the lines below, or isn't there at all.
    const colon = this.#text.indexOf(':', key.range[1]) + 1;
    const [blanks = ''] = /^[^\S\r\n]*/.exec(this.#text.slice(colon)) ?? [];
    const standsBeside = /[^\s#]/.test(this.#text.charAt(colon + blanks.length));
    const from = standsBeside || isFlow(parent) ? colon : this.#endOfLine(colon);
    const to = Math.max(from, this.#endOf(pair));
    if (isFlow(parent) || !takesLines(after)) return [insert(colon, (blanks || ' ') + inline(after)), cut(from, to)];
    const lines = this.#lines({ key: after }, this.#columnOf(key)).slice(1);
    return [cut(from, to), insert(this.#endOfLine(to), this.#eol + lines.join(this.#eol))];
  }

  #lines(value: Settings | unknown[], column: number): string[] {
    const lines = stringify(value, { ...format, indent: this.#indent })
      .replace(/\n$/, '')
      .split('\n');
    return lines.map((line) => line && ' '.repeat(column) + line);
  }

  #insertLines(at: number, lines: readonly string[]): Splice {
    return insert(at, lines.map((line) => line + this.#eol).join(''));
  }

  #startOfLine(node: Node): number {
    const [start = 0] = node.range ?? [];
    return start === 0 ? 0 : this.#text.lastIndexOf('\n', start - 1) + 1;
  }

  #columnOf(node: Node): number {
    return (node.range?.[0] ?? 0) - this.#startOfLine(node);
  }

  #endOfLine(offset: number): number {
    return offset + this.#text.slice(offset).search(/\r?\n|$/);
  }

  /** Right behind the last visible character. */
  #endOf(node: unknown): number {
    if (isPair(node)) return Math.max(this.#endOf(node.value), (node as SourcePair).key.range[1]);
    if (isCollection(node) && !isFlow(node) && node.items.length > 0) return this.#endOf(node.items.at(-1));
    return this.#text.slice(0, (node as Node | null)?.range?.[1]).trimEnd().length;
  }

  /** Where the next line begins. Deeper comments below an entry, such as settings switched off, belong to it. */
  #endOfEntry(entry: unknown, column: number): number {
    const last = lastIn(entry);
    if (keepsBlankLines(last, this.#text)) return (last as Node).range?.[1] ?? this.#text.length;
    const rest = new RegExp(`[^\\n]*\\n?(?:(?:[^\\S\\n]*\\n)* {${column + 1},}#[^\\n]*\\n)*`, 'y');
    rest.lastIndex = this.#endOf(entry);
    rest.test(this.#text);
    return rest.lastIndex;
  }
}

/** What the text of an entry ends with. */
function lastIn(node: unknown): unknown {
  if (isPair(node)) return lastIn(node.value);
  return isCollection(node) && !isFlow(node) && node.items.length > 0 ? lastIn(node.items.at(-1)) : node;
}

type SourcePair = Pair<Node & { readonly range: [number, number, number] }, Node | null>;

const pairsOf = (node: Node | null) => (isMap(node) ? (node.items as SourcePair[]) : []);
const nameOf = (pair: SourcePair) => String(pair.key.toJSON() ?? '');
const isFlow = (node: Node) => isCollection(node) && node.flow === true;
const takesLines = (value: unknown) => typeof value === 'object' && value !== null && Object.keys(value).length > 0;

/** Entries leave a map on one line only together with the others. */
const keepsEntries = (map: Node, before: Settings, after: Settings) =>
  !isFlow(map) || Object.keys(before).every((name) => Object.hasOwn(after, name));

const continues = (before: readonly unknown[], after: readonly unknown[]) =>
  before.length > 0 && isDeepStrictEqual(before, after.slice(0, before.length));

/** A value on a single line that stands well everywhere. */
function inline(value: unknown): string {
  const write = (style: object) => stringify([value], { ...onOneLine, ...style }).trim();
  const written = write({});
  const line = written.includes('\n') ? write({ defaultStringType: 'QUOTE_DOUBLE', defaultKeyType: 'PLAIN' }) : written;
  return line.slice(1, -1).trim();
}

/** A text that keeps the blank lines below it. */
const keepsBlankLines = (node: unknown, text: string) =>
  isScalar(node) && /^[|>]\d?\+/.test(text.slice(node.range?.[0], node.range?.[1]));
