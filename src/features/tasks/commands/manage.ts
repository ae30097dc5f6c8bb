// What people change about a task that is there: its name, its place and its workflow.

import { CodedError } from '../../../base/codedError.ts';
import { isRecord, list } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { compileCheckWorkflow } from '../../workflow/document/compileCheck.ts';
import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import { formatCompileErrors } from '../../workflow/document/findings.ts';
import type { Recheck } from '../requirements/recheck.ts';
import { missingTask, type TaskStore } from '../store/taskStore.ts';
import { type MemberSyncNeeds, syncTaskConversationMembers } from './taskChat.ts';

export interface ManagingNeeds extends MemberSyncNeeds {
  readonly tasks: Pick<TaskStore, 'findTaskLocation' | 'moveTask' | 'renameTask' | 'setTaskWorkflow'>;
  /** Finds anew which step sees to which item of the checklist. */
  readonly recheckChecklist?: ((taskId: string, workflow: WorkflowDefinition) => Promise<Recheck>) | undefined;
}

/** Its chat follows, unless somebody gave that a name of its own. */
export async function renameTask({ tasks, conversations }: ManagingNeeds, taskId: string, name: string) {
  const { workspaceId, departmentId, task } = tasks.findTaskLocation(taskId) ?? missingTask();
  const renamed = tasks.renameTask(workspaceId, departmentId, taskId, name);
  const chat = await conversations.findByTaskId(taskId);
  if (chat?.title === task.name) await conversations.update(chat.id, { title: renamed.name });
  return { name: renamed.name };
}

/** Whoever drives a run knows the task by its place. */
export function moveTask({ tasks }: ManagingNeeds, taskId: string, departmentId: string) {
  const { task } = tasks.findTaskLocation(taskId) ?? missingTask();
  if (task.runs.some(({ status }) => status === 'running')) {
    throw new CodedError('TASK_RUNNING', t('任务正在执行，等它结束或停止后再移动'));
  }
  tasks.moveTask(taskId, departmentId);
  return { ok: true } as const;
}

export interface NewWorkflow {
  readonly workflowDef: unknown;
  readonly members: unknown;
  readonly clearRuns: boolean;
}

/** A workflow that couldn't run is refused, with all that is wrong. */
export async function setTaskWorkflow(needs: ManagingNeeds, taskId: string, wanted: NewWorkflow) {
  const { workspaceId, departmentId } = needs.tasks.findTaskLocation(taskId) ?? missingTask();
  const workflow = checkedWorkflow(wanted.workflowDef);
  const members = list(wanted.members).filter((member) => typeof member === 'string');
  const { clearRuns } = wanted;
  needs.tasks.setTaskWorkflow(workspaceId, departmentId, taskId, workflow, members, { clearRuns });
  await syncTaskConversationMembers(needs, taskId, members);
  return { checklist: (await needs.recheckChecklist?.(taskId, workflow)) ?? 'none' };
}

function checkedWorkflow(sent: unknown): WorkflowDefinition {
  if (!isRecord(sent) || typeof sent.id !== 'string' || !Array.isArray(sent.nodes)) {
    throw new CodedError('INVALID_WORKFLOW', t('工作流的内容不完整，没有保存'));
  }
  const workflow = sent as unknown as WorkflowDefinition;
  const { ok, errors } = compileCheckWorkflow(workflow);
  if (ok) return workflow;
  throw new CodedError('INVALID_WORKFLOW', formatCompileErrors(errors));
}
