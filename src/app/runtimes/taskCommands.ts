// What people do with tasks. Deleting one takes along all that belongs to it.

import { messageOf } from '../../base/errors/messageOf.ts';
import { createWorkspaceTaskWithConversation, usualDepartment } from '../../features/tasks/commands/create.ts';
import { registerWorkspaceHandlers, type WorkspaceHandlersNeeds } from '../../features/tasks/commands/register.ts';
import { deleteTasksWithCascade, endBegunDeletions } from '../../features/tasks/deletion/cascade.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface TaskCommandNeeds extends RuntimeNeeds, Omit<WorkspaceHandlersNeeds, 'log' | 'scope'> {
  /** A chat that is deleted takes its task along. */
  readonly deleteTasksBy: (deleteTask: (taskId: string) => Promise<unknown>) => void;
  /** Several employees in one chat talk about a task. */
  readonly createGroupsBy: (createGroup: (name: string, members: readonly string[]) => Promise<string>) => void;
}

export function answerTaskCommands(needs: TaskCommandNeeds): void {
  const around = { ...needs, log: needs.desktop.log };
  registerWorkspaceHandlers(needs.handlers, around);
  needs.deleteTasksBy((taskId) => deleteTasksWithCascade(around, [taskId]));
  needs.createGroupsBy(async (name, members) => {
    const task = await createWorkspaceTaskWithConversation(around, { ...usualDepartment(needs.tasks), name, members });
    return task.conversationId;
  });
  endBegunDeletions(around).catch((error) =>
    around.log.warn('workspace', '上次没有删完的任务仍未删完', { error: messageOf(error) }),
  );
}
