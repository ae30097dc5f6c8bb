// The folder into which a task delivers, when somebody chose one, and what a run has put there.

import { mkdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { t } from '../../../base/texts/translate.ts';
import type { WorkFolderStore } from '../../work-folders/workFolderStore.ts';
import type { WorkspaceTask } from '../store/task.ts';
import { freshFilesIn } from './freshFiles.ts';

type WorkFolders = Pick<WorkFolderStore, 'get'>;

/** A program may still be writing when the run has ended. */
const LATE_FILES_MS = 60_000;

export async function taskOutputDirectory(
  workFolders: WorkFolders,
  { outputFolderId }: Pick<WorkspaceTask, 'outputFolderId'>,
): Promise<string | undefined> {
  if (!outputFolderId) return undefined;
  const folder = await workFolders.get(outputFolderId);
  if (!folder) {
    throw new CodedError(
      'OUTPUT_FOLDER_NOT_FOUND',
      t('这个任务选的产出文件夹已经不在了，请在任务里重新选择产出文件夹'),
    );
  }
  // Whoever writes there tells what is wrong.
  await mkdir(folder.path, { recursive: true }).catch(() => {});
  return folder.path;
}

/** Absolute paths. Nothing where the folder is gone. */
export async function runOutputFolderFiles(
  workFolders: WorkFolders,
  task: Pick<WorkspaceTask, 'outputFolderId' | 'runs'>,
  runId: string,
): Promise<string[]> {
  const run = task.runs.find((one) => one.runId === runId);
  const folder = run && (await taskOutputDirectory(workFolders, task).catch(() => undefined));
  if (!folder) return [];
  const paths = (await freshFilesIn(folder, run.startedAt)).map((path) => join(folder, path));
  const { finishedAt } = run;
  if (finishedAt === undefined) return paths;
  const writtenAt = await Promise.all(paths.map(async (path) => (await stat(path).catch(() => undefined))?.mtimeMs));
  return paths.filter((_, at) => (writtenAt[at] ?? Number.POSITIVE_INFINITY) <= finishedAt + LATE_FILES_MS);
}
