// The group chat that each task has.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import type { ConversationStore } from '../../conversations/conversationStore.ts';
import { newGroupSessionId, type TaskLocation } from '../store/task.ts';
import type { TaskStore } from '../store/taskStore.ts';

export interface TaskChatNeeds {
  readonly tasks: Pick<TaskStore, 'setTaskGroupSession'>;
  readonly conversations: Pick<ConversationStore, 'create' | 'findByTaskId' | 'upsert'>;
  readonly log: Pick<Log, 'info' | 'warn'>;
}

/** Gives the id of the task's chat, which is made when there is none; empty when that fails, for the task is there anyway. */
export async function ensureTaskChat(
  { tasks, conversations, log }: TaskChatNeeds,
  { workspaceId, departmentId, task }: TaskLocation,
): Promise<string> {
  const { id, name, members, origin, workFolderId } = task;
  try {
    // Looked up first, so a second call for the same task gives the same chat and makes no other.
    const known = await conversations.findByTaskId(id);
    if (known) return known.id;
    const sessionRef = task.groupSessionId || newGroupSessionId(id);
    // The session goes onto the task before the chat is made. When `create` then rejects, a later
    // call with the stored task takes up the same session and doesn't begin another.
    if (!task.groupSessionId) tasks.setTaskGroupSession(workspaceId, departmentId, id, sessionRef);
    const chat = await conversations.create({
      kind: 'task',
      members,
      title: name,
      taskId: id,
      ...(origin?.route && { navigateTo: origin.route }),
      ...(workFolderId && { workFolderId }),
    });
    // `create` above isn't given the session, so the chat is written a second time to tie it to
    // the transcript that the task names.
    await conversations.upsert({ ...chat, sessionRef });
    return chat.id;
  } catch (error) {
    log.warn('workspace', '建任务时同步建对话失败（不阻塞）', { taskId: id, error: messageOf(error) });
    return '';
  }
}

export interface MemberSyncNeeds {
  readonly conversations: Pick<ConversationStore, 'findByTaskId' | 'update'>;
  readonly log: Pick<Log, 'warn'>;
}

/** Never fails. */
export async function syncTaskConversationMembers(
  { conversations, log }: MemberSyncNeeds,
  taskId: string,
  members: readonly string[],
): Promise<void> {
  try {
    const chat = await conversations.findByTaskId(taskId);
    const wanted = members.filter(Boolean);
    // Order counts: `a, b` against `b, a` is a change and is written, while an equal list costs no
    // write. Blank ids are dropped before comparing, and a task without a chat is passed over.
    if (chat && chat.members.join('\n') !== wanted.join('\n')) await conversations.update(chat.id, { members: wanted });
  } catch (error) {
    log.warn('workspace', '回填任务群成员失败', { taskId, error: messageOf(error) });
  }
}
