// A written plan and its fixed form, which is stored and which models write: one becomes the other without a loss.

import type { PlanExecutor } from './reading/executor.ts';
import { fieldKind, keysFor, type PlanField } from './reading/fields.ts';
import type { PlanJob } from './reading/jobs.ts';
import { plain, safe, splitItems } from './reading/markup.ts';
import type { ExplicitPlan } from './reading/plan.ts';
import { makeNode, type PlanNode } from './reading/steps.ts';
import type { PlanTask } from './reading/tasks.ts';
import { SECTION_NAMES, type TaskSections } from './reading/taskText.ts';
import { cronKind, type PlanSpec, SPEC_EXECUTORS, type SpecNode, type SpecTask } from './spec.ts';

/**
 * Carries a plan over to its spec and back. The five executors of a plan become three in the spec
 * plus two flags, so this table and specExecutor must stay each other's inverse. On the way out,
 * tasks get an order number and a job's text goes into its prompt; on the way back, tasks are
 * sorted by that number and prompt and steps are joined again. A spec may also come with gaps,
 * which taskFromSpec and nodeFromSpec fill from what else it holds.
 */
const SPEC_EXEC: Readonly<Record<PlanExecutor, Pick<SpecNode, 'executor' | 'aiPrepares' | 'reviewOnly'>>> = {
  ai: { executor: SPEC_EXECUTORS.ai },
  ai_review: { executor: SPEC_EXECUTORS.aiReview },
  human: { executor: SPEC_EXECUTORS.human },
  review: { executor: SPEC_EXECUTORS.human, reviewOnly: true },
  human_ai_prep: { executor: SPEC_EXECUTORS.human, aiPrepares: true },
};

/**
 * The flags count only for a person's step, and aiPrepares wins when both are set.
 */
function specExecutor({ executor, aiPrepares, reviewOnly }: SpecNode): PlanExecutor {
  if (executor === SPEC_EXECUTORS.ai) return 'ai';
  if (executor === SPEC_EXECUTORS.aiReview) return 'ai_review';
  return aiPrepares ? 'human_ai_prep' : reviewOnly ? 'review' : 'human';
}

/**
 * The order counts from 1, so the first task gets 1 and planFromSpec can restore the sequence.
 * Steps of a job stay empty because the prompt already holds the whole text; filling both would
 * repeat it on the way back.
 */
export const specFromPlan = (plan: ExplicitPlan): PlanSpec => ({
  version: 1,
  ...{ title: plan.title, request: plan.request, notes: plan.notes ?? '' },
  tasks: plan.tasks.map((task, place) => ({
    ...{ id: task.id, title: task.title, order: place + 1, dependsOn: task.dependsOn ?? [] },
    ...(task.sections ?? NO_SECTIONS),
    ...{ intro: task.intro, milestones: task.milestones, parallel: task.parallel },
    nodes: task.nodes.map(specNode),
  })),
  jobs: plan.jobs.map(({ id, name, schedule: text, cron, what, output, contract, after = [] }) => ({
    ...{ id, title: name, schedule: { kind: cronKind(cron), cron, text } },
    ...{ prompt: what, steps: [], output, contract },
    ...(after.length > 0 && { dependsOn: after }),
  })),
  ...{ contract: plan.contract, contractRoots: plan.contractRoots, staffLines: plan.staffLines },
});

/**
 * Has a key for each section name, so a task without sections still fills the spec's full shape.
 */
const NO_SECTIONS = Object.fromEntries(SECTION_NAMES.map((name) => [name, ''])) as TaskSections;

/**
 * Goal and deliverables are extracts for readers of the spec. The fields go along whole, and
 * nodeFromSpec prefers them, so a change to the extracts alone doesn't reach the plan when there
 * are fields.
 */
const specNode = ({ num, name, executor, deliverable, fields, notes }: PlanNode): SpecNode => ({
  ...{ id: num, name, ...SPEC_EXEC[executor] },
  goal: plain(fields.find(({ key }) => fieldKind(key) === 'goal')?.value),
  deliverables: splitItems(deliverable),
  ...{ fields, notes },
});

/**
 * toSorted leaves the spec untouched and keeps tasks with the same order in their sequence. Prompt
 * and steps become one text, a line each, and safe breaks up any placeholder a model wrote into
 * it.
 */
export const planFromSpec = (spec: PlanSpec): ExplicitPlan => ({
  ...{ title: spec.title, request: spec.request },
  ...(spec.notes && { notes: spec.notes }),
  tasks: spec.tasks.toSorted((one, other) => one.order - other.order).map(taskFromSpec),
  jobs: spec.jobs.map(
    ({ id, title, schedule, prompt, steps, output, contract, dependsOn = [] }): PlanJob => ({
      ...{ id, name: title, schedule: schedule.text, cron: schedule.cron, contract },
      what: safe([prompt, ...steps].filter(Boolean).join('\n')),
      output: safe(output),
      ...(dependsOn.length > 0 && { after: dependsOn }),
    }),
  ),
  ...{ contract: spec.contract, contractRoots: spec.contractRoots, staffLines: spec.staffLines },
});

function taskFromSpec(task: SpecTask): PlanTask {
  const { id, title, intro, milestones, parallel, nodes, dependsOn } = task;
  // Picked by SECTION_NAMES, so the sections come in that order when they have to stand in for a
  // missing intro.
  const sections = Object.fromEntries(SECTION_NAMES.map((name) => [name, task[name]])) as TaskSections;
  const said = Object.values(sections).filter(Boolean);
  return {
    ...{ id, title, milestones, parallel },
    intro: intro || safe(said.join('\n')),
    nodes: nodes.map((node, at) => nodeFromSpec(node.id ? node : { ...node, id: String(at + 1) })),
    ...(dependsOn.length > 0 && { dependsOn }),
    ...(said.length > 0 && { sections }),
  };
}

export function nodeFromSpec(node: SpecNode): PlanNode {
  const { id, name, goal, deliverables, notes } = node;
  // The language is judged by name and goal together, so Han text in either gives Chinese keys.
  const keys = keysFor(name + goal);
  const said: readonly PlanField[] = [
    { key: keys.goal, value: safe(goal) },
    { key: keys.deliverable, value: safe(deliverables.join(keys.separator)) },
  ];
  // Fields are made up only when the spec has none; empty ones are dropped, so a step without a
  // goal gets no goal line.
  const fields = node.fields.length > 0 ? node.fields : said.filter(({ value }) => value !== '');
  // The executor comes last, so the spec's choice overrides any that makeNode takes from the
  // fields.
  return { ...makeNode(id, name, fields, notes), executor: specExecutor(node) };
}
