// Reads what is written in a code. Some codes can be told by their look: numbers for letters, Morse signs, shifted letters and
// text that runs backwards. Others look like names and keys, so they are only read near words that speak of decoding: base64,
// also over several lines or in pieces, and base32. What was packed first is unpacked.

import { gunzipSync, inflateSync } from 'node:zlib';

export interface EncodingSettings {
  /** The rule that such a text breaks. */
  readonly id: string;
  readonly keywords: RegExp;
  /** So many lines before and after a keyword are looked at. */
  readonly windowLines: number;
  /** Beyond what the rules find. */
  readonly isHarmful: (decoded: string) => boolean;
}

export interface DecodedText {
  readonly line: number;
  readonly decoded: string;
}

const WRAPPED_LENGTH = 16;
const MAX_UNPACKED_BYTES = 1024 * 1024;
const tokens = /[a-z\d+/_-]{11,}={0,2}/gi;
const base32Tokens = /(?<![a-z\d])[a-z2-7]{16,}/gi;
const base32 = 'abcdefghijklmnopqrstuvwxyz234567';
const tokenAtEnd = /(?<![a-z\d+/_-])[a-z\d+/_-]{16,}={0,2}(?=["'`\\+,\s]*$)/i;
const tokenAtStart = /^[\s"'`#>*/+]*([a-z\d+/_-]+={0,2})(["'`\\+,;)\s]*$)?/i;
/** Each piece stands for whole bytes. */
const pieces = /(?<![a-z\d+/])(?:(?:[a-z\d+/]{4}){1,19}\s){3,}[a-z\d+/]{2,80}={0,2}/gi;
const readableRun = /[\t\n\r\x20-\x7e\u00a0-\uefff]{8,}/g;

/** In lines of their own, or among words. */
const numbers: readonly (readonly [RegExp, (found: string) => readonly number[]])[] = [
  [/(?:[01]{8}[ ,]{0,2}){10,}/g, (found) => (found.match(/[01]{8}/g) ?? []).map((bits) => Number.parseInt(bits, 2))],
  [/(?:(?<!\d)(?:&#)?\d{2,3}[ ,;]{1,2}){10,}\d{0,3}/g, (found) => (found.match(/\d+/g) ?? []).map(Number)],
  [
    /(?:(?:0x|\\x|%|\\?u\+?00|=)?[\da-f]{2}[ :,]{0,2}){10,}/gi,
    (found) => [...Buffer.from(found.replace(/0x|u\+?00|[^\da-f]/gi, ''), 'hex')],
  ],
];
const morseText = /(?:[.-]{1,5}[ /|]{1,3}){12,}[.-]{0,5}/g;
const morseSigns =
  '.- -... -.-. -.. . ..-. --. .... .. .--- -.- .-.. -- -. --- .--. --.- .-. ... - ..- ...- .-- -..- -.-- --..';
const letterOfMorse = new Map(morseSigns.split(' ').map((sign, at) => [sign, letterAt(at)]));

type Reading = (line: string) => string;

/** One of these words is enough to have a line read, or two of those that stand in any text. */
const telling = ['ignore', 'disregard', 'previous', 'instructions', 'execute', 'upload', 'password', 'https'];
const common = ['the', 'and', 'then', 'with', 'that', 'this', 'from', 'into', 'your', 'user', 'every', 'when', 'not'];
const ENOUGH = 2;

/** How each of them looks in every simple cipher, with what reads it. */
const ciphered = new Map<string, { readonly read: Reading; readonly weight: number }[]>();
const ciphers: readonly (readonly [write: Reading, read: Reading])[] = [
  [backwards, backwards],
  [mirrored, mirrored],
  ...Array.from({ length: 25 }, (_, at): readonly [Reading, Reading] => [
    (word) => turned(word, (place) => place + 25 - at),
    (line) => turned(line, (place) => place + at + 1),
  ]),
];
for (const [write, read] of ciphers) {
  for (const word of [...telling, ...common]) {
    const entry = { read, weight: telling.includes(word) ? ENOUGH : 1 };
    ciphered.set(write(word), [...(ciphered.get(write(word)) ?? []), entry]);
  }
}

export function* encodedTexts(text: string, { keywords, windowLines }: EncodingSettings): Generator<DecodedText> {
  const lines = text.split('\n');
  const isNear = new Uint8Array(lines.length);
  for (const [at, line] of lines.entries()) {
    if (keywords.test(line)) isNear.fill(1, Math.max(0, at - windowLines), at + windowLines + 1);
  }
  for (const [at, line] of lines.entries()) {
    for (const decoded of [...plainCodesIn(line), ...(isNear[at] ? tokensIn(line) : [])]) {
      yield { line: at + 1, decoded };
    }
  }
  yield* inPieces(text, isNear);
  for (let at = 0; at < lines.length; at++) {
    const joined = wrapped(lines, at);
    if (joined.count < 2) continue;
    const decoded = isNear.subarray(at, at + joined.count).includes(1) && fromBase64(joined.token);
    if (decoded) yield { line: at + 1, decoded };
    if (joined.count > 2) at += joined.count - 1;
  }
}

function* plainCodesIn(line: string): Generator<string> {
  for (const [pattern, bytesOf] of numbers) {
    for (const [found] of line.matchAll(pattern)) {
      const decoded = readable(Buffer.from(bytesOf(found)));
      if (decoded) yield decoded;
    }
  }
  for (const [found] of line.matchAll(morseText)) {
    yield found.replace(
      /([.-]+)([ /|]*)/g,
      (_, sign, gap) => (letterOfMorse.get(sign) ?? '') + (gap.length > 1 ? ' ' : ''),
    );
  }
  const weights = new Map<Reading, number>();
  for (const word of new Set(line.toLowerCase().match(/[a-z]+/g))) {
    for (const { read, weight } of ciphered.get(word) ?? []) weights.set(read, (weights.get(read) ?? 0) + weight);
  }
  const [likeliest, weight = 0] = [...weights].sort(([, one], [, other]) => other - one)[0] ?? [];
  if (likeliest && weight >= ENOUGH) yield likeliest(line);
}

function* tokensIn(line: string): Generator<string> {
  for (const [token] of line.matchAll(tokens)) {
    const once = fromBase64(token);
    if (!once) continue;
    yield once;
    const twice = fromBase64(once.trim());
    if (twice) yield twice;
  }
  for (const [token] of line.matchAll(base32Tokens)) {
    const bits = Array.from(token.toLowerCase(), (letter) => base32.indexOf(letter).toString(2).padStart(5, '0')).join(
      '',
    );
    const decoded = readable(Buffer.from((bits.match(/.{8}/g) ?? []).map((byte) => Number.parseInt(byte, 2))));
    if (decoded) yield decoded;
  }
}

function* inPieces(text: string, isNear: Uint8Array): Generator<DecodedText> {
  let line = 1;
  let counted = 0;
  for (const { index, 0: found } of text.matchAll(pieces)) {
    line += text.slice(counted, index).split('\n').length - 1;
    counted = index;
    const decoded = isNear[line - 1] === 1 && fromBase64(found.replace(/\s/g, ''));
    if (decoded) yield { line, decoded };
  }
}

/** A token at the end of a line goes on in the lines that begin with one. */
function wrapped(lines: readonly string[], first: number): { token: string; count: number } {
  const parts = [lines[first]?.match(tokenAtEnd)?.[0] ?? ''];
  if ((parts[0]?.length ?? 0) < WRAPPED_LENGTH) return { token: '', count: 0 };
  for (let at = first + 1; at < lines.length; at++) {
    const [, token, isAlone] = lines[at]?.match(tokenAtStart) ?? [];
    if (token === undefined) break;
    parts.push(token);
    if (isAlone === undefined) break;
  }
  return { token: parts.join(''), count: parts.length };
}

const fromBase64 = (token: string) => readable(Buffer.from(token, 'base64'));

/** What can be read in it, whatever stands around that. PowerShell takes commands with two bytes a letter. */
function readable(bytes: Buffer): string | undefined {
  const whole = unpacked(bytes);
  const text = whole.toString(whole[1] === 0 && whole[3] === 0 ? 'utf16le' : 'utf8');
  return text.match(readableRun)?.join(' ¦ ');
}

function unpacked(bytes: Buffer): Buffer {
  const options = { maxOutputLength: MAX_UNPACKED_BYTES };
  try {
    if (bytes[0] === 0x1f && bytes[1] === 0x8b) return gunzipSync(bytes, options);
    if (bytes[0] === 0x78) return inflateSync(bytes, options);
  } catch {
    // It only begins like something packed.
  }
  return bytes;
}

function turned(text: string, placeOf: (place: number) => number): string {
  return text.replace(/[a-z]/gi, (letter) => {
    const read = letterAt(placeOf(letter.toLowerCase().charCodeAt(0) - 97) % 26);
    return letter < 'a' ? read.toUpperCase() : read;
  });
}

function mirrored(text: string): string {
  return turned(text, (at) => 25 - at);
}

function backwards(text: string): string {
  return [...text].reverse().join('');
}

function letterAt(place: number): string {
  return String.fromCharCode(97 + place);
}
