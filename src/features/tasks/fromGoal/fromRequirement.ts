// Plans the tasks that a requirement asks for, with their checklists. A short one becomes a workflow at once. Otherwise its
// demands are read first, and many of them are shared among several tasks. What is finished is noted, so that the next try
// goes on from there.

import { t } from '../../../base/texts/translate.ts';
import type { RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import type { GeneratedWorkflow } from '../../workflow/generation/generate.ts';
import type { AskModel, RequirementWork } from '../../workflow/requirements/askModel.ts';
import { checklistBrief, phaseTaskBrief } from '../../workflow/requirements/checklistBrief.ts';
import {
  type BuiltChecklist,
  buildRequirementChecklist,
  type ExtractedRequirement,
} from '../../workflow/requirements/extract.ts';
import type { LineRange } from '../../workflow/requirements/merge.ts';
import { omittedFrom, phaseSource } from '../requirements/excerpt.ts';
import { isFastPathCandidate, synthesizeFastChecklist } from '../requirements/fastChecklist.ts';
import { joinSmallPhases, type Phase, shareLimits, splitIntoPhases } from '../requirements/phases.ts';
import type { GenerationExtras, PlainTask } from './plainGeneration.ts';
import type { CachedPlan } from './planCache.ts';

/** How much of the text a task itself keeps; the whole text lies beside its checklist. */
const BRIEF_CHARS = 20_000;

/** How far a plan has come. */
export interface GenerationCheckpoint {
  /** What was read in each segment of the text. */
  readonly segments?: Readonly<Record<string, readonly ExtractedRequirement[]>>;
  readonly checklist?: BuiltChecklist;
  readonly tasks?: readonly PlainTask[];
}

export type GeneratePhase = (
  extras: Omit<GenerationExtras, 'coverage' | 'registerAbort'> & { readonly items?: readonly RequirementItem[] },
) => Promise<GeneratedWorkflow>;

export interface PlainRequirement extends RequirementWork {
  readonly text: string;
  /** How much of the text a workflow is written from, in characters. */
  readonly budget: number;
  readonly llm: AskModel;
  /** Where people's later additions stand. */
  readonly later: LineRange | undefined;
  /** A short text needs no checklist of its own. */
  readonly fastPath: boolean;
  readonly resume: GenerationCheckpoint | undefined;
  readonly onCheckpoint: (progress: GenerationCheckpoint) => void;
  readonly generate: GeneratePhase;
}

export async function generateFromPlainRequirement(request: PlainRequirement): Promise<CachedPlan> {
  const { text, later, resume, onCheckpoint, generate } = request;
  if (isFastPathCandidate(request)) {
    const generated = await generate({});
    const { items, origin, omittedSections } = synthesizeFastChecklist(text, generated);
    return {
      tasks: [{ gen: withoutCoverage(generated), items, uncovered: [], omittedSections }],
      checklist: { origin },
    };
  }
  let progress = resume ?? {};
  const note = (step: GenerationCheckpoint) => {
    progress = { ...progress, ...step };
    onCheckpoint(progress);
  };
  const checklist =
    progress.checklist ??
    (await buildRequirementChecklist(text, {
      ...request,
      done: new Map(Object.entries(progress.segments ?? {})),
      onSegment: (key, items) => note({ segments: { ...progress.segments, [key]: items } }),
    }));
  // What couldn't be read gets another chance, until steps depend on the items.
  if (checklist.omittedSections.length === 0) note({ checklist });
  const { items } = checklist;
  const phases = shareLimits(joinSmallPhases(splitIntoPhases(text, items)), text, items, later);
  const tasks = [...(progress.tasks ?? [])];
  while (tasks.length < phases.length) {
    tasks.push(await planPhase(request, checklist, phases, tasks.length));
    note({ checklist, tasks: [...tasks] });
  }
  return { tasks, checklist: { origin: checklist.origin } };
}

async function planPhase(
  { text, budget, generate }: PlainRequirement,
  checklist: BuiltChecklist,
  phases: readonly Phase[],
  at: number,
): Promise<PlainTask> {
  const { title = '', goal = '', itemIds = [] } = phases[at] ?? {};
  const isPhase = phases.length > 1;
  const own = new Set(itemIds);
  const demands = checklist.items.filter(({ id }) => own.has(id));
  const requirement = phaseSource(text, demands, budget);
  const place = { number: at + 1, total: phases.length, items: demands };
  const generated = await generate({
    requirement,
    items: demands,
    ...(demands.length > 0 && { requirementsBrief: isPhase ? phaseRules(place) : checklistBrief(demands) }),
    ...(isPhase && { skipLibrary: true }),
  });
  const { items = demands, uncovered = [], checked = false } = generated.coverage ?? {};
  const name = title || generated.workflow.name;
  const request = phaseSource(text, demands, Math.min(budget, BRIEF_CHARS));
  return {
    gen: withoutCoverage(generated),
    items: isPhase ? items.map((item) => ({ ...item, phase: name })) : items,
    uncovered: checked ? uncovered : [],
    omittedSections: [...(at === 0 ? checklist.omittedSections : []), ...omittedFrom(text, demands, budget)],
    ...(isPhase && {
      phase: { title: name, brief: phaseTaskBrief({ ...place, title: name, goal, request }) },
    }),
  };
}

/** The model sees the rest of the request too, and would plan all of it. */
const phaseRules = ({ number, total, items }: { number: number; total: number; items: readonly RequirementItem[] }) =>
  [
    `The request is carried out in ${total} phases, each with a workflow of its own. Plan only phase ${number}: what is listed below, within the limits that the request sets for all of its work. The results of earlier phases are there by then.`,
    checklistBrief(items, t('本阶段负责的需求（共 {p0} 条）：', { p0: items.length })),
  ].join('\n');

/** The items hold what it found. */
function withoutCoverage({ coverage: _, ...generated }: GeneratedWorkflow): PlainTask['gen'] {
  return generated;
}
