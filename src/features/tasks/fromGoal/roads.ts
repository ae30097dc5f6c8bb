// The ways from a goal to planned tasks: a plan that somebody wrote is taken as it stands, a long text that reads like one is
// brought into its form first, and everything else is planned by a model.

import { readAttachmentTexts } from '../../../core/models/calls/attachments.ts';
import type { RoleCatalogEntry } from '../../conversations/roles/relevantRoles.ts';
import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import { type GenerationNeeds, generateWorkflowDef, taskNameOf } from '../../workflow/generation/generate.ts';
import type { RegisterAbort } from '../../workflow/generation/interjection.ts';
import type { OnGenerationProgress } from '../../workflow/generation/progress.ts';
import type { PlannedJob } from '../../workflow/plans/chain.ts';
import type { PlanSpec } from '../../workflow/plans/spec.ts';
import type { RequirementWork } from '../../workflow/requirements/askModel.ts';
import { goalWithSupplements } from '../../workflow/requirements/supplementedGoal.ts';
import { normalizeWithCache } from './normalizePlan.ts';
import type { NewRequirements } from './persist.ts';
import { type PlainGenerationNeeds, type PlainPlan, runPlainGeneration } from './plainGeneration.ts';
import { plainPlanKey } from './planCache.ts';
import { isPlanMeant } from './planIsMeant.ts';

/** One of the tasks that a goal becomes. */
export interface PlannedTask {
  readonly name: string;
  /** What it is to reach. */
  readonly goal: string;
  readonly workflow: WorkflowDefinition;
  readonly members: readonly string[];
  /** Absent: its first run makes them. */
  readonly requirements?: NewRequirements;
}

export interface PlannedTasks {
  readonly tasks: readonly PlannedTask[];
  /** For each task the places of those that come before it. Absent: each follows the one before. */
  readonly prereqs?: readonly (readonly number[])[];
  readonly jobs?: readonly PlannedJob[];
  /** It was planned before, for the same goal. */
  readonly isRepeated?: boolean;
}

/** Makes tasks of a plan that somebody wrote, just as it stands there. */
export interface WrittenPlans {
  /** Nothing when the text is no plan. */
  readonly parse: (text: string) => PlanSpec | undefined;
  readonly compile: (plan: PlanSpec, goal: string) => Promise<PlannedTasks>;
}

export interface PlanningNeeds extends PlainGenerationNeeds {
  readonly findProcess?: GenerationNeeds['findProcess'];
  /** All employees that a workflow may use. */
  readonly roles: () => readonly Partial<RoleCatalogEntry>[];
  /** Absent: a written plan is read like any other goal. */
  readonly writtenPlans?: WrittenPlans;
}

export interface GoalToPlan {
  /** As it was first given. */
  readonly goal: string;
  readonly supplements: readonly string[];
  /** The goal that holds them. */
  readonly merged: string;
  readonly generationId: string;
  readonly registerAbort: RegisterAbort;
  /** How many employees may work on a task. */
  readonly quota: number;
  /** Says what the department does. */
  readonly department: string;
  readonly regenerate: boolean;
  /** The folder of earlier plans. */
  readonly at: string;
  /** `task`: which one is being written, from 0. */
  readonly onSteps: (task: number, ...written: Parameters<OnGenerationProgress>) => void;
  readonly onRequirements: RequirementWork['onProgress'];
}

export async function planGoal(needs: PlanningNeeds, request: GoalToPlan): Promise<PlannedTasks> {
  const written = needs.writtenPlans && (await writtenPlan(needs, needs.writtenPlans, request));
  if (written) return written;
  const { goal, supplements, merged, quota, department, onSteps, onRequirements } = request;
  let task = -1;
  const planned = await runPlainGeneration(needs, {
    ...request,
    requirement: goal,
    onProgress: onRequirements,
    generate: (extras) => {
      task += 1;
      return generateWorkflowDef(needs, {
        ...{ requirement: merged, departmentDescription: department, quota, taskName: taskNameOf(goal) },
        roles: needs.roles(),
        onProgress: onSteps.bind(undefined, task),
        ...extras,
      });
    },
  });
  return plannedTasks(planned, goalWithSupplements(goal, supplements));
}

async function writtenPlan(
  { llm }: PlanningNeeds,
  plans: WrittenPlans,
  { goal, supplements, generationId, quota, department, regenerate, at }: GoalToPlan,
): Promise<PlannedTasks | undefined> {
  if (!isPlanMeant(goal)) return undefined;
  const { text } = await readAttachmentTexts(goalWithSupplements(goal, supplements));
  const place = { key: plainPlanKey(llm, { text, quota, department }), at, regenerate };
  const spec = plans.parse(text) ?? (await normalizeWithCache({ llm }, text, generationId, place));
  return spec && plans.compile(spec, text);
}

const plannedTasks = ({ tasks, checklist: { origin }, text, cache }: PlainPlan, goal: string): PlannedTasks => ({
  tasks: tasks.map(({ gen: { workflow, members }, items, uncovered, omittedSections, phase }) => ({
    name: phase?.title ?? workflow.name,
    goal: phase?.brief ?? goal,
    ...{ workflow, members },
    requirements: { items, uncovered, omittedSections, origin, sourceText: text },
  })),
  isRepeated: cache === 'hit',
});
