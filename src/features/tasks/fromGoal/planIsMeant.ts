// A goal may come with a plan that nobody wants carried out: "sum up this plan", "write an offer, the contract is attached".

import { withoutAttachments } from '../../../bridge/vocabulary/attachments.ts';

const CARRY_OUT =
  /(?:按照?|依?照|根据).{0,12}(?:方案|计划|步骤|流程|安排|文档|附件|文件|这个|这份)(?:来|去|做|办|执行|推进|开展|实施|落实|进行|完成|$)|执行|落实|实施|推进|\b(?:follow|carry out|execute|implement|run|start|do)\b.{0,30}\b(?:plan|this|it|attach\w*|file|document)\b/i;
/** Work on a text, not the work that it describes. */
const ABOUT_IT =
  /^(?:请|麻烦|帮忙|帮我|你|先|把|给|please|can you|could you|\s)*(?:总结|概括|翻译|审阅|评审|点评|看看|看一下|检查|修改|润色|校对|对比|比较|提取|解释|(?:分析|整理)(?:一下|这|成|下面|以下|附件)|summari[sz]e|sum up|translate|review|proofread|check|explain|compare|extract|rewrite|analy[sz]e)/i;
const MAKES_ANOTHER = /写|撰写|起草|生成|制作|做一[份个张篇]|\b(?:write|draft|create|prepare|make)\b/i;
/** Whoever types more than this types the plan itself. */
const MOST_WORDS_LINES = 3;

export function isPlanMeant(goal: string): boolean {
  const { text, attachments } = withoutAttachments(goal);
  const lines = text.trim().split('\n');
  const [first = ''] = lines;
  if (first === '' || first.startsWith('#') || CARRY_OUT.test(first)) return true;
  if (ABOUT_IT.test(first)) return false;
  return attachments.length === 0 || lines.length > MOST_WORDS_LINES || !MAKES_ANOTHER.test(text);
}
