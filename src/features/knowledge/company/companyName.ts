// Finds where a company's name begins: "委托方与深圳市腾飞科技有限公司" holds words of the sentence before it.

import { segments } from '../../../base/textAnalysis/words.ts';

/** Parties, and words that lead to a name. They are found even where they run into the name. */
const LEADING_WORDS = `
  甲方 乙方 丙方 丁方 买方 卖方 供方 需方 购方 销方 委托方 受托方 发包方 承包方 出租方 承租方 采购方 销售方 购买方 服务方 许可方
  招标人 投标人 中标人 收款人 付款人 出票人 持票人 债权人 债务人 担保人 保证人 被保险人 投保人 法定代表人 供应商 客户
  公司名称 企业名称 单位名称 账户名称 名称 户名 抬头 我公司 本公司 贵公司 我司 贵司 兹证明 证明 委托 授权 关于 根据 以及 由于
  欢迎 感谢 就职于 任职于 隶属于 来自 成立 签订 子公司 分公司 母公司 联系 称为 名为 成为 作为 更名为 变更为
`
  .trim()
  .split(/\s+/);
const UP_TO_LEADING_WORD_RE = new RegExp(`^.*(?:${LEADING_WORDS.join('|')})[为是]?`, 's');
/** Words of one character; only those with which hardly any name begins. */
const NAME_BOUNDARY: ReadonlySet<string> = new Set('与由是的在向给被把将从及或我您以到');
const PUNCTUATION_RE = /^[\s:：,，;；。、"'“”‘’《》<>!！?？]+$/;
const LEADING_BRACKETS_RE = /^\s*(?:（[^（）]*）|\([^()]*\)|[)）])/;

/** Leaves out what stands before the last boundary, and one part in brackets at the beginning. */
export function trimCompanyName(candidate: string): string {
  const pieces = segments(candidate.replace(UP_TO_LEADING_WORD_RE, ''));
  const boundary = pieces.findLastIndex((piece) => NAME_BOUNDARY.has(piece) || PUNCTUATION_RE.test(piece));
  return pieces
    .slice(boundary + 1)
    .join('')
    .replace(LEADING_BRACKETS_RE, '')
    .trim();
}
