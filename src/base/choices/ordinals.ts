// How options are numbered in Chinese and English: 方案一, 第 2 个, Option B. Everything here is a piece of a pattern, to be
// used without regard to case.

export const NOUN = '(?:选题|方案|候选|选项|版本|思路|方向|创意|提案|路线|Option|Plan|Candidate|Proposal|Idea|Version)';

const CN_NUM = '一二三四五六七八九十';
const CORE = `[${CN_NUM}1-9A-HＡ-Ｈ]`;

/** Its group is what `ordinalValue` reads. */
export const ORDINAL = `(?:第\\s*)?(${CORE})[个号]?`;

/** Without it, "Plan Budget" would be plan B. */
export const ORDINAL_END = '(?=$|[\\s:：.。、,，;；!！?？)）\\]】］·|｜(（*_—–★⭐-])';

/** 1 for 一, 1, A and Ａ. */
export function ordinalValue(core: string): number {
  const plain = core.normalize('NFKC').toUpperCase();
  if (/\d/.test(plain)) return Number(plain);
  return /[A-H]/.test(plain) ? plain.charCodeAt(0) - 64 : CN_NUM.indexOf(plain) + 1;
}

/** Chinese needs no blank between the two. */
export const numbered = (noun: string, ordinal: string | number): string =>
  /^[a-z]/i.test(noun) ? `${noun} ${ordinal}` : `${noun}${ordinal}`;
