// Keeps tasks and their group conversations one to one: a conversation whose task is gone gets a task again, a task
// without a conversation gets one.

import { randomUUID } from 'node:crypto';
import { t } from '../../base/texts/translate.ts';
import { type Conversation, previewOf } from './conversation.ts';
import type { ConversationStore } from './conversationStore.ts';
import type { TranscriptStore } from './transcripts/transcriptStore.ts';

export interface WorkspaceTask {
  readonly id: string;
  readonly name: string;
  readonly members: readonly string[];
  /**
   * Equals the `sessionRef` of the task's group conversation. While it is missing or empty,
   * backfillTaskConversations makes one up and stores it.
   */
  readonly groupSessionId?: string;
}

export interface TaskDepartment {
  readonly id: string;
  readonly tasks: readonly WorkspaceTask[];
}

export interface TaskWorkspace {
  readonly id: string;
  readonly departments: readonly TaskDepartment[];
}

/** What conversations use of workspaces and their tasks. */
export interface WorkspaceTasks {
  listWorkspaces(): readonly TaskWorkspace[];
  createWorkspace(name: string): unknown;
  createDepartment(workspaceId: string, name: string, description: string): TaskDepartment;
  /**
   * A truthy result counts as restored in healOrphanTaskConversations, so an implementation has to
   * return something falsy when it brought nothing back.
   */
  restoreOrphanTask(workspaceId: string, departmentId: string, task: Required<WorkspaceTask>): unknown;
  setTaskGroupSession(workspaceId: string, departmentId: string, taskId: string, groupSessionId: string): unknown;
  isDynamicWorkflowTask(task: WorkspaceTask): boolean;
  /** The page of a super task. */
  superTaskLocation(taskId: string): string;
}

/** Tells the chats of super tasks from others. */
export function superTaskChats(
  tasks: Pick<WorkspaceTasks, 'listWorkspaces' | 'isDynamicWorkflowTask'>,
): (conversation: Conversation) => boolean {
  // The ids are gathered once, when superTaskChats is called. The returned test is a snapshot and
  // doesn't know tasks that are added later.
  const superTasks = allTasks(tasks).filter(({ task }) => tasks.isDynamicWorkflowTask(task));
  const ids = new Set(superTasks.map(({ task }) => task.id));
  // A conversation with a `workflowId` doesn't count, even if its task is a super task.
  return ({ kind, taskId = '', workflowId }) => kind === 'task' && !workflowId && ids.has(taskId);
}

/** A super task opens its own page in place of a chat; the record itself stays. */
export function taskNavigator(
  tasks: Pick<WorkspaceTasks, 'listWorkspaces' | 'isDynamicWorkflowTask' | 'superTaskLocation'> | undefined,
): (conversation: Conversation) => Conversation {
  if (!tasks) return (conversation) => conversation;
  const isSuperTaskChat = superTaskChats(tasks);
  return (conversation) =>
    isSuperTaskChat(conversation)
      ? { ...conversation, navigateTo: tasks.superTaskLocation(conversation.taskId ?? '') }
      : conversation;
}

type Conversations = Pick<ConversationStore, 'list' | 'upsert'>;

/** The number of tasks that came back. */
export async function healOrphanTaskConversations(
  conversations: Conversations,
  tasks: WorkspaceTasks,
): Promise<number> {
  // Must be read before anything is restored, as it decides which conversations are orphans. Those
  // without a `taskId` are passed over: there is no id under which a task could come back.
  const known = new Set(allTasks(tasks).map(({ task }) => task.id));
  const orphans = (await conversations.list()).filter(
    ({ kind, taskId }) => kind === 'task' && taskId && !known.has(taskId),
  );
  // Leaves before the steps below, so that no workspace or department is made when there is
  // nothing to put into it.
  if (orphans.length === 0) return 0;
  if (tasks.listWorkspaces().length === 0) tasks.createWorkspace(t('我的工作区'));
  // Listed again because the workspace may just have been created; what createWorkspace returns
  // isn't used.
  const [workspace] = tasks.listWorkspaces();
  if (!workspace) return 0;
  const department =
    workspace.departments[0] ?? tasks.createDepartment(workspace.id, t('AI 团队'), t('历史孤儿任务自动归集到此部门'));
  // The filter does the work as well as the counting: restoreOrphanTask runs once for each orphan.
  // The task keeps its old id and takes the conversation's `sessionRef`, so both point at each
  // other again.
  const restored = orphans.filter(({ taskId = '', title, members, sessionRef }) =>
    tasks.restoreOrphanTask(workspace.id, department.id, {
      id: taskId,
      name: title || t('已恢复任务'),
      members,
      groupSessionId: sessionRef,
    }),
  );
  return restored.length;
}

