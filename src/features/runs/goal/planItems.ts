// The demands of the written plan from which a task was made.

import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import { planChecklistItems } from '../../workflow/plans/compiling/checklist.ts';
import { parseExplicitPlan } from '../../workflow/plans/reading/plan.ts';
import type { PlanItems } from './runRequirements.ts';

/**
 * Parses the goal as a plan, takes the first task with a node whose num is among the given step
 * numbers, and returns that task's checklist items.
 */
export const planItemsFor =
  (workflow: Pick<WorkflowDefinition, 'nodes'>): PlanItems =>
  (goal, stepNumbers) => {
    const plan = parseExplicitPlan(goal);
    // Without a plan this is also -1.
    const at = plan?.tasks.findIndex(({ nodes }) => nodes.some(({ num }) => stepNumbers.has(num))) ?? -1;
    return plan && at >= 0 ? planChecklistItems(plan, at, workflow) : undefined;
  };
