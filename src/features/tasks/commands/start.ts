// Starts a task's workflow, from its beginning or from a step of an earlier run.

import { CodedError } from '../../../base/codedError.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import type { StartedRun } from '../../../bridge/requests/taskCommands.ts';
import { nameOf } from '../../workflow/document/definition.ts';
import { goalWithSupplements } from '../../workflow/requirements/supplementedGoal.ts';
import type { StartTaskRunRequest, TaskRunControl } from '../runs/runControl.ts';
import { runRootTrigger } from '../runs/runRecord.ts';
import type { TaskRuns } from '../runs/taskRuns.ts';
import type { TaskStore } from '../store/taskStore.ts';

/**
 * Measured after trimming, and inclusive: a change of exactly this length is still accepted.
 */
const LONGEST_CHANGE = 100_000;

export interface RunStartNeeds {
  readonly tasks: Pick<TaskStore, 'findTaskLocation' | 'taskAt'>;
  readonly taskRuns: Pick<TaskRuns, 'findTaskRun'>;
  readonly runs: TaskRunControl;
  readonly log: Pick<Log, 'info'>;
}

/** The first run is about the task's goal, whatever somebody adds to it. */
export async function startTask(needs: RunStartNeeds, request: StartTaskRunRequest): Promise<StartedRun> {
  const { runs } = needs;
  const { workspaceId, departmentId, taskId, triggerMessage } = request;
  const task = needs.tasks.taskAt(workspaceId, departmentId, taskId);
  const goal = task.workflowDef?.description?.trim() ?? '';
  const typed = triggerMessage.trim();
  // The goal is added only on the first run, when both texts exist and the typed one doesn't
  // already contain it. With the goal "Write a report" and "in French" typed, both are sent; if
  // the typed text repeats the goal, or the task has run before, it goes out as typed.
  const addsToGoal = goal && typed && task.runs.length === 0 && !typed.includes(goal);
  const trigger = addsToGoal ? goalWithSupplements(goal, [typed]) : triggerMessage;
  // The trigger comes after the spread so that it replaces the message in the request.
  const started = await runs.startTaskRun({ ...request, triggerMessage: trigger });
  needs.log.info('workspace', '任务 run 已启动', { taskId, runId: started.runId });
  return started;
}

export interface RerunRequest extends Pick<StartTaskRunRequest, 'workspaceId' | 'departmentId' | 'taskId'> {
  /** Whose results count. */
  readonly runId: string;
  /** Where it begins. */
  readonly nodeId: string;
  /** What is to change. */
  readonly message?: string;
  readonly autoResumes?: number;
}

/**
 * All checks are made before a run starts. Then there are two ways on: a new run from the
 * beginning, when a change is wanted but the source has no results to build on, or a run that
 * begins at the step and reuses the source.
 */
export async function rerunTaskFromNode(needs: RunStartNeeds, request: RerunRequest): Promise<StartedRun> {
  const { tasks, taskRuns, runs, log } = needs;
  const { workspaceId, departmentId, taskId, runId, nodeId, autoResumes } = request;
  const found = tasks.findTaskLocation(taskId);
  // The task is found by its id alone, so its place is compared with the one asked for. A task
  // that has moved elsewhere is treated as not found.
  const task = found?.workspaceId === workspaceId && found.departmentId === departmentId ? found.task : undefined;
  if (!task?.workflowDef) throw new CodedError('TASK_WITHOUT_WORKFLOW', t('任务不存在或还没有工作流'));
  // Looked up in the workflow as it is now, not as it was in the source run, so a step removed
  // since then is refused.
  const node = task.workflowDef.nodes.find(({ id }) => id === nodeId);
  if (!node) throw new CodedError('NODE_NOT_FOUND', t('找不到节点 {p0}，工作流可能已被改动', { p0: nodeId }));
  const source = taskRuns.findTaskRun(task, runId);
  if (!source) throw new CodedError('RUN_NOT_FOUND', t('找不到本任务的源运行记录'));
  const change = changeRequest(request.message);

  const succeeded = source.status === 'success';
  // The new instruction comes first and the source's root trigger after it, a blank line apart.
  // Empty parts are dropped, so a source without a trigger leaves no trailing gap.
  const triggerMessage = [beginning(nameOf(node), succeeded, change), runRootTrigger(source)]
    .filter(Boolean)
    .join('\n\n');
  const place = { workspaceId, departmentId, taskId };
  // The source is asked for reusable results only when there is a change. A plain rerun goes
  // straight on to the start from the step. The run started here has no rerunFrom, so no earlier
  // step is carried over.
  if (change && !(await runs.hasRerunSource(runId))) {
    const started = await runs.startTaskRun({ ...place, triggerMessage, said: change });
    log.info('workspace', '源运行没有可复用的节点结果，修改要求按新运行开始', { taskId, runId: started.runId });
    return started;
  }
  // An interrupted run is continued only if it didn't succeed and nothing is to change. A failed
  // source with a change, or a successful one, begins at the step without that flag. A count of 0
  // automatic resumes is still passed on, since only undefined is left out.
  const started = await runs.startTaskRun({
    ...place,
    triggerMessage,
    said: change,
    rerunFrom: { runId, nodeId, ...(!change && !succeeded && { continueInterrupted: true }) },
    ...(autoResumes !== undefined && { autoResumes }),
  });
  log.info('workspace', '从节点重跑任务工作流', { taskId, sourceRunId: runId, nodeId, runId: started.runId });
  return started;
}

/**
 * Absent and blank differ: no message means a plain rerun, while a message that is blank, too long
 * or not a string is refused, so a lost change can't pass for a rerun without one.
 */
function changeRequest(message: unknown): string | undefined {
  if (message === undefined) return undefined;
  const change = typeof message === 'string' ? message.trim() : '';
  if (change && change.length <= LONGEST_CHANGE) return change;
  throw new CodedError('INVALID_CHANGE_REQUEST', t('修改要求不能为空或过长'));
}

/**
 * An unfinished source always gets the text about continuing, with the change on the next line if
 * there is one. A finished source gets the plain rerun text, or, with a change, the limits on what
 * may be touched followed by the request.
 */
function beginning(p0: string, succeeded: boolean, change: string | undefined): string {
  if (!succeeded) return [t('从「{p0}」继续，保留已完成的步骤和分片', { p0 }), change].filter(Boolean).join('\n');
  if (!change) return t('从「{p0}」重跑，前面步骤沿用上次运行的结果', { p0 });
  const bounds = t(
    '修改上次交付的本地成果，只处理本次要求涉及的记录、字段和统计，复用其它结果。未经本次明确授权，不要重复发布、发送或提交。',
  );
  return `${bounds}\n${t('本次要求：{message}', { message: change })}`;
}
