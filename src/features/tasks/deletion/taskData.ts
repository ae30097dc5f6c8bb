// What a task leaves behind beside its record: transcripts of its group, what its runs keep, its requirements. Only what the
// application itself has written is deleted. What employees made for the user stays where it lies.

import { readdir, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { resolveWithinRoot } from '../../../base/files/insideRoot.ts';
import type { Log } from '../../../base/log/log.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { MemoryRepository } from '../../../core/accounts/sharedMemory/memoryEntry.ts';
import {
  contentTranslateScope,
  contentTranslationsDir,
  deleteConversationTranslations,
  deleteOwnedTranslations,
  SUPER_TASK_LIST_TRANSLATE_SCOPE,
} from '../../../core/models/translation/service.ts';
import { transcriptRefOf } from '../../conversations/conversation.ts';
import type { ConversationStore } from '../../conversations/conversationStore.ts';
import type { PurgeConversationFiles } from '../../conversations/deletion/conversationFiles.ts';
import type { ParkedChoices } from '../parkedChoice.ts';
import { isRequirementFile, requirementsFolder } from '../requirements/files.ts';
import { requirementsRootForTask, type TaskRequirementNeeds } from '../requirements/taskRequirements.ts';
import { GOVERNANCE_DIR, workflowWorkspacePath } from '../runFiles/runFolder.ts';
import type { TaskStore } from '../store/taskStore.ts';
import { tasksIn } from '../store/tree.ts';
import type { TaskDataRef } from './begunDeletions.ts';
import { RUN_SCOPES } from './textsOfTasks.ts';

export interface TaskDataNeeds extends Pick<TaskRequirementNeeds, 'workFolders' | 'defaultFolder'> {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly tasks: Pick<TaskStore, 'archive' | 'findTaskLocation' | 'listWorkspaces'>;
  readonly conversations: Pick<ConversationStore, 'list'>;
  readonly parkedChoices: Pick<ParkedChoices, 'removeParkedChoice'>;
  readonly memoryRepository: Pick<MemoryRepository, 'delete'>;
  readonly purgeConversationFiles: PurgeConversationFiles;
  /** The members of the task's group, and its project manager, remember nothing of what was said. */
  readonly forgetGroup?: (taskId: string) => unknown;
  readonly log: Pick<Log, 'info' | 'warn'>;
}

export interface PurgeOptions {
  readonly keepRequirements?: boolean;
  readonly keepTranscript?: boolean;
}

/** Nothing for tasks that aren't there. */
export async function captureTaskData(
  { scope, tasks, ...places }: Pick<TaskDataNeeds, 'scope' | 'tasks' | 'workFolders' | 'defaultFolder'>,
  taskIds: readonly string[],
): Promise<readonly TaskDataRef[]> {
  const transcripts = await readdir(scope.accountPath('transcripts')).catch(() => []);
  const refs: TaskDataRef[] = [];
  for (const taskId of taskIds) {
    const task = tasks.findTaskLocation(taskId)?.task;
    if (!task) continue;
    const root = await requirementsRootForTask(places, task).catch(() => undefined);
    const runs = [...tasks.archive.readArchivedRuns(taskId), ...task.runs];
    const sessions = transcripts.flatMap((name) => sessionOfTask(taskId, name));
    refs.push({
      taskId,
      ...(root && { root }),
      runIds: idsIn(runs.map(({ runId }) => runId)),
      sessions: idsIn([task.groupSessionId, ...sessions]),
    });
  }
  return refs;
}

/** The session whose transcript has this name. Of a task whose id only begins alike it is none. */
function sessionOfTask(taskId: string, fileName: string): string[] {
  const prefix = `gs_${taskId.replaceAll(/[^\w-]/g, '_')}_`;
  const [session = ''] = fileName.split('.', 1);
  return session.startsWith(prefix) && /^[a-z\d]+$/i.test(session.slice(prefix.length)) ? [session] : [];
}

const idsIn = (ids: readonly string[]): readonly string[] => [...new Set(ids)].filter(Boolean);

/** Whatever can't be deleted is logged and keeps nothing else from going. */
export async function purgeTaskData(
  needs: TaskDataNeeds,
  refs: readonly TaskDataRef[],
  { keepRequirements = false, keepTranscript = false }: PurgeOptions = {},
): Promise<void> {
  const { scope, parkedChoices, memoryRepository, purgeConversationFiles, log } = needs;
  const translations = contentTranslationsDir(scope);
  for (const { taskId, root, runIds, sessions } of refs) {
    for (const runId of runIds) {
      if (root) await removeFolder(root, join(workflowWorkspacePath(root, runId), GOVERNANCE_DIR), log);
      quietly(() => parkedChoices.removeParkedChoice(runId));
      for (const scope of RUN_SCOPES) {
        await memoryRepository
          .delete(scope, runId)
          .catch((error) => log.warn('workspace', '删任务数据：运行快照没删掉', { runId, error: messageOf(error) }));
      }
    }
    if (!keepRequirements) {
      if (root) await removeRequirements(root, taskId, log);
      quietly(() => deleteOwnedTranslations(SUPER_TASK_LIST_TRANSLATE_SCOPE, taskId, translations));
    }
    if (!keepTranscript) {
      quietly(() => needs.forgetGroup?.(taskId));
      for (const session of sessions) {
        try {
          if (await isUsedElsewhere(needs, taskId, session)) continue;
          await purgeConversationFiles(session);
        } catch (error) {
          log.warn('workspace', '删任务数据：群记录没删掉', { session, error: messageOf(error) });
        }
        quietly(() => deleteConversationTranslations(session, translations));
      }
      quietly(() => deleteConversationTranslations(contentTranslateScope(taskId), translations));
    }
  }
}

/** A copied task, or a chat that went on in one, may read the same transcript. */
async function isUsedElsewhere(
  { tasks, conversations }: Pick<TaskDataNeeds, 'tasks' | 'conversations'>,
  taskId: string,
  session: string,
): Promise<boolean> {
  const others = [...tasksIn(tasks.listWorkspaces())].filter(({ task }) => task.id !== taskId);
  if (others.some(({ task }) => task.groupSessionId === session)) return true;
  const chats = await conversations.list({ includeEphemeral: true });
  return chats.some((chat) => chat.taskId !== taskId && transcriptRefOf(chat) === session);
}

/** The folder lies where the task works, among the user's own files: what isn't ours stays. */
async function removeRequirements(root: string, taskId: string, log: TaskDataNeeds['log']): Promise<void> {
  const folder = requirementsFolder(root, taskId);
  if (!resolveWithinRoot(root, folder).ok) return;
  const names = await readdir(folder).catch(() => []);
  for (const name of names.filter(isRequirementFile)) await removeFolder(root, join(folder, name), log);
  await rmdir(folder).catch(() => {}); // it holds files of somebody else
}

async function removeFolder(root: string, path: string, log: TaskDataNeeds['log']): Promise<void> {
  // A link may lead anywhere.
  if (!resolveWithinRoot(root, path).ok) return;
  try {
    await rm(path, { recursive: true, force: true, maxRetries: 2 });
  } catch (error) {
    log.warn('workspace', '删任务数据：有文件没删掉（可能被占用）', { path, error: messageOf(error) });
  }
}

function quietly(work: () => unknown): void {
  try {
    work();
  } catch {
    // The rest of the data still has to go.
  }
}
