// What pages ask of a task's run settings.

import { text } from '../../../base/loose.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { TaskSettings } from '../../../bridge/requests/taskSettings.ts';
import type { TaskRunControl } from '../runs/runControl.ts';
import type { SpentInAll } from '../spending/cap.ts';
import { resolveTaskSpendLimit, taskSpendLimitOrvel } from '../spending/taskLimit.ts';
import type { TaskLocation } from '../store/task.ts';
import { missingTask, type TaskStore } from '../store/taskStore.ts';
import { tasksIn } from '../store/tree.ts';
import { type RunSettingsNeeds, syncTaskConnectorsToConversation, validateTaskRunSettings } from './settings.ts';

export interface TaskSettingsNeeds extends RunSettingsNeeds {
  readonly tasks: Pick<TaskStore, 'findTaskLocation' | 'listWorkspaces' | 'setTaskRunSettings' | 'setTaskSpendLimit'>;
  /** Absent as long as nothing can run. */
  readonly runs?: Pick<TaskRunControl, 'changeSpendLimit' | 'getActiveRunIdForTask'> | undefined;
  /**
   * Called each time the totals of a run are wanted, not once at registration.
   */
  readonly runTraces: () => { load(runId: string): Promise<{ readonly totals: SpentInAll } | undefined> };
}

/**
 * Both handlers answer through settingsOf, so a page that changes something gets the settings as
 * they stand afterwards, in the same shape as when it asks.
 */
export function registerTaskSettingsHandlers({ handle }: Registrar, needs: TaskSettingsNeeds): void {
  const { runs, tasks } = needs;
  const locate = (taskId: unknown) => tasks.findTaskLocation(text(taskId)) ?? missingTask();

  handle('WORKSPACE_TASK_SETTINGS_GET', ({ taskId }) => settingsOf(needs, locate(taskId)));
  handle('WORKSPACE_TASK_SETTINGS_SET', async ({ taskId, ...chosen }) => {
    // Runs before anything is stored: a folder or connector that is refused leaves the spend limit
    // unchanged too.
    const patch = await validateTaskRunSettings(needs, chosen, locate(taskId).task.connectorIds);
    // It may have been moved or deleted while the choice was checked.
    const { workspaceId, departmentId, task } = locate(taskId);
    // The limit isn't part of the patch. It is set for this task alone, and a run that is under
    // way is told at once.
    if (chosen.spendLimitOrvel !== undefined) {
      const limit = taskSpendLimitOrvel(chosen.spendLimitOrvel);
      tasks.setTaskSpendLimit(workspaceId, departmentId, task.id, limit);
      const runId = runs?.getActiveRunIdForTask(task.id);
      if (runId) runs?.changeSpendLimit(runId, limit);
    }
    if (Object.keys(patch).length > 0) tasks.setTaskRunSettings(workspaceId, departmentId, task.id, patch);
    if (patch.connectorIds) {
      const { chain } = task;
      // Listed after the store has changed, because the sync copies the connectors of the task
      // that it is given. Comparing ids covers a task without a chain. Null as the choice doesn't
      // get here, but an empty list does.
      const sameChoice = [...tasksIn(tasks.listWorkspaces())]
        .map((location) => location.task)
        .filter((one) => one.id === task.id || (chain && one.chain?.id === chain.id));
      for (const one of sameChoice) await syncTaskConnectorsToConversation(needs, one);
    }
    return settingsOf(needs, locate(taskId));
  });
}

async function settingsOf(
  { tasks, runTraces }: Pick<TaskSettingsNeeds, 'tasks' | 'runTraces'>,
  { workspaceId, departmentId, task }: TaskLocation,
): Promise<TaskSettings> {
  const { id, outputFolderId = null, connectorIds = null } = task;
  // Reads the store anew on each call, since a limit may be chosen while the run's totals are
  // loading. If 500 is chosen during a conversion that yields 400, the 400 isn't stored and the
  // answer is 500.
  const chosenMeanwhile = () => tasks.findTaskLocation(id)?.task.spendLimitOrvel;
  const limit = await resolveTaskSpendLimit(
    task,
    async (runId) => (await runTraces().load(runId))?.totals,
    (converted) => {
      if (chosenMeanwhile() === undefined) tasks.setTaskSpendLimit(workspaceId, departmentId, id, converted);
    },
  );
  return { outputFolderId, connectorIds, spendLimitOrvel: chosenMeanwhile() ?? limit };
}
