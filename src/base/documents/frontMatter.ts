// The header of a `SKILL.md`: a small part of YAML between two lines of dashes, read as leniently as people write it. Each
// value becomes one line. No text makes it fail: what isn't understood is left out or taken literally.

export interface SkillFrontmatter {
  readonly hasFrontmatter: boolean;
  /** As it stands between the two lines of dashes. */
  readonly block: string;
  /** Of a key that stands there twice, the last one. */
  readonly fields: ReadonlyMap<string, string>;
  /** What follows the header, or all of the text. */
  readonly body: string;
}

interface Scalar {
  readonly value: string;
  /** The line after it. */
  readonly next: number;
}

const fence = /^---[ \t]*$/;
const keyLine = /^([A-Za-z0-9_-]+)[ \t]*:(?=\s|$)(.*)$/s;
const blockScalar = /^[|>](?:[+-]?\d?|\d[+-])(?:\s+#.*)?$/;
const descriptionKey = /^description(?:$|[_-])/i;
/** A list, brackets, or a key of its own. */
const nestedValue = /^(?:-(?:\s|$)|[[{]|[^\s#'"[\]{}][^#]*?:(?:\s|$))/;
const whiteSpace = /[\s\u0085]+/g;
const lineBreakOrTab = /[\t\n\v\f\r\u0085\u2028\u2029]/;

const isBlank = (line: string) => line.trim() === '';
const isIndented = (line: string) => /^[ \t]/.test(line) && !isBlank(line);
const isComment = (line: string) => line.trimStart().startsWith('#');

export function parseSkillFrontmatter(text: string): SkillFrontmatter {
  const whole = text.replace(/^\ufeff/, '').replaceAll('\r\n', '\n');
  const lines = fence.test(whole.slice(0, Math.max(whole.indexOf('\n'), 0))) ? whole.split('\n') : [];
  const end = lines.findIndex((line, at) => at > 0 && fence.test(line));
  if (end < 2) return { hasFrontmatter: false, block: '', fields: new Map(), body: whole };
  const header = lines.slice(1, end);
  return {
    hasFrontmatter: true,
    block: header.join('\n'),
    fields: readFields(header),
    body: lines.slice(end + 1).join('\n'),
  };
}

function readFields(lines: readonly string[]): Map<string, string> {
  const fields = new Map<string, string>();
  for (let row = 0; row < lines.length; ) {
    const [, key, rest = ''] = keyLine.exec(lines[row] ?? '') ?? [];
    if (key === undefined) {
      row += 1;
      continue;
    }
    const { value, next } = readValue(lines, row, key, rest.trimStart());
    fields.set(key, value);
    row = next;
  }
  return fields;
}

function readValue(lines: readonly string[], row: number, key: string, start: string): Scalar {
  if (start !== '' && !start.startsWith('#')) return readScalar(lines, row, start);
  const lead = nextIndex(lines, row + 1, (line) => !isBlank(line) && !isComment(line));
  const line = lines[lead] ?? '';
  if (!isIndented(line)) return { value: '', next: lead };
  const text = line.trimStart();
  if (!descriptionKey.test(key) && nestedValue.test(text)) return { value: '', next: afterIndented(lines, lead) };
  return readScalar(lines, lead, text);
}

/** `start` is the end of the line, from the first character of the value. */
function readScalar(lines: readonly string[], row: number, start: string): Scalar {
  const quote = start[0];
  if (quote === '"' || quote === "'") {
    const column = (lines[row] ?? '').length - start.length + 1;
    const quoted = readQuoted(lines, row, column, quote);
    if (quoted) return { value: flattened(quoted.value), next: quoted.row + 1 };
    const open = start.slice(1).trimEnd();
    return { value: flattened(open.replace(/['"]$/, '')), next: row + 1 };
  }
  if (blockScalar.test(start.trim())) {
    const next = afterIndented(lines, row + 1);
    const text = lines.slice(row + 1, next).join(' ');
    return { value: text.replace(whiteSpace, ' ').trim(), next };
  }
  const next = nextIndex(lines, row + 1, (line) => !isBlank(line) && (!isIndented(line) || isComment(line)));
  const more = lines.slice(row + 1, next).filter((line) => !isBlank(line));
  return { value: flattened([start, ...more].map((line) => line.trim()).join(' ')), next };
}

const afterIndented = (lines: readonly string[], from: number) =>
  nextIndex(lines, from, (line) => !isBlank(line) && !isIndented(line));

function nextIndex(lines: readonly string[], from: number, isFound: (line: string) => boolean): number {
  let at = from;
  while (at < lines.length && !isFound(lines[at] ?? '')) at += 1;
  return at;
}

/** Line breaks and tabs become blanks; blanks within a line stay. */
const flattened = (value: string) => value.replace(whiteSpace, (run) => (lineBreakOrTab.test(run) ? ' ' : run)).trim();

const namedEscapes: Readonly<Record<string, string>> = {
  '0': '\0',
  a: '\x07',
  b: '\b',
  t: '\t',
  '\t': '\t',
  n: '\n',
  v: '\v',
  f: '\f',
  r: '\r',
  e: '\x1b',
  ' ': ' ',
  '"': '"',
  '/': '/',
  '\\': '\\',
  N: '\u0085',
  _: '\u00a0',
  L: '\u2028',
  P: '\u2029',
};
const codeEscape = /(?:x([\da-fA-F]{2})|u([\da-fA-F]{4})|U([\da-fA-F]{8}))/y;

/**
 * A text in quotes, read from behind the opening one, with the line of the closing one. Nothing when that is missing or
 * followed by more than a comment.
 */
export function readQuoted(
  lines: readonly string[],
  row: number,
  column: number,
  quote: string,
): { readonly value: string; readonly row: number } | null {
  let value = '';
  for (let at = row, from = column; at < lines.length; ) {
    const line = lines[at] ?? '';
    /** Blanks at the end of a line don't count. */
    let held = '';
    let isBreakEscaped = false;
    for (let next = from; next < line.length; ) {
      const character = line[next] ?? '';
      if (character === ' ' || character === '\t') {
        held += character;
        next += 1;
        continue;
      }
      value += held;
      held = '';
      if (character === quote && !(quote === "'" && line[next + 1] === "'")) {
        return /^(?:\s*$|\s+#)/.test(line.slice(next + 1)) ? { value, row: at } : null;
      }
      const isEscape = quote === '"' && character === '\\';
      if (isEscape && next === line.length - 1) {
        isBreakEscaped = true;
        break;
      }
      const escaped = isEscape ? readEscape(line, next + 1) : undefined;
      value += escaped?.text ?? character;
      next = escaped?.end ?? next + (character === quote ? 2 : 1);
    }
    const filled = nextIndex(lines, at + 1, (other) => !isBlank(other));
    const blankLines = filled - at - 1;
    value += blankLines === 0 && !isBreakEscaped ? ' ' : '\n'.repeat(blankLines);
    at = filled;
    from = (lines[at] ?? '').search(/\S/);
  }
  return null;
}

function readEscape(line: string, at: number): { readonly text: string; readonly end: number } | undefined {
  const named = Object.hasOwn(namedEscapes, line[at] ?? '') ? namedEscapes[line[at] ?? ''] : undefined;
  if (named !== undefined) return { text: named, end: at + 1 };
  codeEscape.lastIndex = at;
  const [, two, four, eight] = codeEscape.exec(line) ?? [];
  const digits = two ?? four ?? eight;
  const code = Number.parseInt(digits ?? '', 16);
  if (digits === undefined || code > 0x10ffff) return undefined;
  return { text: String.fromCodePoint(code), end: at + 1 + digits.length };
}
