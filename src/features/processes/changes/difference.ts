// What a new version of a process changes, for those who approve it, and how much can go wrong with it.

import { canonicalJson } from '../../../base/canonicalJson.ts';
import { t } from '../../../base/texts/translate.ts';
import { isFileEdit, isReadOnlyToolName } from '../../../core/approvals/toolNames.ts';
import { sourceOfTool } from '../../workflow/document/dataSources.ts';
import { allSteps, type ProcessDefinition, type ProcessStep, stepTitle } from '../definition/definition.ts';
import { own } from '../definition/localize.ts';

/** Only "low" may be published by itself. */
export type ChangeRisk = 'low' | 'medium' | 'high';

/**
 * Steps added or removed are given by id, all other steps by title. For a new process `stepsAdded`
 * holds every step, while the fields that compare with an older version stay false, empty or
 * absent.
 */
export interface ProcessChangeSummary {
  readonly isNew: boolean;
  readonly risk: ChangeRisk;
  /** Ids, as `stepsRemoved`. */
  readonly stepsAdded: readonly string[];
  readonly stepsRemoved: readonly string[];
  readonly stepsChanged: readonly { readonly title: string; readonly fields: readonly string[] }[];
  readonly paramsChanged: boolean;
  readonly slotsChanged: boolean;
  /**
   * Absent when the number stays the same; a process that gives none counts as 1.
   */
  readonly minSeats?: { readonly from: number; readonly to: number };
  readonly dataSourcesAdded: readonly string[];
  readonly dataSourcesRemoved: readonly string[];
  /** Titles of steps, as the next two. */
  readonly sideEffectsAdded: readonly string[];
  readonly toolsWidened: readonly string[];
  readonly scaleOutRaised: readonly string[];
  /**
   * Also true when the days of validity, the regulations or the cited rules differ.
   */
  readonly regionChanged: boolean;
}

/** Fields of a step that only say things in other words, in any language. */
const TEXT_FIELDS: ReadonlySet<string> = new Set(['title', 'goal', 'citation', 'translations']);

/** Nothing for a step that reads no source with a name. */
export function stepDataSource({ kind, toolName, toolInput, dataSource }: ProcessStep): string | undefined {
  // What a tool call reads according to its tool and input goes before the declared `dataSource`.
  const asked = kind === 'tool_call' ? sourceOfTool(toolName, toolInput) : undefined;
  if (asked !== undefined) return asked;
  if (dataSource?.kind === 'connector' && dataSource.ref) return String(dataSource.ref);
  return dataSource?.kind === 'knowledge' ? 'knowledge' : undefined;
}

/**
 * Matches steps by id, compares the matched pairs field by field and the process as a whole by its
 * JSON, and derives the risk last, from the finished summary.
 */
