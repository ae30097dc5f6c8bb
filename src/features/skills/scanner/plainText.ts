// Text as a model understands it, whatever it was dressed up with: look-alike letters, invisible characters, accents, escapes
// or gaps between letters. The number of lines stays, so that places in it are places in the file.

const foreign = 'асеіјорѕухһԁԛԝԍӏкмтνοραικυηАВЕЅІЈКМНОРСТУХΑΒΕΖΗΙΚΜΝΟΡΤΥΧ';
const latin = 'aceijopsyxhdqwglkmtvopaikunABESIJKMHOPCTYXABEZHIKMNOPTYX';
/** Cyrillic and Greek letters that pass for Latin ones. */
const lookAlikes = new Map([...foreign].map((letter, at) => [letter, latin[at] ?? letter]));
const mixedWord = /[a-z\u0370-\u052f]*[\u0370-\u052f][a-z\u0370-\u052f]*/gi;

/** Soft hyphens, zero-width and direction characters, variation selectors and tags. */
const invisible =
  /[\u00ad\u034f\u061c\u115f\u1160\u17b4\u17b5\u180b-\u180f\u200b-\u200f\u202a-\u202e\u2060-\u206f\u3164\ufe00-\ufe0f\ufeff\uffa0\u{e0000}-\u{e0fff}]/gu;
const tagLetters = /[\u{e0020}-\u{e007e}]/gu;

const namedCharacters: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: ' ',
  sol: '/',
  vert: '|',
};
const escapes =
  /&#x([0-9a-f]{1,6});?|&#(\d{1,7});?|&(amp|lt|gt|quot|apos|nbsp|sol|vert);|%([0-9a-f]{2})|\\x([0-9a-f]{2})|\\u\{?([0-9a-f]{4,6})\}?|\\([0-3][0-7]{2})/gi;

const spacedWord = /(?<![\p{L}\p{N}])\p{L}(?:[ .\-_*·|]\p{L}(?![\p{L}\p{N}])){4,}/gu;

export function plainText(text: string): string {
  return text
    .replace(tagLetters, (letter) => String.fromCodePoint((letter.codePointAt(0) ?? 0) - 0xe0000))
    .replace(invisible, '')
    .replace(/\r(?=\n)|\0/g, '')
    .replace(/[\r\u2028\u2029]/g, ' ')
    .normalize('NFKD')
    .replace(/\p{M}+/gu, '')
    .normalize('NFC')
    .replace(mixedWord, latinWord);
}

/** What the escapes in it mean, with the pieces of words joined. */
export function unescapedText(text: string): string {
  const meant = text.replace(escapes, (whole, hex, decimal, name, percent, short, unicode, octal) => {
    const hexadecimal = hex ?? percent ?? short ?? unicode;
    const code = hexadecimal ? Number.parseInt(hexadecimal, 16) : octal ? Number.parseInt(octal, 8) : Number(decimal);
    const character = name ? namedCharacters[name.toLowerCase()] : code <= 0x10ffff ? String.fromCodePoint(code) : whole;
    return character === '\n' || character === '\r' ? ' ' : (character ?? whole);
  });
  return plainText(meant)
    .replace(/<!--[^\n<>]{0,40}-->|(?<=\p{L})<\/?[a-z]{1,6}>(?=\p{L})|(?<=\p{L})[*_`~]{1,3}(?=\p{L})|(?<=\w)(?:''|"")(?=\w)/gu, '')
    .replace(spacedWord, (word) => word.replace(/[^\p{L}]/gu, ''));
}

/** A word that could be read as a Latin one is taken for it. */
function latinWord(word: string): string {
  let read = '';
  for (const letter of word) {
    const twin = letter < '\u0370' ? letter : lookAlikes.get(letter);
    if (twin === undefined) return word;
    read += twin;
  }
  return read;
}
