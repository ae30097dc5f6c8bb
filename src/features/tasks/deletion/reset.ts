// Begins a task anew: its runs go, with what they left behind, and what was said in its chat. A run that is under way keeps
// its data, and the chat.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { ConversationStore } from '../../conversations/conversationStore.ts';
import type { TaskRunControl } from '../runs/runControl.ts';
import type { WorkspaceTask } from '../store/task.ts';
import type { TaskStore } from '../store/taskStore.ts';
import { captureTaskData, purgeTaskData, type TaskDataNeeds } from './taskData.ts';

export interface ResetNeeds extends TaskDataNeeds {
  readonly tasks: TaskDataNeeds['tasks'] & Pick<TaskStore, 'resetTask'>;
  readonly conversations: TaskDataNeeds['conversations'] & Pick<ConversationStore, 'findByTaskId' | 'update'>;
  /** Absent as long as nothing can run. */
  readonly runs?: Pick<TaskRunControl, 'getActiveRunIdForTask'> | undefined;
}

/** The old data are gone when it ends: the chat goes on in the same transcript, where nothing new may be lost. */
export async function resetTaskAndPurge(
  needs: ResetNeeds,
  workspaceId: string,
  departmentId: string,
  taskId: string,
): Promise<WorkspaceTask> {
  const { tasks, conversations, runs, log } = needs;
  const active = runs?.getActiveRunIdForTask(taskId);
  const captured = await captureTaskData(needs, [taskId]);
  const reset = tasks.resetTask(workspaceId, departmentId, taskId);
  const old = captured.map((ref) => ({ ...ref, runIds: ref.runIds.filter((id) => id !== active) }));
  try {
    await purgeTaskData(needs, old, { keepRequirements: true, keepTranscript: active !== undefined });
    const chat = await conversations.findByTaskId(taskId);
    if (chat && active === undefined) await conversations.update(chat.id, { lastMessagePreview: '' });
  } catch (error) {
    log.warn('workspace', '重置任务：旧数据没有清干净', { taskId, error: messageOf(error) });
  }
  return reset;
}