export function diffProcessDefinitions(
  base: ProcessDefinition | undefined | null,
  next: ProcessDefinition,
): ProcessChangeSummary {
  // Steps are keyed by id, so their order in the list doesn't count as a change. Those of the
  // catalog are included.
  const before = new Map(base ? comparable(base).map((step) => [step.id, step]) : []);
  const after = new Map(comparable(next).map((step) => [step.id, step]));
  const kept = [...after.values()].flatMap((step) => {
    const old = before.get(step.id);
    return old ? { step, old, fields: changedFields(old, step) } : [];
  });
  const titlesOf = (steps: readonly ProcessStep[]) => steps.map(stepTitle);
  // Sources are collected over all steps: one that merely moves from one step to another is
  // neither added nor removed.
  const sources = { before: sourcesOf([...before.values()]), after: sourcesOf([...after.values()]) };
  const isOther = (read: (definition: ProcessDefinition) => unknown) =>
    base ? canonicalJson(read(base)) !== canonicalJson(read(next)) : false;
  // A new process is compared with its own number, so it reports no change of seats.
  const { minSeats: from = 1 } = base ?? next;
  const { minSeats: to = 1 } = next;
  const changed = kept.filter(({ fields }) => fields.length > 0);
  const summary = {
    isNew: !base,
    stepsAdded: [...after.keys()].filter((id) => !before.has(id)),
    stepsRemoved: [...before.keys()].filter((id) => !after.has(id)),
    stepsChanged: changed.map(({ step, fields }) => ({ title: stepTitle(step), fields })),
    paramsChanged: isOther(({ params }) => params),
    slotsChanged: isOther(({ slots, defaultRoleId }) => [slots, defaultRoleId]),
    ...(from !== to && { minSeats: { from, to } }),
    dataSourcesAdded: [...sources.after.difference(sources.before)],
    dataSourcesRemoved: [...sources.before.difference(sources.after)],
    sideEffectsAdded: titlesOf(
      [...after.values()].filter((step) => {
        // Any difference in what is written counts, so a step that swaps one writing tool for
        // another is listed although it wrote before. A step that stops writing is not.
        const write = outsideWrite(step);
        const old = before.get(step.id);
        return write !== undefined && write !== (old && outsideWrite(old));
      }),
    ),
    toolsWidened: titlesOf(kept.filter(({ step, old }) => hasMoreTools(old, step)).map(({ step }) => step)),
    scaleOutRaised: titlesOf(kept.filter(({ step, old }) => helpersOf(step) > helpersOf(old)).map(({ step }) => step)),
    regionChanged: isOther(({ scope, jurisdiction, effectiveFrom, effectiveTo, regulationRefs, ruleRefs }) => [
      ...[scope, jurisdiction, effectiveFrom, effectiveTo, regulationRefs, ruleRefs],
    ]),
  };
  // True as well when no step changed. A step that moves between `steps` and `catalog` differs in
  // the field `catalog`, which is no text, and so isn't merely reworded.
  const isReworded = changed.every(({ fields }) => fields.every((field) => TEXT_FIELDS.has(field)));
  // Triggers have no field in the summary. A change in them reaches only the risk, which then is
  // at least medium.
  const startsItself = isOther(({ triggers }) => triggers);
  return { ...summary, risk: riskOf(summary, isReworded && !startsItself) };
}

/**
 * The first match decides: further reach or other regional rules give high, then any rebuilding
 * gives medium. Low remains only when nothing but texts differs.
 */
function riskOf(summary: Omit<ProcessChangeSummary, 'risk'>, isReworded: boolean): ChangeRisk {
  const { dataSourcesAdded, sideEffectsAdded, toolsWidened, scaleOutRaised, regionChanged } = summary;
  // Sources that were removed are left out here, because they don't extend what the process can
  // reach.
  const reachesFurther = [dataSourcesAdded, sideEffectsAdded, toolsWidened, scaleOutRaised].some(isFilled);
  if (reachesFurther || regionChanged) return 'high';
  const { isNew, stepsAdded, stepsRemoved, paramsChanged, slotsChanged, minSeats } = summary;
  const isRebuilt = isNew || isFilled(stepsAdded) || isFilled(stepsRemoved) || paramsChanged || slotsChanged;
  return isRebuilt || minSeats || !isReworded ? 'medium' : 'low';
}

const isFilled = (items: readonly unknown[]): boolean => items.length > 0;

/** With each step stands all that decides what it does, also in other languages. */
const comparable = (definition: ProcessDefinition): (ProcessStep & Readonly<Record<string, unknown>>)[] =>
  allSteps(definition).map((step) => ({
    ...step,
    catalog: definition.steps.includes(step) ? undefined : true,
    translations: Object.entries(definition.translations ?? {}).flatMap(([locale, { steps }]) => {
      const texts = own(steps, step.id);
      // A language that says nothing about this step leaves no entry, so adding it doesn't mark
      // the step as changed.
      return texts === undefined ? [] : [[locale, texts]];
    }),
  }));

/**
 * Takes the fields of both sides, so that one which was dropped is found like one which was added.
 */
const changedFields = (old: Readonly<Record<string, unknown>>, step: Readonly<Record<string, unknown>>): string[] =>
  [...new Set([...Object.keys(old), ...Object.keys(step)])].filter(
    (field) => canonicalJson(old[field]) !== canonicalJson(step[field]),
  );

