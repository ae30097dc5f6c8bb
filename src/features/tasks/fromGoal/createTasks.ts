// Makes tasks of a goal: one, or a chain of them when the goal demands much, each with its steps, its employees, its chat and
// its checklist. Nothing is made before all of them are planned. Whoever stops the planning gets none.

import { randomUUID } from 'node:crypto';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { CreatedTask, RequirementsSummary, TasksFromGoal } from '../../../bridge/requests/taskCommands.ts';
import type { RequirementProgress } from '../../../bridge/requests/workflows.ts';
import { readAttachmentTexts } from '../../../core/models/calls/attachments.ts';
import { humanizeReplyError } from '../../../core/models/calls/replyErrors.ts';
import type { RoleCatalogEntry } from '../../conversations/roles/relevantRoles.ts';
import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import { type GenerationNeeds, generateWorkflowDef, taskNameOf } from '../../workflow/generation/generate.ts';
import { type GenerationRun, runGenerationWithInterject } from '../../workflow/generation/interjection.ts';
import type { OnGenerationProgress } from '../../workflow/generation/progress.ts';
import { buildChainRecords, type PlannedJob } from '../../workflow/plans/chain.ts';
import type { PlanSpec } from '../../workflow/plans/spec.ts';
import { goalWithSupplements } from '../../workflow/requirements/supplementedGoal.ts';
import { createWorkspaceTaskWithConversation, type TaskCreationNeeds, usualDepartment } from '../commands/create.ts';
import { missingTask, type TaskStore } from '../store/taskStore.ts';
import { normalizeWithCache } from './normalizePlan.ts';
import { type NewRequirements, type PersistingNeeds, persistRequirements } from './persist.ts';
import { type PlainGenerationNeeds, type PlainPlan, runPlainGeneration } from './plainGeneration.ts';
import { plainPlanKey, planCacheAt } from './planCache.ts';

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

export interface GoalNeeds extends TaskCreationNeeds, PersistingNeeds, PlainGenerationNeeds {
  readonly tasks: TaskCreationNeeds['tasks'] &
    PersistingNeeds['tasks'] &
    Pick<TaskStore, 'findTaskLocation' | 'setTaskChain'>;
  readonly log: TaskCreationNeeds['log'] & PersistingNeeds['log'];
  readonly findProcess?: GenerationNeeds['findProcess'];
  /** All employees that a workflow may use. */
  readonly roles: () => readonly Partial<RoleCatalogEntry>[];
  /** How many of them may work on one task. */
  readonly seatCap: () => number;
  /** Absent: written plans are read like any other goal. */
  readonly writtenPlans?: WrittenPlans;
}

export interface TaskGoal {
  readonly goal: string;
  /** What was added to it before. */
  readonly additions: readonly string[];
  readonly generationId: string;
  /** Without one that is there, they join the first one. */
  readonly departmentId: string;
  /** Plans anew, whatever was planned for this goal before. */
  readonly regenerate: boolean;
}

/** Hears how far the work has come. */
export interface GoalWatcher extends Pick<GenerationRun<unknown>, 'onRestart'> {
  /** `task`: which one is being written, from 0. */
  readonly onSteps: (task: number, ...written: Parameters<OnGenerationProgress>) => void;
  readonly onRequirements: (progress: RequirementProgress) => void;
  /** For people. Then nothing was made. */
  readonly onFailure: (reason: string) => void;
  readonly onCancel: () => void;
}

export async function createTaskFromGoal(
  needs: GoalNeeds,
  request: TaskGoal,
  watcher: GoalWatcher,
): Promise<TasksFromGoal> {
  const { goal, additions, generationId } = request;
  let heard = 0;
  const outcome = await runGenerationWithInterject({
    generationId,
    goal,
    supplements: additions,
    run: (merged, registerAbort, supplements) => {
      heard = supplements.length;
      return plan(needs, request, watcher, { merged, registerAbort, supplements });
    },
    onRestart: watcher.onRestart,
    onFailure: (error) => {
      throw failureOf(error, needs, watcher);
    },
  });
  if (outcome.cancelled) {
    watcher.onCancel();
    throw new CodedError('GENERATION_CANCELLED', t('已停止生成'));
  }
  const { result, supplements } = outcome;
  if (!result) throw new CodedError('WORKFLOW_GENERATE_FAILED', t('生成失败：未能得到可用的工作流'));
  // What came too late for the steps is still a part of the goal.
  const late = supplements.slice(heard);
  const tasks = result.tasks.map((task) => ({ ...task, goal: goalWithSupplements(task.goal, late) }));
  return createPlanned(needs, { ...result, tasks }, request);
}

type Round = Parameters<GenerationRun<PlannedTasks>['run']>;

interface SaidSoFar {
  readonly merged: Round[0];
  readonly registerAbort: Round[1];
  readonly supplements: Round[2];
}

