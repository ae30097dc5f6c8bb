// A checklist as employees and models read it.

import { t } from '../../../base/texts/translate.ts';
import type { RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import { kindLabel, presumedLabel, priorityLabel } from '../../../bridge/vocabulary/requirements.ts';
import { REQUIREMENT_LAYER_THRESHOLD } from './limits.ts';

/**
 * An empty list still gives the header, counting 0, so a caller that wants nothing in that case
 * has to check the length first, as phaseTaskBrief does.
 */
export function checklistBrief(
  items: readonly RequirementItem[],
  header = t('需求清单（从需求原文逐段提炼，共 {p0} 条；节点要覆盖全部条目）：', { p0: items.length }),
): string {
  const lines = items.map(({ id, kind, priority, presumed, text }) => {
    // The third mark appears just for presumed items, so a line has two or three marks between its
    // brackets, joined by a middle dot.
    const marks = [priorityLabel(priority), kindLabel(kind), ...(presumed ? [presumedLabel()] : [])];
    return `${id} [${marks.join('·')}] ${text}`;
  });
  return [header, ...lines].join('\n');
}

/**
 * Goal, request and items may be blank or empty: phaseTaskBrief drops such a block together with
 * its blank line.
 */
export interface PhaseBrief {
  readonly title: string;
  /** From 1. */
  readonly number: number;
  readonly total: number;
  readonly goal: string;
  readonly request: string;
  readonly items: readonly RequirementItem[];
}

/** What one of several tasks that share a goal is about. */
export function phaseTaskBrief({ title, number, total, goal, request, items }: PhaseBrief): string {
  // The text uses p2 twice, as the total in "1/3" and as the number of tasks.
  const place = { p0: title, p1: number, p2: total, p3: REQUIREMENT_LAYER_THRESHOLD };
  return [
    t(
      '{p0}｜第 {p1}/{p2} 个阶段（需求原文的条目或行数超过 {p3}，已按原文顺序拆成 {p2} 个超级任务：第 1 个手动开始，后面的在上一个完成后自动接着跑）',
      place,
    ),
    goal,
    request,
    items.length > 0 ? checklistBrief(items, t('本阶段负责的需求（共 {p0} 条）：', { p0: items.length })) : '',
  ]
    .filter((block) => block.trim() !== '')
    .join('\n\n');
}
