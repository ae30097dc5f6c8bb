// The checklist of a run. It is frozen when the run starts, so that edits meanwhile don't change what the run is judged by. A
// task without one gets it in the background: the run never waits for it, and works without it if need be.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { record } from '../../../base/loose.ts';
import type { RequirementChecklist, RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import {
  checklistOfTask,
  createChecklist,
  freezeChecklist,
  isChecklistLocked,
  type StoredChecklist,
} from '../../tasks/requirements/files.ts';
import { keepChecklistRef, type TaskRequirementNeeds } from '../../tasks/requirements/taskRequirements.ts';
import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import type { AskModel } from '../../workflow/requirements/askModel.ts';
import { applyCoverage, checkCoverage } from '../../workflow/requirements/coverage.ts';
import { buildRequirementChecklist } from '../../workflow/requirements/extract.ts';

export interface RunRequirementsNeeds {
  readonly taskId: string;
  readonly tasks: TaskRequirementNeeds['tasks'];
  /** Where the task's requirements lie; absent when its work folder is away. */
  readonly root?: string | undefined;
  /** As first given, with its later additions. */
  readonly rootGoal: string;
  readonly workflow: WorkflowDefinition;
  readonly llm?: AskModel | undefined;
  readonly planItems?: PlanItems | undefined;
  /** Called once it is clear which version the run works by. */
  readonly onFrozen: (version: number) => void;
  readonly log: Log;
}

/** The demands of the written plan that the steps with these numbers were made from; nothing when the goal is no plan. */
export type PlanItems = (goal: string, stepNumbers: ReadonlySet<string>) => readonly RequirementItem[] | undefined;

export interface RunRequirements {
  /** Absent when the task had no checklist at the start. */
  readonly version?: number;
  readonly checklist: () => RequirementChecklist | undefined;
  /** Once nothing is made in the background any more. It never fails. */
  readonly settled: Promise<void>;
}

/** By task: runs that start at the same time share one. */
const underWay = new Map<string, Promise<RequirementChecklist | undefined>>();

export function prepareRunRequirements(needs: RunRequirementsNeeds): RunRequirements {
  const { taskId, tasks, root, llm, onFrozen, log } = needs;
  const task = tasks.findTaskLocation(taskId)?.task;
  const found = checklistOfTask(task);
  if (found && found.items.length > 0) {
    const checklist = frozen(needs, found);
    onFrozen(checklist.version);
    return { version: checklist.version, checklist: () => checklist, settled: Promise.resolve() };
  }
  const canMake = root !== undefined && llm && !isChecklistLocked(task?.requirementChecklistRef);
  if (!canMake) return { checklist: () => undefined, settled: Promise.resolve() };

  let made: RequirementChecklist | undefined;
  const making = underWay.get(taskId) ?? makeChecklist({ ...needs, root, llm });
  underWay.set(taskId, making);
  const settled = making
    .finally(() => underWay.delete(taskId))
    .then((checklist) => {
      if (!checklist) return;
      made = checklist;
      const { items, origin, version } = checklist;
      log.info('longTask', '旧任务首次运行：已补提炼需求清单', { taskId, count: items.length, origin });
      onFrozen(version);
    })
    .catch((error: unknown) => {
      const why = { taskId, error: messageOf(error) };
      log.warn('longTask', '旧任务补提炼需求清单失败（本次运行不注入需求条目，照旧跑）', why);
    });
  return { checklist: () => made, settled };
}

function frozen(needs: RunRequirementsNeeds, checklist: RequirementChecklist): RequirementChecklist {
  const { taskId, tasks, root, log } = needs;
  const location = tasks.findTaskLocation(taskId);
  if (checklist.frozenAt || root === undefined || !location) return checklist;
  try {
    const stored = freezeChecklist(root, checklist);
    keepChecklistRef(needs, location, stored);
    return stored.checklist;
  } catch (error) {
    const why = { taskId, error: messageOf(error) };
    log.warn('longTask', '需求清单冻结失败（照常开跑，本次运行仍用这份清单）', why);
    return checklist;
  }
}

async function makeChecklist(
  needs: RunRequirementsNeeds & { readonly root: string; readonly llm: AskModel },
): Promise<RequirementChecklist | undefined> {
  const { taskId, tasks, root, rootGoal, workflow, llm, planItems } = needs;
  const legacy = await legacyItems(rootGoal, workflow, llm, planItems);
  const location = tasks.findTaskLocation(taskId);
  if (!legacy || !location) return undefined;
  // Somebody may have written one meanwhile.
  const written = checklistOfTask(location.task);
  if (written && written.items.length > 0) return frozen(needs, written);
  const isPlanned = legacy.items.every(({ source }) => source.length > 0 && source.every(({ doc }) => doc === 'plan'));
  const stored: StoredChecklist = createChecklist(root, {
    ...legacy,
    taskId,
    sourceText: rootGoal,
    origin: isPlanned ? 'plan' : 'legacy',
    frozenAt: Date.now(),
    version: (location.task.requirementChecklistRef?.version ?? 0) + 1,
  });
  keepChecklistRef(needs, location, stored);
  return stored.checklist;
}

/** What a goal demands, with the steps that see to it. Nothing when that can't be told. */
export async function legacyItems(
  rootGoal: string,
  workflow: WorkflowDefinition,
  llm?: AskModel,
  planItems?: PlanItems,
): Promise<Pick<RequirementChecklist, 'items' | 'uncovered' | 'omittedSections'> | undefined> {
  const stepNumbers = new Set(workflow.nodes.flatMap(({ config }) => planStepOf(config?.plan)));
  const planned = stepNumbers.size > 0 ? planItems?.(rootGoal, stepNumbers) : undefined;
  if (planned && planned.length > 0) return { items: planned };
  if (!llm || rootGoal.trim() === '') return undefined;
  const { items, omittedSections } = await buildRequirementChecklist(rootGoal, { llm });
  if (items.length === 0) return undefined;
  const coverage = await checkCoverage(items, workflow, llm);
  return { items: applyCoverage(items, coverage), uncovered: coverage.uncovered, omittedSections };
}

function planStepOf(plan: unknown): string[] {
  const { ref } = record(plan);
  return typeof ref === 'string' ? [ref] : [];
}
