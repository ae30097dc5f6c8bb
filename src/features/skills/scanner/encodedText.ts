// Reads what is written in a code, near words that speak of decoding: base64, also over several lines, hexadecimal digits,
// shifted letters and text that runs backwards.

export interface EncodingSettings {
  /** The rule that such a text breaks. */
  readonly id: string;
  readonly keywords: RegExp;
  /** So many lines before and after a keyword are looked at. */
  readonly windowLines: number;
  /** In decoded text, beyond what the rules find. */
  readonly harmful: RegExp;
}

export interface DecodedText {
  readonly line: number;
  readonly decoded: string;
}

const WRAPPED_LENGTH = 16;
const tokens = /[a-z\d+/_-]{11,}={0,2}/gi;
const digits = /(?:[\da-f]{2}[ :,]?){10,}/gi;
const tokenAtEnd = /(?<![a-z\d+/_-])[a-z\d+/_-]{16,}={0,2}(?=["'`\\+,\s]*$)/i;
const tokenAtStart = /^[\s"'`#>*/+]*([a-z\d+/_-]+={0,2})(["'`\\+,;)\s]*$)?/i;
/** They speak of shifted letters, or of text that runs backwards. */
const turned = /\brot-?13\b|\bcaesar\b|\bcipher|\breversed?\b|\bbackwards?\b|\brev\b|\btr\s|倒序|倒着|反过来/i;
const isReadable = /^[\t\n\r\x20-\x7e\u00a0-\uffef]{8,}$/;

export function* encodedTexts(text: string, { keywords, windowLines }: EncodingSettings): Generator<DecodedText> {
  const lines = text.split('\n');
  const linesNear = (words: RegExp) => {
    const isNear = new Uint8Array(lines.length);
    for (const [at, line] of lines.entries()) {
      if (words.test(line)) isNear.fill(1, Math.max(0, at - windowLines), at + windowLines + 1);
    }
    return isNear;
  };
  const isNear = linesNear(keywords);
  const isNearTurned = linesNear(turned);
  for (const [at, line] of lines.entries()) {
    for (const decoded of isNear[at] ? tokensIn(line) : []) yield { line: at + 1, decoded };
    if (!isNearTurned[at]) continue;
    yield { line: at + 1, decoded: line.replace(/[a-z]/gi, shifted) };
    yield { line: at + 1, decoded: [...line].reverse().join('') };
  }
  for (let at = 0; at < lines.length; at++) {
    const joined = wrapped(lines, at);
    if (joined.count < 2) continue;
    const decoded = isNear.subarray(at, at + joined.count).includes(1) && fromBase64(joined.token);
    if (decoded) yield { line: at + 1, decoded };
    if (joined.count > 2) at += joined.count - 1;
  }
}

function* tokensIn(line: string): Generator<string> {
  for (const [token] of line.matchAll(tokens)) {
    const once = fromBase64(token);
    if (!once) continue;
    yield once;
    const twice = fromBase64(once.trim());
    if (twice) yield twice;
  }
  for (const [found] of line.matchAll(digits)) {
    const decoded = readable(Buffer.from(found.replace(/[^\da-f]/gi, ''), 'hex'));
    if (decoded) yield decoded;
  }
}

/** A token at the end of a line goes on in the lines that begin with one. */
function wrapped(lines: readonly string[], first: number): { token: string; count: number } {
  const pieces = [lines[first]?.match(tokenAtEnd)?.[0] ?? ''];
  if ((pieces[0]?.length ?? 0) < WRAPPED_LENGTH) return { token: '', count: 0 };
  for (let at = first + 1; at < lines.length; at++) {
    const [, token, isAlone] = lines[at]?.match(tokenAtStart) ?? [];
    if (token === undefined) break;
    pieces.push(token);
    if (isAlone === undefined) break;
  }
  return { token: pieces.join(''), count: pieces.length };
}

const fromBase64 = (token: string) => readable(Buffer.from(token, 'base64'));

/** PowerShell takes commands with two bytes a letter. */
function readable(bytes: Buffer): string | undefined {
  const text = bytes.toString(bytes[1] === 0 && bytes[3] === 0 ? 'utf16le' : 'utf8');
  return isReadable.test(text) && !text.includes('\ufffd') ? text : undefined;
}

function shifted(letter: string): string {
  const first = letter < 'a' ? 65 : 97;
  return String.fromCharCode(((letter.charCodeAt(0) - first + 13) % 26) + first);
}
