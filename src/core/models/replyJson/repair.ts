// Turns what models write for JSON into JSON: other quotes, raw line breaks in strings, full-width punctuation, comments,
// surplus commas, and a reply that was cut off. What it can't mend, such as names without quotes, stays as it is.

/** What opens a string, and what closes it then. */
const STRING_QUOTES: ReadonlyMap<string, string> = new Map([
  ['"', '"'],
  ['“', '“”'],
  ['”', '“”'],
  ["'", "'"],
  ['‘', '‘’'],
  ['’', '‘’'],
]);
const COMMENT = String.raw`\/\/[^\n]*|\/\*[\s\S]*?(?:\*\/|$)`;
const TOKEN = new RegExp(String.raw`${COMMENT}|\s+|["“”'‘’{}[\],:：，/]|[^\s"“”'‘’{}[\],:：，/]+`, 'y');
const PLAIN: ReadonlyMap<string, string> = new Map([
  ['：', ':'],
  ['，', ','],
]);
const KNOWN_ESCAPE = /\\(?:["\\/bfnrt]|u[\da-fA-F]{4})/y;
const CUT_ESCAPE = /\\(?:u[\da-fA-F]{0,3})?$/y;

/** The result is not promised to parse. */
export function repairAlmostJson(almost: string): string {
  // A piece each for a string, a mark, blank space and anything else, so that the end can be looked at without searching.
  const pieces: string[] = [];
  const open: string[] = [];
  let at = 0;
  while (at < almost.length) {
    const token = matchAt(TOKEN, almost, at);
    const closers = STRING_QUOTES.get(token);
    if (closers) {
      const string = readString(almost, at + 1, closers);
      pieces.push(string.json);
      at = string.end;
      continue;
    }
    at += token.length;
    if (token.startsWith('//') || token.startsWith('/*')) continue;
    if (token === '{' || token === '[') open.push(token);
    if (token === '}' || token === ']') {
      open.pop();
      dropComma(pieces);
    }
    pieces.push(PLAIN.get(token) ?? token);
  }
  dropComma(pieces);
  dropLoneKey(pieces);
  dropComma(pieces);
  const closing = open.reverse().map((bracket) => (bracket === '[' ? ']' : '}'));
  return [...pieces, ...closing].join('');
}

function matchAt(sticky: RegExp, text: string, at: number): string {
  sticky.lastIndex = at;
  return sticky.test(text) ? text.slice(at, sticky.lastIndex) : '';
}

/** The string whose content begins at `start`, in JSON; one that the text cuts off is closed. */
function readString(text: string, start: number, closers: string): { readonly json: string; readonly end: number } {
  let json = '"';
  let copied = start;
  let at = start;
  while (at < text.length) {
    const character = text.charAt(at);
    const isCloser = closers.includes(character);
    if (!isCloser && character >= ' ' && character !== '"' && character !== '\\') {
      at++;
      continue;
    }
    json += text.slice(copied, at);
    if (isCloser) return { json: `${json}"`, end: at + 1 };
    const [source, written] = character === '\\' ? readEscape(text, at) : [character, escaped(character)];
    json += written;
    at += source.length;
    copied = at;
  }
  return { json: `${json}${text.slice(copied)}"`, end: at };
}

const escaped = (character: string): string => JSON.stringify(character).slice(1, -1);

/** What stands there, and what JSON has for it: it knows no `\'`, and the `\d` of a pattern only as `\\d`. */
function readEscape(text: string, at: number): readonly [source: string, written: string] {
  const known = matchAt(KNOWN_ESCAPE, text, at);
  if (known) return [known, known];
  const cut = matchAt(CUT_ESCAPE, text, at);
  if (cut) return [cut, ''];
  const next = text.charAt(at + 1);
  return STRING_QUOTES.has(next) ? [`\\${next}`, next] : ['\\', '\\\\'];
}

const isBlank = (piece: string | undefined): boolean => piece !== undefined && piece.trim() === '';

/** Where the blank space before `end` begins. */
function beforeBlank(pieces: readonly string[], end: number): number {
  let at = end;
  while (isBlank(pieces[at - 1])) at--;
  return at;
}

function dropComma(pieces: string[]): void {
  const end = beforeBlank(pieces, pieces.length);
  if (pieces[end - 1] === ',') pieces.length = end - 1;
}

/** A name whose value never came. */
function dropLoneKey(pieces: string[]): void {
  const colon = beforeBlank(pieces, pieces.length) - 1;
  const key = beforeBlank(pieces, colon) - 1;
  if (pieces[colon] !== ':' || !pieces[key]?.startsWith('"')) return;
  const start = beforeBlank(pieces, key);
  pieces.length = pieces[start - 1] === ',' ? start - 1 : start;
}
