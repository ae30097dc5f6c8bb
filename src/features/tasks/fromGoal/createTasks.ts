// Makes tasks of a goal: one, or a chain of them when the goal demands much, each with its steps, its employees, its chat and
// its checklist. Nothing is made before all of them are planned. Whoever stops the planning gets none.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { CreatedTask, RequirementsSummary, TasksFromGoal } from '../../../bridge/requests/taskCommands.ts';
import { readAttachmentTexts } from '../../../core/models/calls/attachments.ts';
import { humanizeReplyError } from '../../../core/models/calls/replyErrors.ts';
import { taskNameOf } from '../../workflow/generation/generate.ts';
import { type GenerationRun, runGenerationWithInterject } from '../../workflow/generation/interjection.ts';
import { buildChainRecords } from '../../workflow/plans/chain.ts';
import { goalWithSupplements } from '../../workflow/requirements/supplementedGoal.ts';
import { createWorkspaceTaskWithConversation, type TaskCreationNeeds, usualDepartment } from '../commands/create.ts';
import { genId } from '../store/task.ts';
import type { TaskStore } from '../store/taskStore.ts';
import { departmentIn } from '../store/tree.ts';
import { type NewRequirements, type PersistingNeeds, persistRequirements } from './persist.ts';
import { planCacheAt } from './planCache.ts';
import { type GoalToPlan, type PlannedTask, type PlannedTasks, type PlanningNeeds, planGoal } from './roads.ts';

export interface GoalNeeds extends TaskCreationNeeds, PersistingNeeds, PlanningNeeds {
  readonly tasks: TaskCreationNeeds['tasks'] &
    PersistingNeeds['tasks'] &
    Pick<TaskStore, 'findTaskLocation' | 'setTaskChain'>;
  readonly log: TaskCreationNeeds['log'] & PersistingNeeds['log'];
  /** How many employees may work on one task. */
  readonly seatCap: () => number;
}

export interface TaskGoal extends Pick<GoalToPlan, 'goal' | 'generationId' | 'regenerate'> {
  /** What was added to it before. */
  readonly additions: readonly string[];
  /** Without one that is there, they join the first one. */
  readonly departmentId: string;
}

/** Hears how far the work has come. */
export interface GoalWatcher
  extends Pick<GoalToPlan, 'onSteps' | 'onRequirements'>,
    Pick<GenerationRun<unknown>, 'onRestart'> {
  /** For people. Then nothing was made. */
  readonly onFailure: (reason: string) => void;
  readonly onCancel: () => void;
}

export async function createTaskFromGoal(
  needs: GoalNeeds,
  request: TaskGoal,
  watcher: GoalWatcher,
): Promise<TasksFromGoal> {
  const { goal, additions, generationId, departmentId } = request;
  const at = planCacheAt(needs.scope);
  let heard = 0;
  const outcome = await runGenerationWithInterject({
    generationId,
    goal,
    supplements: additions,
    run: (merged, registerAbort, supplements) => {
      heard = supplements.length;
      const department = departmentIn(needs.tasks.listWorkspaces(), departmentId)?.department.description ?? '';
      const said = { merged, registerAbort, supplements };
      return planGoal(needs, { ...request, ...watcher, ...said, quota: needs.seatCap(), department, at });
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
  return createPlanned(needs, { ...result, tasks }, { ...request, additions: supplements });
}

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

async function createPlanned(
  needs: GoalNeeds,
  planned: PlannedTasks,
  { goal, additions, departmentId: wanted }: TaskGoal,
): Promise<TasksFromGoal> {
  const { tasks, isRepeated = false } = planned;
  // Asked anew: while the tasks were planned, people may have deleted it.
  const { workspaceId, departmentId } =
    departmentIn(needs.tasks.listWorkspaces(), wanted) ?? usualDepartment(needs.tasks);
  const created: CreatedTask[] = [];
  for (const [at, task] of tasks.entries()) {
    const name = nameOf(tasks, at);
    const workflowDef = { ...task.workflow, name, description: task.goal };
    const { members } = task;
    const place = { workspaceId, departmentId };
    created.push(await createWorkspaceTaskWithConversation(needs, { ...place, name, members, workflowDef }));
  }
  // From here on somebody may delete one of them.
  const find = (id = '') => needs.tasks.findTaskLocation(id);
  const ids = created.map(({ id }) => id);
  chain(needs, ids, planned, taskNameOf(goal));
  const attachments = await readAttachmentTexts([goal, ...additions].join('\n'));
  for (const [at, { requirements }] of tasks.entries()) {
    const location = find(ids[at]);
    if (requirements && location) await persistRequirements(needs, location, requirements, attachments);
  }
  return {
    tasks: created.map((task) => ({ ...task, ...find(task.id)?.task })),
    requirementsSummary: summaryOf(tasks.flatMap(({ requirements }) => requirements ?? [])),
    isRepeated,
  };
}

/** Tasks of one goal can be told apart, also where a list cuts their names. */
function nameOf(tasks: readonly PlannedTask[], at: number): string {
  const name = tasks[at]?.name ?? '';
  const isShared = tasks.some((other, place) => place !== at && other.name === name);
  return isShared ? t('{at}/{total} {name}', { name, at: at + 1, total: tasks.length }) : name;
}

/** The first one is started by hand. */
function chain({ tasks }: GoalNeeds, taskIds: readonly string[], planned: PlannedTasks, title: string): void {
  const { prereqs = taskIds.map((_, at) => (at > 0 ? [at - 1] : [])), jobs = [] } = planned;
  if (taskIds.length + jobs.length < 2) return;
  const id = genId('chain');
  const records = buildChainRecords({ id, title, taskIds, prereqs, jobs, manualFirst: true, now: Date.now() });
  for (const [at, place] of records.tasks.entries()) {
    const taskId = taskIds[at] ?? '';
    if (tasks.findTaskLocation(taskId)) tasks.setTaskChain(taskId, place, records.cron);
  }
}

/** What holds for several tasks counts once. */
const summaryOf = (all: readonly NewRequirements[]): RequirementsSummary => ({
  itemCount: new Set(all.flatMap(({ items }) => items.map(({ id, text }) => `${id} ${text}`))).size,
  uncovered: all.reduce((sum, { uncovered }) => sum + uncovered.length, 0),
  omittedSections: all.reduce((sum, { omittedSections }) => sum + omittedSections.length, 0),
});