/** The number of conversations created or repaired. */
export async function backfillTaskConversations(
  conversations: Conversations,
  tasks: WorkspaceTasks,
  transcripts: Pick<TranscriptStore, 'getTranscript'>,
  now: () => number = Date.now,
): Promise<number> {
  // Ephemeral conversations are included so that a task which has one isn't taken for a task
  // without a conversation and given a second.
  const groups = (await conversations.list({ includeEphemeral: true })).filter(({ kind }) => kind === 'task');
  // If several conversations name the same task, the last in the list stands for it.
  const byTask = new Map(groups.map((conversation) => [conversation.taskId, conversation]));
  const changed = allTasks(tasks).flatMap(({ task, workspaceId, departmentId }): Conversation[] => {
    const group = byTask.get(task.id);
    if (group && group.lastMessagePreview.trim() !== '') return [];
    // A group with an empty preview is repaired from its transcript, and left alone if that has no
    // words either. It is then not counted as changed.
    if (group) {
      const lastMessage = lastMessageOf(group.sessionRef, transcripts);
      return lastMessage ? [{ ...group, ...lastMessage }] : [];
    }
    // For a task 't1' without a session this gives 'gs_t1_' and six characters of a random UUID.
    // An empty session id counts as missing too.
    const sessionRef = task.groupSessionId || `gs_${task.id}_${randomUUID().slice(0, 6)}`;
    if (!task.groupSessionId) {
      try {
        // Stored on the task before the conversation is written. If this fails, the conversation
        // still carries the `taskId`, by which the next run finds it.
        tasks.setTaskGroupSession(workspaceId, departmentId, task.id, sessionRef);
      } catch {
        // The conversation works all the same.
      }
    }
    // Stands for both times of a new conversation. lastMessageOf is spread last below, so an older
    // message replaces `lastMessageAt` and the preview, while `createdAt` stays.
    const time = new Date(now()).toISOString();
    return [
      {
        id: `conv-${randomUUID()}`,
        kind: 'task',
        members: [...task.members],
        sessionRef,
        taskId: task.id,
        title: task.name || t('任务'),
        status: 'active',
        unreadCount: 0,
        lastMessageAt: time,
        lastMessagePreview: '',
        createdAt: time,
        ...lastMessageOf(sessionRef, transcripts),
      },
    ];
  });
  // The writes run side by side. If one fails, the whole call rejects and no count is given,
  // though others may have been written.
  await Promise.all(changed.map((conversation) => conversations.upsert(conversation)));
  return changed.length;
}

function allTasks(store: Pick<WorkspaceTasks, 'listWorkspaces'>) {
  return store
    .listWorkspaces()
    .flatMap(({ id: workspaceId, departments }) =>
      departments.flatMap(({ id: departmentId, tasks }) => tasks.map((task) => ({ task, workspaceId, departmentId }))),
    );
}

/**
 * Undefined means that there is nothing to show; spread into a conversation it changes nothing.
 * Messages of mere white space are skipped from the end backwards.
 */
function lastMessageOf(sessionRef: string, transcripts: Pick<TranscriptStore, 'getTranscript'>) {
  if (!sessionRef) return undefined;
  const last = transcripts.getTranscript(sessionRef).findLast(({ content }) => content.trim() !== '');
  if (!last) return undefined;
  // Without a positive timestamp the field is left out rather than set, so the time that the
  // conversation already has survives the spread.
  const lastMessageAt = last.timestamp > 0 ? { lastMessageAt: new Date(last.timestamp).toISOString() } : {};
  return { lastMessagePreview: previewOf(last.content.trim()), ...lastMessageAt };
}
