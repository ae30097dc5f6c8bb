// Gives a chat the folder in which its employee works, from the next message on.

import { text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { Gets, Sent } from '../../bridge/requests/index.ts';
import { SUPER_TASK_FOLDER_ID } from '../../bridge/vocabulary/workFolders.ts';
import type { Conversation } from '../conversations/conversation.ts';
import type { ConversationStore } from '../conversations/conversationStore.ts';
import type { WorkFolderStore } from './workFolderStore.ts';

export interface BindNeeds {
  readonly conversations: Pick<ConversationStore, 'get' | 'update'>;
  readonly workFolders: Pick<WorkFolderStore, 'get' | 'touch'>;
  readonly isSuperTaskChat: (conversation: Conversation) => boolean;
  /** A workflow's chat works where the workflow does. */
  readonly workflowTaskActions?: { setWorkFolder(workflowId: string, workFolderId: string | null): Promise<unknown> };
}

export async function bindChat(
  { conversations, workFolders, isSuperTaskChat, workflowTaskActions }: BindNeeds,
  payload: Sent<'WORK_FOLDER_BIND'>,
): Promise<Gets<'WORK_FOLDER_BIND'>> {
  const refuse = (message: string) => ({ ok: false, message }) as const;
  const conversation = await conversations.get(text(payload.conversationId));
  // An empty id counts as null, and null is a wish of its own: it takes the chat out of its
  // folder.
  const workFolderId = text(payload.workFolderId) || null;
  if (!conversation) return refuse(t('对话不存在'));
  if (workFolderId === SUPER_TASK_FOLDER_ID) {
    return refuse(t('请到一级菜单「超级任务」管理动态工作流，不能将其绑定为工作空间'));
  }
  // This comes before the wish is looked at any further, so a null wish can't clear the folder of
  // such a chat either.
  if (conversation.workFolderId === SUPER_TASK_FOLDER_ID || isSuperTaskChat(conversation)) {
    return refuse(t('超级任务归属已锁定，不能绑定或清空普通工作空间'));
  }
  // Only an id is looked up. Null passes, since there is nothing to find when a folder is taken
  // away.
  if (workFolderId && !(await workFolders.get(workFolderId))) return refuse(t('找不到该工作空间'));
  // With a workflow, the choice goes to that workflow, null included, and the chat itself isn't
  // updated here.
  if (conversation.workflowId) {
    if (!workflowTaskActions) return refuse(t('工作流管理尚未就绪'));
    await workflowTaskActions.setWorkFolder(conversation.workflowId, workFolderId);
  } else {
    // A chat without a folder has undefined there, not null.
    await conversations.update(conversation.id, { workFolderId: workFolderId ?? undefined });
  }
  // Reached only after the binding went through, so a refused or failed one doesn't count as use.
  if (workFolderId) await workFolders.touch(workFolderId);
  return { ok: true, workFolderId };
}
