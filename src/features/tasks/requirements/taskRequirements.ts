// What ties checklists to tasks: where their files lie, and which version counts.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import type { WorkFolderStore } from '../../work-folders/workFolderStore.ts';
import { resolveTaskWorkingRoot } from '../runFiles/workingRoot.ts';
import type { TaskLocation, WorkspaceTask } from '../store/task.ts';
import type { TaskStore } from '../store/taskStore.ts';
import { createChecklist, type NewChecklist, type StoredChecklist } from './files.ts';

export interface TaskRequirementNeeds {
  readonly tasks: Pick<TaskStore, 'findTaskLocation' | 'setTaskRequirementChecklistRef'>;
  readonly workFolders: Pick<WorkFolderStore, 'get' | 'superTaskDirectory'>;
  /** Where tasks without a folder work. */
  readonly defaultFolder: () => string;
  readonly log: Log;
}

/** Fails when the task's work folder is gone. Whoever deletes a task's data looks here too. */
export const requirementsRootForTask = async (
  { workFolders, defaultFolder }: Pick<TaskRequirementNeeds, 'workFolders' | 'defaultFolder'>,
  task: WorkspaceTask,
): Promise<string> => (await resolveTaskWorkingRoot(workFolders, task)) ?? defaultFolder();

/** From now on this version counts. */
export function keepChecklistRef(
  { tasks }: Pick<TaskRequirementNeeds, 'tasks'>,
  { workspaceId, departmentId, task }: TaskLocation,
  { ref }: Pick<StoredChecklist, 'ref'>,
): void {
  tasks.setTaskRequirementChecklistRef(workspaceId, departmentId, task.id, ref);
}

/** Nothing when it can't be saved: the task is there all the same, and its first run makes the checklist. */
export async function saveNewTaskRequirements(
  needs: TaskRequirementNeeds,
  location: TaskLocation,
  input: Omit<NewChecklist, 'taskId'>,
): Promise<StoredChecklist | undefined> {
  const { task } = location;
  try {
    const root = await requirementsRootForTask(needs, task);
    const saved = createChecklist(root, { ...input, taskId: task.id });
    keepChecklistRef(needs, location, saved);
    return saved;
  } catch (error) {
    const why = { taskId: task.id, error: messageOf(error) };
    needs.log.warn('longTask', '需求清单落盘失败（任务照常建好，首次运行时再补提炼）', why);
    return undefined;
  }
}
