// What stands around a run: the task's steps and its chat are put right before, its result is judged after. None of it keeps a
// run from starting, or changes how it ended.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import type { Conversation } from '../conversations/conversation.ts';
import type { ConversationStore } from '../conversations/conversationStore.ts';
import type { TaskRunStatus } from '../tasks/runs/runRecord.ts';
import type { TaskLocation, WorkspaceTask } from '../tasks/store/task.ts';
import type { TaskStore } from '../tasks/store/taskStore.ts';
import { isDynamicWorkflowTask } from '../tasks/superTasks.ts';
import type { WorkflowDefinition } from '../workflow/document/definition.ts';

type WithLog = { readonly log: Pick<Log, 'info' | 'warn'> };

export interface DriftNeeds extends WithLog {
  readonly tasks: Pick<TaskStore, 'setTaskWorkflow'>;
  /** Gives the steps of the process as it is now, when it has changed since the task was made. Absent without a library. */
  readonly reinstantiateIfDrifted?:
    | ((
        workflow: Readonly<WorkflowDefinition>,
        context: { readonly department: string },
      ) => Promise<{ readonly workflow: WorkflowDefinition; readonly members: readonly string[] } | undefined>)
    | undefined;
}

/** Gives the task as it is to run. */
export async function reinstantiateDriftedTask(
  { log, reinstantiateIfDrifted, tasks }: DriftNeeds,
  { departmentId, task, workspaceId }: TaskLocation,
  department: string,
): Promise<WorkspaceTask> {
  if (!task.workflowDef || !reinstantiateIfDrifted) return task;
  try {
    const current = await reinstantiateIfDrifted(task.workflowDef, { department });
    if (!current) return task;
    return tasks.setTaskWorkflow(workspaceId, departmentId, task.id, current.workflow, current.members);
  } catch (error) {
    const about = { taskId: task.id, error: messageOf(error) };
    log.warn('runOrchestrator', '按流程新版本重新实例化失败，继续用原来的工作流', about);
    return task;
  }
}

export function logRunEngine({ log }: WithLog, taskId: string, engineId: string | undefined): void {
  log.info('runOrchestrator', '任务 run 启动 — 使用引擎', { taskId, engineId: engineId ?? 'unknown' });
}

export interface TaskConversationNeeds extends WithLog {
  readonly conversations: Pick<ConversationStore, 'create' | 'findByTaskId' | 'upsert'>;
}

/** The id of the task's chat, which shows what is said in the run; empty when there is none and none can be made. */
export async function ensureTaskConversation(
  { conversations, log }: TaskConversationNeeds,
  task: WorkspaceTask,
  groupSessionId: string,
  triggerMessage: string,
): Promise<string> {
  const { id: taskId, members, name, origin, workFolderId } = task;
  const isDynamic = isDynamicWorkflowTask(task);
  let id = '';
  try {
    const known = await conversations.findByTaskId(taskId);
    if (known) {
      id = known.id;
      const wanted = inLine(known, isDynamic ? null : workFolderId, groupSessionId);
      const differs = wanted.sessionRef !== known.sessionRef || wanted.workFolderId !== known.workFolderId;
      if (differs) await conversations.upsert(wanted);
      return id;
    }
    const created = await conversations.create({
      ...{ kind: 'task', members, title: name, taskId, initialMessage: triggerMessage },
      ...(origin?.route && { navigateTo: origin.route }),
      // The folder that is in use would be taken otherwise.
      ...(isDynamic ? { workFolderId: null } : workFolderId && { workFolderId }),
    });
    id = created.id;
    await conversations.upsert({ ...created, sessionRef: groupSessionId });
    log.info('runOrchestrator', '任务补建对应群聊对话（1:1）', { taskId, conversationId: id, groupSessionId });
  } catch (error) {
    const message = 'task↔conversation 守恒建立失败（不阻塞 run）';
    log.warn('runOrchestrator', message, { taskId, error: messageOf(error) });
  }
  return id;
}

/** `workFolderId`: null takes the chat's away, undefined leaves it. */
function inLine(chat: Conversation, workFolderId: string | null | undefined, sessionRef: string): Conversation {
  const { workFolderId: current, ...others } = chat;
  const folder = workFolderId === undefined ? current : workFolderId;
  return { ...others, sessionRef, ...(folder && { workFolderId: folder }) };
}

export interface AfterRunNeeds extends WithLog {
  /** The project manager sums up what a group has done. */
  readonly projectManager?: { eventTriggered(taskId: string, reason: string): Promise<void> } | undefined;
}

/** Returns at once. */
export function judgeAndSummarizeRun(
  needs: AfterRunNeeds,
  status: TaskRunStatus,
  runId: string,
  taskId: string,
  judgeRun: (runId: string) => Promise<void>,
): void {
  if (status === 'success' || status === 'failed') void afterRun(needs, status, runId, taskId, judgeRun);
}

async function afterRun(
  { log, projectManager }: AfterRunNeeds,
  status: 'success' | 'failed',
  runId: string,
  taskId: string,
  judgeRun: (runId: string) => Promise<void>,
): Promise<void> {
  try {
    if (status === 'success') await judgeRun(runId);
  } catch (error) {
    log.warn('runOrchestrator', '三关判定失败（不影响运行结果）', { runId, error: messageOf(error) });
  }
  try {
    const reason = status === 'success' ? '工作流跑完，PM 收尾' : '工作流失败，PM 复盘';
    await projectManager?.eventTriggered(taskId, reason);
  } catch (error) {
    const message = 'PM 收尾 summarize 失败（不阻塞 finalize）';
    log.warn('runOrchestrator', message, { taskId, runId, error: messageOf(error) });
  }
}