async function plan(needs: GoalNeeds, request: TaskGoal, watcher: GoalWatcher, said: SaidSoFar): Promise<PlannedTasks> {
  const { goal, regenerate, departmentId } = request;
  const { registerAbort, supplements } = said;
  const quota = needs.seatCap();
  const description = departmentOf(needs, departmentId)?.description ?? '';
  const at = planCacheAt(needs.scope);
  const written = await writtenPlan(needs, request, said, { quota, department: description, at });
  if (written) return written;
  let task = -1;
  const planned = await runPlainGeneration(needs, {
    ...{ requirement: goal, supplements, registerAbort, quota, department: description, regenerate, at },
    onProgress: watcher.onRequirements,
    generate: (extras) => {
      task += 1;
      return generateWorkflowDef(needs, {
        ...{ requirement: said.merged, departmentDescription: description, quota, taskName: taskNameOf(goal) },
        roles: needs.roles(),
        onProgress: watcher.onSteps.bind(undefined, task),
        ...extras,
      });
    },
  });
  return plannedTasks(planned, goalWithSupplements(goal, supplements));
}

interface PlanPlace {
  readonly quota: number;
  readonly department: string;
  readonly at: string;
}

async function writtenPlan(
  { llm, writtenPlans }: GoalNeeds,
  { goal, generationId, regenerate }: TaskGoal,
  { supplements }: SaidSoFar,
  { quota, department, at }: PlanPlace,
): Promise<PlannedTasks | undefined> {
  if (!writtenPlans) return undefined;
  const { text } = await readAttachmentTexts(goalWithSupplements(goal, supplements));
  const place = { key: plainPlanKey(llm, { text, quota, department }), at, regenerate };
  const spec = writtenPlans.parse(text) ?? (await normalizeWithCache({ llm }, text, generationId, place));
  return spec && writtenPlans.compile(spec, text);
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

/** Whoever reads it needs a sentence, whoever handles it the code. */
function failureOf(error: unknown, { log }: GoalNeeds, watcher: GoalWatcher): unknown {
  const raw = messageOf(error);
  log.warn('conversation', '工作流生成失败，停止创建任务', { error: raw });
  const reason = humanizeReplyError(raw);
  watcher.onFailure(reason || 'WORKFLOW_GENERATE_FAILED');
  const { code } = record(error);
  if (!reason || reason === raw) return error;
  return new CodedError(typeof code === 'string' ? code : 'WORKFLOW_GENERATE_FAILED', reason, { cause: error });
}

async function createPlanned(needs: GoalNeeds, planned: PlannedTasks, request: TaskGoal): Promise<TasksFromGoal> {
  const { tasks, isRepeated = false } = planned;
  const place = departmentOf(needs, request.departmentId) ?? usualDepartment(needs.tasks);
  const created: CreatedTask[] = [];
  for (const [at, { goal, workflow, members }] of tasks.entries()) {
    const name = nameOf(tasks, at);
    const workflowDef = { ...workflow, name, description: goal };
    const { workspaceId, departmentId } = place;
    const task = { workspaceId, departmentId, name, members, workflowDef };
    created.push(await createWorkspaceTaskWithConversation(needs, task));
  }
  const ids = created.map(({ id }) => id);
  chain(needs, ids, planned, taskNameOf(request.goal));
  const attachments = await readAttachmentTexts(request.goal);
  for (const [at, { requirements }] of tasks.entries()) {
    const location = needs.tasks.findTaskLocation(ids[at] ?? '');
    // Somebody may have deleted it already.
    if (requirements && location) await persistRequirements(needs, location, requirements, attachments);
  }
  return {
    tasks: created.map((task) => ({ ...task, ...needs.tasks.findTaskLocation(task.id)?.task })),
    requirementsSummary: summaryOf(tasks.flatMap(({ requirements }) => requirements ?? [])),
    isRepeated,
  };
}

/** Tasks of one goal can be told apart. */
function nameOf(tasks: readonly PlannedTask[], at: number): string {
  const name = tasks[at]?.name ?? '';
  const isShared = tasks.some((other, place) => place !== at && other.name === name);
  return isShared ? t('{name}（{at}/{total}）', { name, at: at + 1, total: tasks.length }) : name;
}

/** Asked anew when it counts: meanwhile people may change or delete it. */
function departmentOf({ tasks }: GoalNeeds, departmentId: string) {
  for (const { id: workspaceId, departments } of tasks.listWorkspaces()) {
    const found = departments.find(({ id }) => id === departmentId);
    if (found) return { workspaceId, departmentId, description: found.description };
  }
  return undefined;
}

/** The first one is started by hand. */
function chain({ tasks }: GoalNeeds, taskIds: readonly string[], planned: PlannedTasks, title: string): void {
  const { prereqs = taskIds.map((_, at) => (at > 0 ? [at - 1] : [])), jobs = [] } = planned;
  if (taskIds.length + jobs.length < 2) return;
  const id = `chain_${randomUUID()}`;
  const records = buildChainRecords({ id, title, taskIds, prereqs, jobs, manualFirst: true, now: Date.now() });
  for (const [at, place] of records.tasks.entries())
    tasks.setTaskChain(taskIds[at] ?? missingTask(), place, records.cron);
}

const summaryOf = (all: readonly NewRequirements[]): RequirementsSummary => ({
  itemCount: all.reduce((sum, { items }) => sum + items.length, 0),
  uncovered: all.reduce((sum, { uncovered }) => sum + uncovered.length, 0),
  omittedSections: all.reduce((sum, { omittedSections }) => sum + omittedSections.length, 0),
});
