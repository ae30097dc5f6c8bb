// Deletes tasks with everything that belongs to them: what runs is stopped first, then go the tasks, their scheduled jobs,
// their chats and their data. Only what the tasks themselves refuse stops it; anything else that fails is logged.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { DeletedTasks } from '../../../bridge/requests/taskCommands.ts';
import type { TaskRunControl } from '../runs/runControl.ts';
import type { TaskStore } from '../store/taskStore.ts';
import type { BegunDeletions, TaskDataRef } from './begunDeletions.ts';
import { captureTaskData, purgeTaskData, type TaskDataNeeds } from './taskData.ts';

export interface CascadeNeeds extends TaskDataNeeds {
  readonly begunDeletions: BegunDeletions;
  readonly tasks: TaskDataNeeds['tasks'] & Pick<TaskStore, 'deleteTask' | 'saved'>;
  /** Absent as long as nothing can run. */
  readonly runs?: Pick<TaskRunControl, 'cancel' | 'getActiveRunIdForTask'> | undefined;
  /** Absent as long as nothing can be scheduled. */
  readonly schedule?: TaskSchedule | undefined;
  /** The chat alone, without its task. False when it isn't there. */
  readonly deleteChat: (conversationId: string) => Promise<boolean>;
}

export interface TaskSchedule {
  list(): Promise<readonly { readonly id: string }[]>;
  remove(id: string): Promise<unknown>;
  /** Gives the ids of the jobs that are gone. */
  removeJobsByTaskId(taskId: string): Promise<readonly string[]>;
}

/** `removeTasks` takes them out of the store and gives the ids of those that were there. */
export async function deleteTasksWithCascade(
  needs: CascadeNeeds,
  ids: readonly string[],
  removeTasks: () => readonly string[] = () => removeFromStore(needs, ids),
): Promise<DeletedTasks> {
  const taskIds = [...new Set(ids)].filter(Boolean);
  const stoppedRunIds = await collect(taskIds, (taskId) => stopRun(needs, taskId));
  const captured = await captureTaskData(needs, taskIds);
  needs.begunDeletions.begin(captured);
  let removed: readonly string[];
  try {
    removed = removeTasks();
  } catch (error) {
    needs.begunDeletions.end(captured);
    throw error;
  }
  return { removed, stoppedRunIds, ...(await removeBelongings(needs, taskIds, captured)) };
}

/** For the start, once all that tasks have is open: ends what the last run of the application only began. */
export async function endBegunDeletions(needs: CascadeNeeds): Promise<void> {
  const left = needs.begunDeletions.all();
  if (left.length === 0) return;
  const taskIds = left.map(({ taskId }) => taskId);
  removeFromStore(needs, taskIds);
  await removeBelongings(needs, taskIds, left);
}

/** Of tasks that are gone from the store. */
async function removeBelongings(needs: CascadeNeeds, taskIds: readonly string[], captured: readonly TaskDataRef[]) {
  const deletedCronJobs = await collect(taskIds, (taskId) => removeJobs(needs, taskId));
  const deletedConversationIds = await deleteChatsOf(needs, taskIds);
  await purgeTaskData(needs, captured);
  // As long as the file still has the tasks, the next start has to remove them again.
  await needs.tasks.saved().then(
    () => needs.begunDeletions.end(captured),
    () => {},
  );
  return { deletedCronJobs, deletedConversationIds };
}

/** Gives the ids of those that were there. */
export function removeFromStore({ tasks }: Pick<CascadeNeeds, 'tasks'>, ids: readonly string[]): readonly string[] {
  return ids.filter((id) => {
    const location = tasks.findTaskLocation(id);
    return location && tasks.deleteTask(location.workspaceId, location.departmentId, id);
  });
}

async function collect(
  taskIds: readonly string[],
  work: (taskId: string) => Promise<readonly string[]>,
): Promise<readonly string[]> {
  const found: string[] = [];
  for (const taskId of taskIds) found.push(...(await work(taskId)));
  return found;
}

async function stopRun({ runs, log }: CascadeNeeds, taskId: string): Promise<readonly string[]> {
  try {
    const runId = runs?.getActiveRunIdForTask(taskId);
    if (!runId || !(await runs?.cancel(runId))?.ok) return [];
    log.info('workspace', '删除任务前已停止在跑的工作流', { taskId, runId });
    return [runId];
  } catch (error) {
    log.warn('workspace', '停止在跑的工作流失败（不阻塞删除）', { taskId, error: messageOf(error) });
    return [];
  }
}

async function removeJobs({ schedule, log }: CascadeNeeds, taskId: string): Promise<readonly string[]> {
  try {
    const jobs = (await schedule?.removeJobsByTaskId(taskId)) ?? [];
    if (jobs.length > 0) log.info('workspace', '级联删除绑定的工作流定时', { taskId, jobs });
    return jobs;
  } catch (error) {
    log.warn('workspace', '级联删 cron 失败（不阻塞）', { taskId, error: messageOf(error) });
    return [];
  }
}

async function deleteChatsOf(
  { conversations, deleteChat, log }: CascadeNeeds,
  taskIds: readonly string[],
): Promise<readonly string[]> {
  const all = await conversations.list({ includeEphemeral: true }).catch((error) => {
    log.warn('workspace', '读取任务群对话失败（不阻塞删除）', { error: messageOf(error) });
    return [];
  });
  const chats = all.filter(({ kind, taskId = '' }) => kind === 'task' && taskIds.includes(taskId));
  return collect(
    chats.map(({ id }) => id),
    async (conversationId) => {
      try {
        if (!(await deleteChat(conversationId))) return [];
        log.info('workspace', '删除任务连带删群对话', { conversationId });
        return [conversationId];
      } catch (error) {
        log.warn('workspace', '删除任务群对话失败', { conversationId, error: messageOf(error) });
        return [];
      }
    },
  );
}
