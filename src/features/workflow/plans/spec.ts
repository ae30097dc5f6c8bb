// A plan that somebody wrote as a document, in its fixed form: tasks with their steps, and jobs that run by the clock. A model
// brings long texts into this form; whatever it leaves out is empty.

import { isRecord, type Loose, list, number, record } from '../../../base/loose.ts';

export interface PlanSpec {
  readonly version: 1;
  readonly title: string;
  /** What the user said apart from the plan. */
  readonly request: string;
  readonly notes: string;
  readonly tasks: readonly SpecTask[];
  readonly jobs: readonly SpecJob[];
  /** Where files lie, and how tasks hand them over. */
  readonly contract: string;
  readonly contractRoots: readonly string[];
  /** Who does what. */
  readonly staffLines: readonly string[];
}

export interface SpecTask {
  readonly id: string;
  readonly title: string;
  /** From 1; 0 when the plan doesn't say it. */
  readonly order: number;
  readonly dependsOn: readonly string[];
  readonly goal: string;
  readonly constraints: string;
  readonly materials: string;
  readonly outputs: string;
  readonly upstream: string;
  readonly closing: string;
  readonly intro: string;
  readonly milestones: readonly SpecMilestone[];
  readonly parallel: boolean;
  readonly nodes: readonly SpecNode[];
}

export interface SpecMilestone {
  readonly id: string;
  readonly title: string;
  readonly checks: readonly string[];
}

export interface SpecNode {
  /** Its number in the plan. */
  readonly id: string;
  readonly name: string;
  readonly executor: SpecExecutor;
  /** A person does it with what an employee prepares. */
  readonly aiPrepares?: true;
  /** A person only looks at it. */
  readonly reviewOnly?: true;
  readonly goal: string;
  readonly deliverables: readonly string[];
  readonly fields: readonly { readonly key: string; readonly value: string }[];
  readonly notes: readonly string[];
}

export interface SpecJob {
  readonly id: string;
  readonly title: string;
  readonly schedule: { readonly kind: string; readonly cron: string; readonly text: string };
  readonly prompt: string;
  readonly steps: readonly string[];
  readonly output: string;
  readonly contract: readonly string[];
  readonly dependsOn?: readonly string[];
}

export const SPEC_EXECUTORS = { ai: 'AI', aiReview: 'AI+审', human: '人' } as const;
export type SpecExecutor = (typeof SPEC_EXECUTORS)[keyof typeof SPEC_EXECUTORS];

/** What models write in place of these words; the first that fits counts. */
const EXECUTOR_ALIASES: readonly (readonly [RegExp, SpecExecutor])[] = [
  [/^(?:ai\s*[+＋]\s*人?\s*审核?|ai_review|ai\s*\+\s*review|ai then review)$/i, SPEC_EXECUTORS.aiReview],
  [/^(?:人|人工|human|person|manual|human_ai_prep|review)$/i, SPEC_EXECUTORS.human],
  [/^(?:ai|auto|自动)$/i, SPEC_EXECUTORS.ai],
];

/** Five fields, whatever they say. */
export const isCronExpr = (text: string): boolean => /^\s*\S+(?:\s+\S+){4}\s*$/.test(text);

/** How often it comes, in a word; "" for what no cron expression says. */
export function cronKind(cron: string): string {
  const [minute = '', hour = '', day, , weekday] = cron.trim().split(/\s+/);
  if (!isCronExpr(cron)) return '';
  if (minute.includes('/') || hour === '*' || hour.includes('/')) return 'interval';
  return weekday !== '*' ? 'weekly' : day !== '*' ? 'monthly' : 'daily';
}

const str = (value: unknown): string =>
  typeof value === 'string' ? value.trim() : typeof value === 'number' ? String(value) : '';

const strList = (value: unknown): readonly string[] =>
  (typeof value === 'string' ? [value] : list(value)).map(str).filter((one) => one !== '');

/** Reads what a model wrote. Tasks and jobs without a title are left out, and so is the time of a job that no clock knows. */
export function specTasksIn(value: unknown): readonly SpecTask[] {
  return list(value)
    .filter(isRecord)
    .map(taskOf)
    .filter(({ title }) => title !== '');
}

const taskOf = (task: Loose): SpecTask => ({
  id: str(task.id),
  title: str(task.title),
  order: number(task.order),
  dependsOn: strList(task.dependsOn),
  goal: str(task.goal),
  constraints: str(task.constraints),
  materials: str(task.materials),
  outputs: str(task.outputs),
  upstream: str(task.upstream),
  closing: str(task.closing),
  intro: str(task.intro),
  milestones: list(task.milestones)
    .map(record)
    .map((one, at) => ({ id: str(one.id) || `M${at + 1}`, title: str(one.title), checks: strList(one.checks) })),
  parallel: task.parallel === true,
  nodes: list(task.nodes).filter(isRecord).map(nodeOf),
});

function nodeOf(node: Loose): SpecNode {
  const word = str(node.executor);
  const executor = EXECUTOR_ALIASES.find(([alias]) => alias.test(word))?.[1] ?? SPEC_EXECUTORS.ai;
  const isHuman = executor === SPEC_EXECUTORS.human;
  const prepares = isHuman && (node.aiPrepares === true || /^human_ai_prep$/i.test(word));
  const reviews = isHuman && !prepares && (node.reviewOnly === true || /^review$/i.test(word));
  return {
    ...{ id: str(node.id), name: str(node.name), executor },
    ...(prepares && { aiPrepares: true }),
    ...(reviews && { reviewOnly: true }),
    goal: str(node.goal),
    deliverables: strList(node.deliverables),
    fields: [],
    notes: strList(node.notes),
  };
}

export function specJobsIn(value: unknown): readonly SpecJob[] {
  return list(value)
    .filter(isRecord)
    .map(jobOf)
    .filter(({ title }) => title !== '');
}

function jobOf(job: Loose): SpecJob {
  const { kind, cron, text } = record(job.schedule);
  const dependsOn = strList(job.dependsOn);
  return {
    ...{ id: str(job.id), title: str(job.title) },
    schedule: { kind: str(kind), cron: isCronExpr(str(cron)) ? str(cron) : '', text: str(text) },
    prompt: str(job.prompt),
    steps: strList(job.steps),
    output: str(job.output),
    contract: strList(job.contract),
    ...(dependsOn.length > 0 && { dependsOn }),
  };
}
