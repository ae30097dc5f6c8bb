// What pages ask of a task's run settings.

import { text } from '../../../base/loose.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { TaskSettings } from '../../../bridge/requests/taskSettings.ts';
import type { WorkspaceTask } from '../store/task.ts';
import { missingTask, type TaskStore } from '../store/taskStore.ts';
import { tasksIn } from '../store/tree.ts';
import { type RunSettingsNeeds, syncTaskConnectorsToConversation, validateTaskRunSettings } from './settings.ts';

export interface TaskSettingsNeeds extends RunSettingsNeeds {
  readonly tasks: Pick<TaskStore, 'findTaskLocation' | 'listWorkspaces' | 'setTaskRunSettings'>;
}

export function registerTaskSettingsHandlers({ handle }: Registrar, needs: TaskSettingsNeeds): void {
  const { tasks } = needs;
  const locate = (taskId: unknown) => tasks.findTaskLocation(text(taskId)) ?? missingTask();

  handle('WORKSPACE_TASK_SETTINGS_GET', ({ taskId }) => settingsOf(locate(taskId).task));
  handle('WORKSPACE_TASK_SETTINGS_SET', async ({ taskId, ...chosen }) => {
    const patch = await validateTaskRunSettings(needs, chosen, locate(taskId).task.connectorIds);
    // It may have been moved or deleted while the choice was checked.
    const { workspaceId, departmentId, task } = locate(taskId);
    const changed = tasks.setTaskRunSettings(workspaceId, departmentId, task.id, patch);
    if (patch.connectorIds) {
      const { chain } = changed;
      const sameChoice = [...tasksIn(tasks.listWorkspaces())]
        .map((location) => location.task)
        .filter((one) => one.id === changed.id || (chain && one.chain?.id === chain.id));
      for (const one of sameChoice) await syncTaskConnectorsToConversation(needs, one);
    }
    return settingsOf(changed);
  });
}

const settingsOf = ({ outputFolderId, connectorIds }: WorkspaceTask): TaskSettings => ({
  outputFolderId: outputFolderId ?? null,
  connectorIds: connectorIds ?? null,
});
