// The folder below which a task's runs work. A folder that was chosen and is gone is never replaced by another one.

import { CodedError } from '../../../base/codedError.ts';
import { t } from '../../../base/texts/translate.ts';
import type { WorkFolderStore } from '../../work-folders/workFolderStore.ts';
import type { WorkspaceTask } from '../store/task.ts';
import { isDynamicWorkflowTask } from '../superTasks.ts';

/** Nothing where a task has none: then its runs work in the account's own folder. */
export async function resolveTaskWorkingRoot(
  workFolders: Pick<WorkFolderStore, 'get' | 'superTaskDirectory'>,
  task: WorkspaceTask,
): Promise<string | undefined> {
  if (isDynamicWorkflowTask(task)) return workFolders.superTaskDirectory();
  if (!task.workFolderId) return undefined;
  const folder = await workFolders.get(task.workFolderId);
  if (!folder) throw new CodedError('WORK_FOLDER_NOT_FOUND', t('任务工作空间已不存在，不能将成果写入其它目录'));
  return folder.path;
}
