// The words of a plan without the marks around them.

const OPENING = /[（(【[《「『{]/;
const CLOSING = /[）)】\]》」』}]/;
const NOTHING = /^(?:[-—–]+|无|没有|n\/a|none)$/i;

/** Without what Markdown adds to the words. */
export const plain = (fragment = ''): string =>
  fragment
    .replace(/<br\s*\/?>/gi, ' ')
    .replace(/!?\[([^[\]]*)\]\([^()]*\)/g, '$1')
    .replace(/^\s*(?:#{1,6}\s+|\[[ xX]\]\s*)/, '')
    .replace(/\*\*|__|`/g, '')
    .replaceAll('\\|', '|')
    .trim();

/** A workflow fills `${name}` in its steps: what a plan has of it must stay as it is. */
export const safe = (text: string): string => text.replaceAll('${', '$ {');

export const clean = (fragment?: string): string => safe(plain(fragment));

/** The single things in a list such as "模板（a，b），数据；图片". */
export function splitItems(value: string): readonly string[] {
  const text = plain(value);
  if (NOTHING.test(text)) return [];
  const items = [''];
  let depth = 0;
  for (const character of text) {
    if (OPENING.test(character)) depth += 1;
    if (CLOSING.test(character)) depth = Math.max(0, depth - 1);
    if (depth === 0 && /[，；;]/.test(character)) items.push('');
    else items.push((items.pop() ?? '') + character);
  }
  return items.map((item) => item.trim()).filter((item) => item !== '');
}

const NUMBERS = '[一二三四五六七八九十]{1,3}';
const SECTION_NUMBER = new RegExp(
  `^(?:[（(]?${NUMBERS}[)）、.．]|[（(]\\d{1,2}[)）]|\\d{1,2}(?:\\.\\d{1,2})+[.、)）]?(?=\\D)|\\d{1,2}[.、)）．](?!\\d)|[①-⑳]|[IVX]{1,4}[.、])\\s*`,
);

const PICTURES = /^(?:\p{Extended_Pictographic}|\u200d|\ufe0f|\s)+/u;

/** "一、准备" is 准备, "2.1 Draft" is Draft. */
export const withoutSectionNumber = (title: string): string => title.replace(PICTURES, '').replace(SECTION_NUMBER, '');

/** "2.1" of "2.1 Draft", "3" of "步骤3：审核"; nothing where the title has no number in digits. */
export const sectionNumberOf = (title: string): string | undefined =>
  /^(?:(?:步骤|任务|第|step|task)\s*)?(\d{1,2}(?:\.\d{1,2})*)(?=[.、)）．：:\s步]|\p{Script=Han}|$)/iu.exec(title)?.[1];
