// Guesses how a text without any mark of its encoding was written, by what its bytes can be and by the reader's languages.
// Pages use it, too. Never fails.

/** The code pages of old systems, by the language that a tag begins with. */
const ANSI_BY_LANG: readonly (readonly [tag: RegExp, codePage: string])[] = [
  [/^zh-(?:tw|hk|mo|hant)/i, 'big5'],
  [/^zh/i, 'gb18030'],
  [/^ja/i, 'shift_jis'],
  [/^ko/i, 'euc-kr'],
  [/^vi/i, 'windows-1258'],
  [/^th/i, 'windows-874'],
  [/^(?:ar|fa|ur)(?:-|$)/i, 'windows-1256'],
  [/^(?:he|iw)(?:-|$)/i, 'windows-1255'],
  [/^(?:ru|uk|be|bg|sr|mk|kk)(?:-|$)/i, 'windows-1251'],
  [/^el(?:-|$)/i, 'windows-1253'],
  [/^(?:tr|az)(?:-|$)/i, 'windows-1254'],
  [/^(?:pl|cs|sk|hu|ro|hr|sl|bs|sq)(?:-|$)/i, 'windows-1250'],
  [/^(?:lt|lv|et)(?:-|$)/i, 'windows-1257'],
];

const hasPrivateUse = (text: string) => /[\ue000-\uf8ff]/.test(text);

/** Texts that can hardly be anything else, whatever the reader's languages are. */
const LOOKS_RIGHT: Readonly<Record<string, (text: string) => boolean>> = {
  shift_jis: (text) => /[\u3040-\u30ff]/.test(text) && !/[\uff61-\uff9f]/.test(text) && !hasPrivateUse(text),
  'euc-kr': (text) =>
    /(?:[\uac00-\ud7a3][^\uac00-\ud7a3]*){4}/.test(text) && !/[\u4e00-\u9fff]/.test(text) && !hasPrivateUse(text),
};

const MARKS: readonly (readonly [encoding: string, ...mark: number[]])[] = [
  ['utf-16le', 0xff, 0xfe],
  ['utf-16be', 0xfe, 0xff],
  ['utf-8', 0xef, 0xbb, 0xbf],
];

export interface GuessedText {
  readonly text: string;
  /** As web pages name it. */
  readonly encoding: string;
}

export const decodeTextBytes = (bytes: Uint8Array, languages: readonly string[] = []): string =>
  guessText(bytes, languages).text;

export function guessText(bytes: Uint8Array, languages: readonly string[]): GuessedText {
  const marked = MARKS.find(([, ...mark]) => mark.every((byte, index) => bytes[index] === byte));
  if (marked) return leniently(bytes, marked[0]);
  const certain = strictly(bytes, 'utf-8');
  if (certain) return certain;
  for (const [codePage, looksRight] of Object.entries(LOOKS_RIGHT)) {
    const guess = strictly(bytes, codePage);
    if (guess && looksRight(guess.text)) return guess;
  }
  for (const tag of languages) {
    const codePage = ANSI_BY_LANG.find(([begins]) => begins.test(tag))?.[1];
    const guess = codePage && strictly(bytes, codePage);
    if (guess) return guess;
  }
  return leniently(bytes, looksChinese(bytes) ? 'gb18030' : 'windows-1252');
}

/** In Chinese texts most pairs lie among the common characters; a single letter with an accent makes a rare one. */
function looksChinese(bytes: Uint8Array): boolean {
  let common = 0;
  let rare = 0;
  for (let index = 0; index < bytes.length; index++) {
    const first = bytes[index] ?? 0;
    if (first < 0x80) continue;
    index += 1;
    if (first >= 0xa1 && first <= 0xf7 && (bytes[index] ?? 0) >= 0xa1) common += 1;
    else rare += 1;
  }
  return common > rare;
}

const leniently = (bytes: Uint8Array, encoding: string): GuessedText => ({
  text: new TextDecoder(encoding).decode(bytes),
  encoding,
});

function strictly(bytes: Uint8Array, encoding: string): GuessedText | undefined {
  try {
    return { text: new TextDecoder(encoding, { fatal: true }).decode(bytes), encoding };
  } catch {
    return undefined;
  }
}
