// Models get numbers wrong. Each one of a finding is looked up in the text that it was found in.

/** Longer ones first. */
const UNITS = [
  ...[
    '万美元',
    '亿美元',
    '分钟',
    '个月',
    '万元',
    '亿元',
    '千元',
    '美元',
    '小时',
    'USD',
    'RMB',
    'CNY',
    'MB',
    'GB',
    'KB',
  ],
  ...['%', '‰', '万', '亿', '千', '元', '天', '年', '页', '人', '家', '项', '个'],
].join('|');
const NUMBER = new RegExp(
  [
    String.raw`\b\d{4}[-/.年]\d{1,2}(?:[-/.月]\d{1,2}日?)?`,
    String.raw`\d+(?:,\d{3})*(?:\.\d+)?\s*(?:${UNITS})`,
    String.raw`\b\d{1,3}(?:,\d{3})+(?:\.\d+)?\b`,
    String.raw`\b\d+\.\d+\b`,
    String.raw`\b\d{2,}\b`,
  ].join('|'),
  'gi',
);
/** A reference to a place, such as "第 12 页", is no statement. */
const ORDINAL_BEFORE = /第\s*$/;
const ORDINAL_AFTER = /^[\d,.]+\s?[页行段条章节]/;

/** Arabic and full-width digits as everybody's; the text keeps its length. */
const withPlainDigits = (text: string): string =>
  text.replace(/[\u0660-\u0669\u06F0-\u06F9\uFF10-\uFF19]/g, (digit) => String(digit.charCodeAt(0) & 15));

/** As they are written, each once. */
export function extractNumericTokens(text: string): readonly string[] {
  const plain = withPlainDigits(text);
  const found = Array.from(plain.matchAll(NUMBER))
    .filter(
      ({ index }) =>
        !(ORDINAL_BEFORE.test(plain.slice(Math.max(0, index - 3), index)) && ORDINAL_AFTER.test(plain.slice(index))),
    )
    .map(({ index, 0: token }) => text.slice(index, index + token.length).trim());
  return [...new Set(found)];
}

const LONGEST_FRACTION = 12;

/** Without what only makes a number easier to read. */
const normalizeNumForSearch = (text: string): string =>
  withPlainDigits(text)
    .normalize('NFKC')
    .toLowerCase()
    .replace(/(?<=\d)[,٬'’\u00A0](?=\d{3}(?!\d))/g, '')
    .replace(/(?<!\d)\s+|\s+(?!\d)/g, '');

/** Gives the numbers of a finding that the text doesn't have. */
export function numberCheck(segmentText: string): (point: string) => readonly string[] {
  let text: string | undefined;
  return (point) =>
    extractNumericTokens(point).filter((token) => {
      text ??= normalizeNumForSearch(segmentText);
      const sought = normalizeNumForSearch(token);
      const core = /\d+(?:\.\d+)?/.exec(sought)?.[0] ?? sought;
      return !(holds(text, sought) || (core.length >= 2 && holds(text, core)));
    });
}

/** A number that is part of a longer one is another number: a lost digit is the usual mistake. */
function holds(text: string, number: string): boolean {
  for (let at = text.indexOf(number); at >= 0; at = text.indexOf(number, at + 1)) {
    const isCutOff = /\d$|\d\.$/.test(text.slice(Math.max(0, at - 2), at));
    const next = text.slice(at + number.length, at + number.length + LONGEST_FRACTION);
    const goesOn = /\d$/.test(number) && /^(?:\d|\.\d+(?!\.?\d))/.test(next);
    if (!isCutOff && !goesOn) return true;
  }
  return false;
}
