// Reads a plan that somebody wrote: tasks with their steps, milestones and jobs that run by the clock. Nothing is added, and
// what belongs to no task is kept as notes. A text without steps that somebody laid out is no plan.

import { type PlanDocument, type PlanHeading, type PlanLine, readDocument } from './document.ts';
import { fieldKind, pairIn } from './fields.ts';
import { type DataContract, isJobHeading, type PlanJob, parseJobs } from './jobs.ts';
import { clean, plain } from './markup.ts';
import {
  isMilestoneHeading,
  milestonesFor,
  type PlacedMilestone,
  type PlanMilestone,
  parseMilestones,
} from './milestones.ts';
import { contractRootsIn } from './planFolder.ts';
import { tablesIn } from './tables.ts';
import { type PlacedTask, type PlanTask, STAGE, tasksIn } from './tasks.ts';

export interface ExplicitPlan {
  readonly title: string;
  /** What the user said apart from the plan. */
  readonly request: string;
  readonly notes?: string;
  readonly tasks: readonly PlanTask[];
  readonly jobs: readonly PlanJob[];
  /** Where files lie and how tasks hand them over, with its heading. */
  readonly contract: string;
  readonly contractRoots: readonly string[];
  /** Lines that name employees, and the numbers of their steps. */
  readonly staffLines: readonly string[];
}

/** Nobody writes longer plans: such a text is data. */
const MOST_CHARS = 200_000;
const MOST_HEADINGS = 1000;
const CONTRACT = /数据契约|(?:数据|文件|目录|交接)(?:约定|规范)|data contract|file conventions/i;
const STAFFING = /人员|分工|团队|角色|成员|staffing|\b(?:team|roles|owners|who does what)\b/i;

export function parseExplicitPlan(text: string): ExplicitPlan | undefined {
  if (text.length > MOST_CHARS) return undefined;
  const document = readDocument(text);
  const { lines, headings, request, attachmentName } = document;
  if (headings.length > MOST_HEADINGS) return undefined;
  const contractHeading = headings.find((heading) => CONTRACT.test(heading.text));
  const contract = contractOf(lines, contractHeading);
  const apart = headings.filter(
    (heading) =>
      heading === contractHeading || isJobHeading(heading) || isMilestoneHeading(heading) || isStaffing(heading),
  );
  const isApart = ({ at }: PlanHeading) => apart.some((one) => at >= one.at && at < one.end);
  const tasks = tasksIn(
    document,
    headings.filter((heading) => !isApart(heading)),
    isApart,
  );
  if (!tasks) return undefined;
  const milestones = shareMilestones(tasks, parseMilestones(document));
  let count = milestones.flat().length;
  const planned = tasks.map(({ at: _at, end: _end, checkpoints, ...task }, place) => ({
    ...task,
    milestones: [
      ...checkpoints.map((title) => ({ id: `M${++count}`, title, checks: [title] })),
      ...(milestones[place] ?? []),
    ],
  }));
  const [first] = headings;
  const top = first && first.level === 1 && !tasks.some(({ at }) => at === first.at) ? first : undefined;
  const jobs = parseJobs(document, new Set(planned.map(({ id }) => id)), contract);
  const notes = notesOf(document, [...apart, ...tasks], top);
  return {
    title: clean(top?.text) || attachmentName.replace(/\.\w{1,8}$/, '') || clean(request.split('\n')[0]).slice(0, 40),
    request,
    ...(notes && { notes }),
    tasks: planned.map((task) => withPrerequisites(task, planned)),
    jobs: jobs.map((job) => waitingJob(job, document, planned)),
    contract: contract.text,
    contractRoots: contract.roots,
    staffLines: [...staffLinesIn(document), ...ownerLines(planned)],
  };
}

const isStaffing = ({ text }: PlanHeading): boolean => STAFFING.test(text) && !STAGE.test(text);

function contractOf(lines: readonly PlanLine[], heading: PlanHeading | undefined): DataContract {
  if (!heading) return { text: '', roots: [], tables: [] };
  const own = lines.slice(heading.at, heading.end);
  const text = own
    .map((line) => line.text)
    .join('\n')
    .trim();
  return { text, roots: contractRootsIn(text), tables: tablesIn(own) };
}

