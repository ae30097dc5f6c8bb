// The tasks of a plan: its stages, or the parts that hold steps.

import type { PlanDocument, PlanHeading, PlanLine } from './document.ts';
import { parseExecutor } from './executor.ts';
import { fieldKind, type PlanField, pairIn } from './fields.ts';
import { clean, plain, withoutSectionNumber } from './markup.ts';
import { milestoneLine, type PlanMilestone } from './milestones.ts';
import { bulletNodes, listNodes, type PlanNode, sectionNode, tableNodes, wholeNode } from './steps.ts';
import { introOf, sectionKind, sectionsOf, type TaskSections, unread } from './taskText.ts';

export interface PlanTask {
  readonly id: string;
  readonly title: string;
  /** What it says beside its steps. */
  readonly intro: string;
  readonly nodes: readonly PlanNode[];
  readonly milestones: readonly PlanMilestone[];
  /** Its steps don't wait for each other. */
  readonly parallel: boolean;
  /** Ids of tasks. */
  readonly dependsOn?: readonly string[];
  readonly sections?: TaskSections;
}

export const STAGE =
  /阶段|超级任务|^任务\s*(?:[一二三四五六七八九十]|\d|[A-Z]\b)|第\s*[一二三四五六七八九十\d]+\s*(?:周|期)|\b(?:phase|stage|sprint)\b|^(?:super )?task\s*[\dA-Z]\b|^week\s*\d|^\d{1,2}\s*月份?(?:[（(：:]|$)|^Q[1-4]\b/i;
/** Parts that end a plan are stages beside others that are called so. */
const LAST_STAGE = /^(?:复盘|收尾|总结|验收)|^(?:wrap-?up|retrospective|closing)\b/i;
const STEPS_HEADING = /^(?:执行)?(?:步骤|流程|任务清单|工作安排|steps|tasks|to-?dos?|plan)$/i;
/** Parts of a plan that list something else than work. */
const NO_WORK =
  /背景|目标|概述|简介|风险|预算|费用|备注|注意|附录|参考|资源|原则|说明|指标|假设|范围|标准|要求|总览|background|overview|goal|objective|risk|budget|notes?\b|appendix|resource|scope|assumption|summary|kpi|metric|criteria/i;
const MOST_TITLE_CHARS = 40;
const PARALLEL = /(?<!不|非|不能|不可)并行|\bin parallel\b/i;

export interface PlacedTask extends Omit<PlanTask, 'milestones'>, Pick<PlanHeading, 'at' | 'end'> {
  /** Milestones that stand among its lines. */
  readonly checkpoints: readonly string[];
}

/** The parts that are called stages or hold steps; nothing when the text lays out no steps. */
export function tasksIn(
  document: PlanDocument,
  parts: readonly PlanHeading[],
  isApart: (heading: PlanHeading) => boolean,
): readonly PlacedTask[] | undefined {
  const { lines, headings, request } = document;
  const chosen = taskHeadings(document, parts);
  const tasks = chosen.map((heading, place) => taskOf(lines, heading, below(parts, heading), place));
  const [only, ...more] = tasks;
  if (only && more.length === 0 && only.nodes.length > 1) {
    return byStage(STEPS_HEADING.test(only.title) ? { ...only, title: titleFrom(request) } : only);
  }
  if (tasks.some(({ nodes }) => nodes.length > 1)) return tasks;
  // "任务1：写稿（负责人：文案）": what is called a task is a step.
  const lone = owned(chosen.map((heading, place) => sectionNode(lines, heading, place)));
  if (only && lone && lone.length > 1)
    return [{ ...only, title: titleOf(lone, request, only), nodes: lone, end: lines.length }];
  // One task, written without parts.
  const free = lines.filter(
    (_, at) => !headings.some((heading) => isApart(heading) && at >= heading.at && at < heading.end),
  );
  const nodes = owned(tableNodes(free)) ?? owned(listNodes(free));
  if (!nodes || parts.length > 1) return undefined;
  const title = titleFrom(parts[0]?.text ?? request);
  const whole = { at: parts[0]?.at ?? 0, end: lines.length };
  const intro = unread(free.slice(1), nodes, request).join('\n');
  return byStage({ id: 'T1', title, intro, nodes, checkpoints: [], parallel: PARALLEL.test(title), ...whole });
}

const below = (parts: readonly PlanHeading[], { at, end }: PlanHeading): readonly PlanHeading[] =>
  parts.filter((one) => one.at > at && one.at < end);

/** In their order; none lies within another. */
function taskHeadings({ lines, headings }: PlanDocument, parts: readonly PlanHeading[]): readonly PlanHeading[] {
  const isStage = (heading: PlanHeading) => STAGE.test(withoutSectionNumber(heading.text));
  const named = parts.filter((heading) => isStage(heading) && !below(parts, heading).some(isStage));
  const [first] = named;
  const isLast = ({ text, level, at }: PlanHeading) =>
    first !== undefined && level === first.level && at > first.at && LAST_STAGE.test(withoutSectionNumber(text));
  const stages = parts.filter((heading) => named.includes(heading) || isLast(heading));
  const covers = (one: PlanHeading, other: PlanHeading) => other.at >= one.at && other.at < one.end;
  const others = parts.filter(
    (heading) =>
      !stages.some((stage) => covers(stage, heading) || covers(heading, stage)) &&
      laidOut(lines, heading, below(parts, heading)),
  );
  // Steps with parts of their own are still steps, but a document's title is no task.
  const isTitle = (heading: PlanHeading) => heading === headings[0] && heading.end === lines.length;
  const outer = others.filter(
    (heading) => !others.some((one) => one !== heading && !isTitle(one) && covers(one, heading)),
  );
  const chosen = [
    ...stages,
    ...outer.filter((heading) => !outer.some((one) => one !== heading && covers(heading, one))),
  ];
  // Where some parts say who does what, those beside them that only list the work belong to it, too.
  const beside = parts.filter(
    (heading) =>
      stages.length === 0 &&
      !isTitle(heading) &&
      chosen.some(({ level }) => level === heading.level) &&
      !chosen.some((one) => covers(one, heading) || covers(heading, one)) &&
      !NO_WORK.test(heading.text) &&
      listsWork(lines.slice(heading.at + 1, heading.end)),
  );
  return [...chosen, ...beside].toSorted((one, other) => one.at - other.at);
}

/** Where the first step is the first line, nothing names the whole. */
const titleOf = (steps: readonly PlanNode[], request: string, { title }: PlacedTask): string =>
  titleFrom(request) === title
    ? steps
        .map(({ name }) => name)
        .join('、')
        .slice(0, MOST_TITLE_CHARS)
    : titleFrom(request);

const titleFrom = (text: string): string =>
  clean(withoutSectionNumber(text.split('\n', 1)[0] ?? '')).replace(/[：:]$/, '');

const listsWork = (own: readonly PlanLine[]): boolean =>
  tableNodes(own) !== undefined || listNodes(own) !== undefined || bulletNodes(own).length > 1;

const STAGE_COLUMN = /^(?:所属)?(?:阶段|期)$|^(?:phase|stage)$/i;

/** One table may hold all stages, each named in its first line or in every one. */
function byStage(task: PlacedTask): readonly PlacedTask[] {
  let stage = '';
  const named = task.nodes.map((node) => {
    stage = plain(node.fields.find(({ key }) => STAGE_COLUMN.test(key))?.value) || stage;
    return { stage, node: { ...node, fields: node.fields.filter(({ key }) => !STAGE_COLUMN.test(key)) } };
  });
  const stages = [...Map.groupBy(named, (one) => one.stage)];
  if (stages.length < 2) return [task];
  return stages.map(([title, steps], place) => ({
    ...task,
    ...{ id: `T${place + 1}`, title: title || task.title, nodes: steps.map(({ node }) => node) },
    ...(place > 0 && { intro: '' }),
    checkpoints: place === stages.length - 1 ? task.checkpoints : [],
  }));
}

/** Any text may hold a list: what says who does the work is a plan. */
function owned(nodes: readonly PlanNode[] | undefined): readonly PlanNode[] | undefined {
  const named = nodes?.filter(({ executor, fields }) => executor !== 'ai' || fields.some(({ key }) => fieldKind(key)));
  return nodes && named && named.length > 0 && named.length * 2 >= nodes.length ? nodes : undefined;
}

function laidOut(lines: readonly PlanLine[], heading: PlanHeading, within: readonly PlanHeading[]): boolean {
  const own = lines.slice(heading.at + 1, within[0]?.at ?? heading.end);
  if (owned(tableNodes(own)) || owned(listNodes(own)) || owned(bulletNodes(own))) return true;
  if (STEPS_HEADING.test(withoutSectionNumber(heading.text))) return listNodes(own) !== undefined;
  const steps = stepHeadings(within).map((step, place) => sectionNode(lines, step, place));
  return steps.length > 1 && owned(steps) !== undefined;
}

/** Headings of one level that are steps: those with numbers, if there are any. */
function stepHeadings(within: readonly PlanHeading[]): readonly PlanHeading[] {
  const steps = within.filter(
    ({ text }) => !sectionKind(text) && !STEPS_HEADING.test(withoutSectionNumber(plain(text))),
  );
  const level = Math.min(...steps.map((heading) => heading.level));
  const same = steps.filter((heading) => heading.level === level);
  const numbered = same.filter(({ text }) => /^(?:步骤|第|step)?\s*\d/i.test(text));
  return numbered.length > 0 ? numbered : same;
}

function taskOf(
  lines: readonly PlanLine[],
  heading: PlanHeading,
  within: readonly PlanHeading[],
  place: number,
): PlacedTask {
  const { at, end } = heading;
  const body = lines.slice(at + 1, end);
  const title = clean(withoutSectionNumber(heading.text));
  const numbered = stepHeadings(within).filter(({ text }) => /\d/.test(text));
  const bySection = (steps: readonly PlanHeading[]) => steps.map((step, number) => sectionNode(lines, step, number));
  const sectionLines = within.filter(({ text }) => sectionKind(text));
  // A list below "goal" or "results" isn't one of steps.
  const isSaid = (place: number) => sectionLines.some((one) => place >= one.at && place < one.end);
  const free = body.filter((_, place) => !isSaid(at + 1 + place));
  const found = [
    () => bySection(numbered),
    () => tableNodes(free, 1) ?? [],
    () => listNodes(free) ?? [],
    () => bySection(stepHeadings(within)),
    () => bulletNodes(free.filter(({ text }) => !milestoneLine(text))),
  ];
  let nodes: readonly PlanNode[] = [];
  for (const read of found) if (nodes.length === 0) nodes = read();
  if (nodes.length === 0) nodes = [wholeNode(body, title)];
  const intro = introOf(lines.slice(at + 1, within[0]?.at ?? end));
  const sections = sectionsOf(lines, sectionLines, intro);
  const id = /^([A-Z]{1,4}-?\d{1,3})(?![\w.])/.exec(title)?.[1] ?? `T${place + 1}`;
  const owner = intro.flatMap((line) => pairIn(line) ?? []).find(({ key }) => fieldKind(key) === 'executor');
  const isStep = (line: number) => within.some((one) => one.at === line);
  const rest = unread(
    body.filter((_, line) => !isStep(at + 1 + line)),
    nodes,
    [...intro, ...Object.values(sections ?? {})].join('\n'),
  );
  return {
    ...{ id, title, at, end },
    nodes: owner ? nodes.map((node) => ownedBy(node, owner)) : nodes,
    intro: [...intro, ...rest].join('\n'),
    checkpoints: body
      .flatMap(({ text }) => milestoneLine(text)?.split(/[,，;；、]\s*(?=M\d)/) ?? [])
      .map((one) => one.replace(/^M\d{1,2}\s*/, '')),
    parallel: PARALLEL.test([title, ...intro].join('\n')),
    ...(sections && { sections }),
  };
}

/** Who is named for a task does the steps that name nobody. */
function ownedBy(node: PlanNode, owner: PlanField): PlanNode {
  if (node.executor !== 'ai' || node.fields.some(({ key }) => fieldKind(key) === 'executor')) return node;
  return { ...node, fields: [...node.fields, owner], executor: parseExecutor(owner.value) };
}