const sourcesOf = (steps: readonly ProcessStep[]): ReadonlySet<string> =>
  new Set(steps.flatMap((step) => stepDataSource(step) ?? []));

/** What the step writes to; of a tool that nobody knows, the worst is assumed. */
function outsideWrite({ kind, toolName = '', toolInput, settings }: ProcessStep): string | undefined {
  // A declared side effect counts for every kind of step, a tool name only for tool calls.
  const target = settings?.sideEffect && canonicalJson(settings.sideEffect);
  const isHarmless =
    sourceOfTool(toolName, toolInput) !== undefined || isReadOnlyToolName(toolName) || isFileEdit(toolName);
  const tool = kind === 'tool_call' && !isHarmless ? toolName : undefined;
  // The text serves only for comparison: the tool `pay` without a side effect gives "pay " with
  // its blank, and nobody gets to see it.
  return tool === undefined && target === undefined ? undefined : `${tool ?? ''} ${target ?? ''}`;
}

/** A step without a list may use all tools. */
function hasMoreTools({ settings: old }: ProcessStep, { settings }: ProcessStep): boolean {
  // What was unlimited can't become wider. An empty list is a limit too, so going from [] to
  // ['web'] widens.
  if (!old?.toolsets) return false;
  return !settings?.toolsets || settings.toolsets.some((toolset) => !old.toolsets?.includes(toolset));
}

/**
 * Without `maxWorkers` there is no ceiling: from 3 to none is a raise, from none to 3 isn't.
 * Switched off counts as 0, whatever the maximum says.
 */
const helpersOf = ({ scalable }: ProcessStep): number =>
  scalable?.enabled === true ? (scalable.maxWorkers ?? Number.POSITIVE_INFINITY) : 0;

/** Lines for people. */
export function describeProcessChange(summary: ProcessChangeSummary, next: ProcessDefinition): string[] {
  // Counts only the regular steps, without the catalog, and skips the lists, which would name
  // everything as added.
  if (summary.isNew) {
    const count = next.steps.length;
    return [t('新流程「{p0}」，共 {p1} 步', { p0: next.title, p1: count, n: count })];
  }
  // Only the new version is at hand here, so added steps get their titles, while removed ones
  // appear by id, such as "order".
  const steps = new Map(allSteps(next).map((step) => [step.id, stepTitle(step)]));
  const listed = (items: readonly string[], line: (p0: string) => string) =>
    items.length > 0 ? [line(items.join('、'))] : [];
  const { minSeats } = summary;
  const lines = [
    ...listed(
      summary.stepsAdded.map((id) => steps.get(id) ?? id),
      (p0) => t('新增步骤：{p0}', { p0 }),
    ),
    ...listed(summary.stepsRemoved, (p0) => t('删除步骤：{p0}', { p0 })),
    ...summary.stepsChanged.map(({ title, fields }) => t('修改「{p0}」：{p1}', { p0: title, p1: fields.join(', ') })),
    ...(summary.paramsChanged ? [t('运行参数有变化')] : []),
    ...(summary.slotsChanged ? [t('岗位要求有变化')] : []),
    ...(minSeats ? [t('最少岗位数 {p0} → {p1}', { p0: minSeats.from, p1: minSeats.to })] : []),
    ...listed(summary.dataSourcesAdded, (p0) => t('新增数据源：{p0}', { p0 })),
    ...listed(summary.dataSourcesRemoved, (p0) => t('不再使用数据源：{p0}', { p0 })),
    ...listed(summary.sideEffectsAdded, (p0) => t('新增对外写操作：{p0}', { p0 })),
    ...listed(summary.toolsWidened, (p0) => t('放宽了工具权限：{p0}', { p0 })),
    ...listed(summary.scaleOutRaised, (p0) => t('提高了扩编上限：{p0}', { p0 })),
    ...(summary.regionChanged ? [t('改了地区规则')] : []),
  ];
  // Approvers get at least one line, even when every list is empty.
  return lines.length > 0 ? lines : [t('没有实质变化')];
}
