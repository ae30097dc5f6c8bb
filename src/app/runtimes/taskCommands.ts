// What people do with tasks. Deleting one takes along all that belongs to it.

import { registerWorkspaceHandlers, type WorkspaceHandlersNeeds } from '../../features/tasks/commands/register.ts';
import { deleteTasksWithCascade } from '../../features/tasks/deletion/cascade.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface TaskCommandNeeds extends RuntimeNeeds, Omit<WorkspaceHandlersNeeds, 'log' | 'scope'> {
  /** A chat that is deleted takes its task along. */
  readonly deleteTasksBy: (deleteTask: (taskId: string) => Promise<unknown>) => void;
}

export function answerTaskCommands(needs: TaskCommandNeeds): void {
  const around = { ...needs, log: needs.desktop.log };
  registerWorkspaceHandlers(needs.handlers, around);
  needs.deleteTasksBy((taskId) => deleteTasksWithCascade(around, [taskId]));
}
