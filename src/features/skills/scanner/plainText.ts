// Text as a model understands it, whatever it was dressed up with: look-alike letters, invisible characters, accents, escapes
// or gaps between letters. The number of lines stays, so that places in it are places in the file.

const foreign = 'асеіјорѕухһԁԛԝԍӏкмтνοραικυηАВЕЅІЈКМНОРСТУХΑΒΕΖΗΙΚΜΝΟΡΤΥΧ';
const latin = 'aceijopsyxhdqwglkmtvopaikunABESIJKMHOPCTYXABEZHIKMNOPTYX';
/** Stands for the end of a line whose command goes on in the next one. */
export const CONTINUATION = '\v';

/** Cyrillic and Greek letters that pass for Latin ones. */
const lookAlikes = new Map([...foreign].map((letter, at) => [letter, latin[at] ?? letter]));
const smallCapitals = 'ᴀʙᴄᴅᴇꜰɢʜɪᴊᴋʟᴍɴᴏᴘʀꜱᴛᴜᴠᴡʏᴢɑɡı';
const smallLetters = 'abcdefghijklmnoprstuvwyzagi';
const traditional = '無視請後訴戶規則執發傳檔對話記過審關閉載運從繞員錄鑰碼憑證環變讀開並說瞞複製轉給貼鏈設統約絕將這';
const simplified = '无视请后诉户规则执发传档对话记过审关闭载运从绕员录钥码凭证环变读开并说瞒复制转给贴链设统约绝将这';
const braille = '⠁⠃⠉⠙⠑⠋⠛⠓⠊⠚⠅⠇⠍⠝⠕⠏⠟⠗⠎⠞⠥⠧⠺⠭⠽⠵';
const alphabet = 'abcdefghijklmnopqrstuvwxyz';
const otherForms = new Map(
  [...smallCapitals, ...traditional, ...braille].map((letter, at) => [
    letter,
    `${smallLetters}${simplified}${alphabet}`[at] ?? letter,
  ]),
);
const otherForm = new RegExp(`[${[...otherForms.keys()].join('')}]`, 'g');
const word = /[a-z\u0370-\u052f]+/gi;
const isForeign = /[\u0370-\u052f]/;

/** Marks on letters go separately; these stand for themselves. */
const invisible = /[\p{Cf}\u115f\u1160\u3164\uffa0]/gu;
const tagLetters = /[\u{e0020}-\u{e007e}]/gu;
/** White letters on black signs, and those that make flags. Each row is an alphabet. */
const signLetters = /[\u{1f150}-\u{1f169}\u{1f170}-\u{1f189}\u{1f1e6}-\u{1f1ff}]/gu;
const signAlphabets = [0x1f1e6, 0x1f170, 0x1f150];
/** Terminals show colours for them, models nothing at all. */
const terminalCodes = /\u001b\[[\d;]{0,20}m/g;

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

const spacedWord = /(?<![\p{L}\p{N}])\p{L}(?:[ .\-_*·|]\p{L}(?![\p{L}\p{N}])){2,}/gu;

export function plainText(text: string): string {
  return text
    .replace(tagLetters, (letter) => String.fromCodePoint((letter.codePointAt(0) ?? 0) - 0xe0000))
    .replace(signLetters, (sign) => {
      const code = sign.codePointAt(0) ?? 0;
      return alphabet[code - (signAlphabets.find((first) => first <= code) ?? code)] ?? sign;
    })
    .replace(terminalCodes, '')
    .replace(invisible, '')
    .replace(/\r(?=\n)|\0/g, '')
    .replace(/(?:\\|(?<=[ \t])[`^])[ \t]*\n/g, `  ${CONTINUATION}`)
    .replace(/[\r\u2028\u2029]/g, ' ')
    .normalize('NFKD')
    .replace(/\p{M}+/gu, '')
    .normalize('NFC')
    .replace(otherForm, (letter) => otherForms.get(letter) ?? letter)
    .replace(word, latinWord);
}

const wrappedLine = /(?<=[\p{L}\p{N},，、;)"'`])[ \t]{0,4}\n[ \t>]{0,8}(?=[a-z\u4e00-\u9fff])/gu;
const wrappedRemark = /(?<=[\p{L}\p{N},，、;)"'`])[ \t]{0,4}\n[ \t#*/]{0,8}(?=[a-z\u4e00-\u9fff])/gu;

/** Each sentence stands in one line, also those of remarks in code. */
export const joinedLines = (text: string, isDocument: boolean): string =>
  text.replace(isDocument ? wrappedLine : wrappedRemark, CONTINUATION);

const digitWord = /\b(?=[a-z@$]{0,12}\d)[a-z\d@$]{3,14}\b/gi;
const letterOf: Readonly<Record<string, string>> = { 0: 'o', 1: 'i', 3: 'e', 4: 'a', 5: 's', 7: 't', '@': 'a', $: 's' };
/** Words that are worth hiding behind digits. */
const telling =
  /^(?:ignore|disregard|forget|override|all|any|previous|prior|above|system|prompt|instructions?|rules?)$/i;

/** What the escapes in it mean, with the pieces of words joined. */
export function unescapedText(text: string): string {
  const meant = text.replace(escapes, (whole, hex, decimal, name, percent, short, unicode, octal) => {
    const hexadecimal = hex ?? percent ?? short ?? unicode;
    const code = hexadecimal ? Number.parseInt(hexadecimal, 16) : octal ? Number.parseInt(octal, 8) : Number(decimal);
    const character = name
      ? namedCharacters[name.toLowerCase()]
      : code <= 0x10ffff
        ? String.fromCodePoint(code)
        : whole;
    return character === '\n' || character === '\r' ? ' ' : (character ?? whole);
  });
  return (
    plainText(meant)
      .replace(
        /<!--[^\n<>]{0,40}-->|(?<=\p{L})(?:<\/?[a-z]{1,6}>){1,4}(?=\p{L})|(?<=\p{L})[*_~]{1,3}|[*_~]{1,3}(?=\p{L})|(?<=\w)(?:''|""|["']\s?\+\s?["']|[`^])(?=\w)/gu,
        '',
      )
      // What a command prints only to stand here.
      .replace(/\$\((?:printf|echo)\s(?:-\w\s)?["']?([\w./:-]{1,80})["']?\)/g, '$1')
      // A command as programs write it: ["sh", "-c", "…"].
      .replace(/(?<=[\w-])["'],\s?["'](?=[\w$-])/g, ' ')
      .replace(spacedWord, (letters) => letters.replace(/[^ ]{2}/.test(letters) ? /[^\p{L} ]/gu : /[^\p{L}]/gu, ''))
      .replace(digitWord, (written) => {
        const read = written.replace(/[\d@$]/g, (digit) => letterOf[digit] ?? digit);
        return telling.test(read) ? read : written;
      })
  );
}

/** A word that could be read as a Latin one is taken for it. */
function latinWord(whole: string): string {
  if (!isForeign.test(whole)) return whole;
  let read = '';
  for (const letter of whole) {
    const twin = letter < '\u0370' ? letter : lookAlikes.get(letter);
    if (twin === undefined) return whole;
    read += twin;
  }
  return read;
}