/** Each milestone belongs to the task that names it, holds it or comes before it. */
function shareMilestones(
  tasks: readonly PlacedTask[],
  all: readonly PlacedMilestone[],
): readonly (readonly PlanMilestone[])[] {
  const named = tasks.map(({ title }) => milestonesFor(title, all));
  const free = all.filter((one) => !named.some((own) => own.includes(one)));
  const [first, last] = [tasks[0]?.at ?? 0, tasks.at(-1)?.end ?? 0];
  // Listed apart from the tasks, the last one closes the last task, the one before it the task before.
  const isList = free.every(({ at }) => at < first || at >= last);
  const ownerOf = (milestone: PlacedMilestone) => {
    if (isList) return Math.max(0, tasks.length - free.length + free.indexOf(milestone));
    return Math.max(
      0,
      tasks.findLastIndex(({ at }) => at < milestone.at),
    );
  };
  return tasks.map((_, place) =>
    [...(named[place] ?? []), ...free.filter((one) => ownerOf(one) === place)].map(
      ({ at: _at, ...milestone }) => milestone,
    ),
  );
}

/** How plans call a task elsewhere: by its id, its whole title, or the words before its name ("阶段一", "Phase 2"). */
function isNamedIn(text: string, { id, title }: Pick<PlanTask, 'id' | 'title'>): boolean {
  const [label = ''] = title.split(/[：:（(—–]|\s-\s/, 1);
  const names = [id, title, label.trim()].filter((name) => name.length > 1);
  return names.some((name) => {
    const at = text.indexOf(name);
    return at >= 0 && !/\w/.test(/\w$/.test(name) ? text.charAt(at + name.length) : '');
  });
}

function withPrerequisites(task: PlanTask, all: readonly PlanTask[]): PlanTask {
  const said = task.intro
    .split('\n')
    .flatMap((line) => pairIn(line) ?? [])
    .filter(({ key }) => fieldKind(key) === 'depends')
    .map(({ value }) => value);
  const dependsOn = all
    .filter((one) => one !== task && said.some((value) => isNamedIn(value, one)))
    .map(({ id }) => id);
  return dependsOn.length > 0 ? { ...task, dependsOn } : task;
}

/** "阶段二完成后启用", in the job's own line. */
function waitingJob(job: PlanJob, { lines }: PlanDocument, tasks: readonly PlanTask[]): PlanJob {
  const own = lines.filter(
    ({ text }) => clean(text).includes(job.name) && /(?:完成|结束|上线|通过)(?:之|以)?后|\bafter\b/i.test(text),
  );
  const after = tasks.filter((task) => own.some(({ text }) => isNamedIn(text, task))).map(({ id }) => id);
  return after.length > 0 ? { ...job, after } : job;
}

const staffLinesIn = ({ lines, headings }: PlanDocument): readonly string[] =>
  headings
    .filter(isStaffing)
    .flatMap(({ at, end }) => lines.slice(at + 1, end))
    .map(({ text }) => clean(text))
    .filter((text) => text !== '' && !/^\|?[\s|:-]+$/.test(text));

/** Who is named at a step does it. */
const ownerLines = (tasks: readonly PlanTask[]): readonly string[] =>
  tasks.flatMap(({ nodes }) =>
    nodes.flatMap(({ num, fields }) =>
      fields.filter(({ key }) => fieldKind(key) === 'executor').map(({ value }) => `${num} ${plain(value)}`),
    ),
  );

/** What stands in no part that was read otherwise. */
function notesOf(
  { lines, headings }: PlanDocument,
  read: readonly Pick<PlanHeading, 'at' | 'end'>[],
  top: PlanHeading | undefined,
): string {
  const [first] = headings;
  return lines
    .filter(
      (_, at) =>
        at !== top?.at && at >= (first?.at ?? lines.length) && !read.some((one) => at >= one.at && at < one.end),
    )
    .map(({ text }) => clean(text))
    .join('\n')
    .replace(/\n{2,}/g, '\n')
    .trim();
}
