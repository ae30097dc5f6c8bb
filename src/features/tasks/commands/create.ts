// Makes tasks, each together with its group chat.

import { t } from '../../../base/texts/translate.ts';
import type { CreatedTask } from '../../../bridge/requests/taskCommands.ts';
import { assertExpertWorkflowSource, type WorkflowTemplate } from '../../workflow/own/provenance.ts';
import type { TaskOrigin, WorkflowDefinition, WorkspaceTask } from '../store/task.ts';
import type { TaskStore } from '../store/taskStore.ts';
import { ensureTaskChat, type TaskChatNeeds } from './taskChat.ts';

/**
 * Extends what the chat step needs, so a single needs object can go from either creator through
 * withChat to ensureTaskChat unchanged.
 */
export interface TaskCreationNeeds extends TaskChatNeeds {
  readonly tasks: TaskChatNeeds['tasks'] &
    Pick<
      TaskStore,
      'createDepartment' | 'createTask' | 'createTaskFromTemplate' | 'createWorkspace' | 'listWorkspaces' | 'taskAt'
    >;
  /** Absent as long as there are none. */
  readonly workflowTemplates?: (() => readonly WorkflowTemplate[]) | undefined;
}

export interface DepartmentPlace {
  readonly workspaceId: string;
  readonly departmentId: string;
}

export interface NewWorkspaceTask extends DepartmentPlace {
  readonly name: string;
  readonly description?: string | undefined;
  readonly members?: readonly string[] | undefined;
  /** Absent: the steps aren't known yet. */
  readonly workflowDef?: Readonly<WorkflowDefinition> | undefined;
  readonly origin?: TaskOrigin | undefined;
}

/** Where a task goes when nobody has said it. A new account has no place yet: it is made. */
export function usualDepartment(
  tasks: Pick<TaskStore, 'createDepartment' | 'createWorkspace' | 'listWorkspaces'>,
): DepartmentPlace {
  // The default runs only when the list is empty, so an account that has a workspace gets its
  // first one and nothing is made.
  const [workspace = tasks.createWorkspace(t('我的工作区'))] = tasks.listWorkspaces();
  // Works the same way one level down. With no workspace at all, line by line: one is made, its
  // departments are read, and a department is made if that list is empty too.
  const [department = tasks.createDepartment(workspace.id, t('AI 团队'))] = workspace.departments;
  return { workspaceId: workspace.id, departmentId: department.id };
}

/**
 * The order matters: the source check comes before the task is stored, so a failed check leaves no
 * task behind, and the chat comes last because it is given the stored task.
 */
export async function createWorkspaceTaskWithConversation(
  needs: TaskCreationNeeds,
  { workspaceId, departmentId, name, description = '', members = [], workflowDef, origin }: NewWorkspaceTask,
): Promise<CreatedTask> {
  const { tasks, workflowTemplates, log } = needs;
  // Either the task's origin or the workflow's own origin can mark it as an expert team's, so both
  // kinds are gathered and one match is enough.
  const kinds = [origin?.kind, workflowDef?.origin?.kind];
  if (workflowDef && kinds.includes('expert-team')) {
    // The kind is set on a copy, so a workflow marked only through the task's origin is checked as
    // an expert team's too. What gets stored below is still the definition as it was passed in.
    const input = { ...workflowDef, origin: { ...workflowDef.origin, kind: 'expert-team' } };
    assertExpertWorkflowSource({ input, templates: workflowTemplates?.() ?? [] });
  }
  // The conditional spreads leave a key out altogether when there is no value, instead of passing
  // it as undefined.
  const { id: taskId } = tasks.createTask(workspaceId, departmentId, name, {
    ...{ description, members },
    ...(workflowDef && { workflowDef }),
    ...(origin && { origin }),
  });
  const message = workflowDef ? '任务已按业务工作流创建' : '任务已创建（占位空流程，待生成）';
  log.info('workspace', message, { taskId, nodes: workflowDef?.nodes.length });
  return withChat(needs, { workspaceId, departmentId }, taskId);
}

export async function createTaskFromTemplate(
  needs: TaskCreationNeeds,
  { workspaceId, departmentId }: DepartmentPlace,
  name: string,
  templateId: string,
): Promise<CreatedTask> {
  const { tasks, log } = needs;
  const task = tasks.createTaskFromTemplate(workspaceId, departmentId, name, templateId);
  // Counted on the task the store returned, since the caller gave only a template id.
  const counts = { nodes: task.workflowDef?.nodes.length, members: task.members.length };
  log.info('workspace', '任务已基于模板创建', { taskId: task.id, templateId, ...counts });
  return withChat(needs, { workspaceId, departmentId }, task.id);
}

/**
 * The task is read twice on purpose: once to hand it to ensureTaskChat, and again afterwards so
 * that the answer carries whatever the store holds by then. The run count is a plain 0 because the
 * task has only just been made.
 */
async function withChat(needs: TaskCreationNeeds, place: DepartmentPlace, taskId: string): Promise<CreatedTask> {
  const find = (): WorkspaceTask => needs.tasks.taskAt(place.workspaceId, place.departmentId, taskId);
  const conversationId = await ensureTaskChat(needs, { ...place, task: find() });
  return { ...find(), runCount: 0, conversationId };
}
