// After a task got a new workflow: which of its steps see to which items. The model may take minutes; what people change in
// the checklist meanwhile stays.

import type { RequirementChecklist, RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import type { AskModel } from '../../workflow/requirements/askModel.ts';
import { checkCoverage } from '../../workflow/requirements/coverage.ts';
import { uncoveredOf } from './checklist.ts';
import { checklistOfTask, writeChecklist } from './files.ts';
import { keepChecklistRef, requirementsRootForTask, type TaskRequirementNeeds } from './taskRequirements.ts';

export interface RecheckNeeds extends TaskRequirementNeeds {
  readonly llm: AskModel;
}

/** "cleared": no model could tell, so that no item has a step. "none": there was nothing to check, or it no longer counts. */
export type Recheck = 'none' | 'rechecked' | 'cleared';

export async function recheckChecklistAfterRegenerate(
  needs: RecheckNeeds,
  taskId: string,
  workflow: WorkflowDefinition,
): Promise<Recheck> {
  const find = () => {
    const location = needs.tasks.findTaskLocation(taskId);
    const checklist = checklistOfTask(location?.task);
    return location && checklist?.items.length ? { location, checklist } : undefined;
  };
  const asked = find();
  if (!asked) return 'none';
  const { map, checked } = await checkCoverage(asked.checklist.items, workflow, needs.llm);
  const root = await requirementsRootForTask(needs, asked.location.task);

  // From here on without a wait: nobody edits in between.
  const newest = find();
  const workflowIds = [workflow.id, asked.location.task.workflowDef?.id];
  if (!newest || !workflowIds.includes(newest.location.task.workflowDef?.id)) return 'none';
  const steps = new Set(workflow.nodes.map(({ id }) => id));
  const nodesFor = ({ id, nodeIds }: RequirementItem) => {
    const wasAsked = asked.checklist.items.some((item) => item.id === id);
    return wasAsked ? [...(map.get(id) ?? [])] : nodeIds.filter((node) => steps.has(node));
  };
  const { frozenAt: _, ...current } = newest.checklist;
  const items = current.items.map((item) => ({ ...item, nodeIds: checked ? nodesFor(item) : [] }));
  const next: RequirementChecklist = {
    ...current,
    version: current.version + 1,
    items,
    ...(checked && { uncovered: uncoveredOf(items) }),
  };
  keepChecklistRef(needs, newest.location, { ref: writeChecklist(root, next) });
  return checked ? 'rechecked' : 'cleared';
}
