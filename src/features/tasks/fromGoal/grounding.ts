// Puts together what a model read in the segments of a plan, and drops whatever the plan doesn't name: a model may invent
// tasks, and nobody should find those among their own.

import { lettersOf } from '../../../base/textSimilarity.ts';
import type { PlanSpec, SpecTask } from '../../workflow/plans/spec.ts';

export type PlanParts = Pick<PlanSpec, 'tasks' | 'jobs' | 'notes'>;

export interface GroundedPlan<Plan> {
  readonly kept: Plan;
  /** Such as "task:Launch". */
  readonly dropped: readonly string[];
  /** Tasks, steps and jobs that there were. */
  readonly total: number;
}

/** Two that differ only in punctuation, case or width are the same. */
const normForMatch = (text: string): string => lettersOf(text.normalize('NFKC'));

const TASK_TEXTS = ['title', 'goal', 'constraints', 'materials', 'outputs', 'upstream', 'closing'] as const;

/** A task that goes on in a later segment stays one task. */
export function mergeSegments(parts: readonly PlanParts[]): PlanParts {
  const keyOf = ({ id, title }: { readonly id: string; readonly title: string }) => id.trim() || normForMatch(title);
  const tasks = new Map<string, SpecTask>();
  for (const task of parts.flatMap((part) => part.tasks)) {
    const known = tasks.get(keyOf(task));
    tasks.set(keyOf(task), known ? joined(known, task) : task);
  }
  const jobs = parts.flatMap((part) => part.jobs);
  return {
    tasks: [...tasks.values()],
    jobs: jobs.filter((job, at) => jobs.findIndex((other) => keyOf(other) === keyOf(job)) === at),
    notes: parts
      .map(({ notes }) => notes.trim())
      .filter((notes) => notes !== '')
      .join('\n'),
  };
}

function joined(first: SpecTask, more: SpecTask): SpecTask {
  const texts = TASK_TEXTS.map((field) => [field, first[field] || more[field]]);
  const isKnown = (node: SpecTask['nodes'][number]) =>
    first.nodes.some(({ id, name }) => id === node.id && normForMatch(name) === normForMatch(node.name));
  return {
    ...first,
    ...Object.fromEntries(texts),
    order: first.order > 0 ? first.order : more.order,
    dependsOn: [...new Set([...first.dependsOn, ...more.dependsOn])],
    nodes: [...first.nodes, ...more.nodes.filter((node) => !isKnown(node))],
  };
}

export function dropUngrounded<Plan extends PlanParts>(plan: Plan, source: string): GroundedPlan<Plan> {
  const said = normForMatch(source);
  const isSaid = (text: string) => normForMatch(text) !== '' && said.includes(normForMatch(text));
  const dropped: string[] = [];
  const keep = (kind: string, name: string) => {
    const isKept = isSaid(name);
    if (!isKept) dropped.push(`${kind}:${name}`);
    return isKept;
  };
  const tasks = plan.tasks.flatMap((task) => {
    if (!keep('task', task.title)) return [];
    const nodes = task.nodes.filter(({ name }) => keep('node', name));
    if (nodes.length > 0) return { ...task, nodes };
    dropped.push(`task:${task.title}`);
    return [];
  });
  const ids = new Set(tasks.map(({ id }) => id));
  const jobs = plan.jobs.filter(({ title }) => keep('job', title));
  return {
    kept: {
      ...plan,
      tasks: tasks.map((task) => ({
        ...task,
        dependsOn: task.dependsOn.filter((id) => ids.has(id) && id !== task.id),
      })),
      jobs: jobs.map((job) => (job.dependsOn ? { ...job, dependsOn: job.dependsOn.filter((id) => ids.has(id)) } : job)),
    },
    dropped,
    total: plan.tasks.reduce((sum, { nodes }) => sum + 1 + nodes.length, plan.jobs.length),
  };
}
