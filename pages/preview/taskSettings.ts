// The run settings of the scripted main process: each task keeps what somebody chooses.

import type { TaskSettings } from '../../src/bridge/requests/taskSettings.ts';

export function scriptedTaskSettings() {
  const settings = new Map<string, TaskSettings>();
  const usual: TaskSettings = { outputFolderId: null, connectorIds: null, spendLimitOrvel: 2000 };
  const settingsOf = (taskId: string) => settings.get(taskId) ?? usual;
  return {
    workspaceTaskSettingsGet: async (taskId: string) => settingsOf(taskId),
    workspaceTaskSettingsSet: async ({ taskId, ...chosen }: { readonly taskId: string } & Partial<TaskSettings>) => {
      const changed = { ...settingsOf(taskId), ...chosen };
      settings.set(taskId, changed);
      return changed;
    },
  };
}
