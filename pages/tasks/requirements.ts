// Changes a task's checklist from the window. Somebody else may change it at the same time, and so may a model that looks at a
// new workflow: then the change is made once more, to what stands there now.

import { t } from '../../src/base/texts/translate.ts';
import type { RequirementChecklist, RequirementItem } from '../../src/bridge/requests/taskRequirements.ts';
import { quorvane } from '../bridge.ts';

const ATTEMPTS = 3;

export type Items = readonly RequirementItem[];

/** Gives the checklist as it is then. */
export async function changeRequirements(
  taskId: string,
  change: (items: Items) => Items,
): Promise<RequirementChecklist | null> {
  for (let attempt = 1; ; attempt++) {
    const current = await quorvane.workspaceTaskRequirementsGet(taskId);
    if (!current) throw new Error(t('这个任务的需求清单已经不在了'));
    const items = change(current.items);
    const edit = { taskId, baseVersion: current.version, items };
    const answer = await quorvane.workspaceTaskRequirementsUpdate(edit);
    if (answer.ok) return quorvane.workspaceTaskRequirementsGet(taskId);
    if (answer.error !== 'VERSION_CONFLICT' || attempt === ATTEMPTS) {
      // Codes are for us, sentences for people.
      throw new Error(/^[A-Z_]+\b/.test(answer.error) ? t('需求清单没有保存，请重试') : answer.error);
    }
  }
}

/** The item in its place, or at the end. One that somebody deleted meanwhile comes back: its words were just written. */
export const withItem = (items: Items, changed: RequirementItem): Items =>
  items.some(({ id }) => id === changed.id)
    ? items.map((item) =>
        item.id === changed.id ? { ...item, text: changed.text, kind: changed.kind, priority: changed.priority } : item,
      )
    : [...items, changed];

export const withoutItem = (items: Items, removed: RequirementItem): Items =>
  items.filter(({ id }) => id !== removed.id);

export function newItem(items: Items): RequirementItem {
  const last = Math.max(0, ...items.map(({ id }) => Number(id.slice(1))));
  const id = `R${String(last + 1).padStart(3, '0')}`;
  return { id, kind: 'need', text: '', priority: 'must', source: [], nodeIds: [] };
}
