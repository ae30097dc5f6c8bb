// Who does a step: an employee, a person, or both.

import { plain } from './markup.ts';

/** "review": a person only looks at it. "human_ai_prep": a person does it with what an employee prepares. */
export type PlanExecutor = 'ai' | 'ai_review' | 'review' | 'human' | 'human_ai_prep';

const PREPARES = /AI[只仅]?(?:出|生成|准备|起草|先起草|整理|产出|列|给出|提供)|AI(?:prepares|drafts)/i;

/** "AI，完成后人工审核". */
const CHECKED = /人工?(?:来|再)?(?:审|确认|复核|把关|检查)|human(?:review|check)/i;

/** Names of employees, and whatever else is no word for a person, mean that employees do it. */
export function parseExecutor(value: string): PlanExecutor {
  const text = plain(value).replace(/\s+/g, '');
  const [tag, ...laterTags] = [...text.matchAll(/【([^【】]*)】/g)].map(([, words = '']) => words);
  const primary = tag ?? text.split(/[—–（(，,；;-]/, 1)[0] ?? '';
  if (/^AI(?:[+＋]?人?审|.*(?:审核|review))/i.test(primary)) return 'ai_review';
  if (/^(?:人|由人)|^(?:我|本人|客户)$|^(?:human|person|manual|me)$/i.test(primary)) {
    if (/^人工(?:审核|审批|把关)$/.test(primary)) return 'review';
    return PREPARES.test(text) ? 'human_ai_prep' : 'human';
  }
  if (/^(?:review|approval|审核|审批|把关)$/i.test(primary)) return 'review';
  if (!/^AI/i.test(primary)) return 'ai';
  const isChecked = tag === undefined ? CHECKED.test(text) : /[人审]/.test([tag, ...laterTags].join(''));
  return isChecked ? 'ai_review' : 'ai';
}
