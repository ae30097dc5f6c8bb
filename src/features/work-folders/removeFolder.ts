// Takes a folder off the list. Its chats go first, so that whoever is interrupted can simply do it again.

import { CodedError } from '../../base/codedError.ts';
import { text } from '../../base/loose.ts';
import { oneOf } from '../../bridge/payloadChecks.ts';
import type { Sent } from '../../bridge/requests/index.ts';
import type { ConversationStore } from '../conversations/conversationStore.ts';
import type { WorkFolderStore } from './workFolderStore.ts';

export interface RemovalNeeds {
  readonly conversations: Pick<ConversationStore, 'list' | 'update'>;
  readonly workFolders: Pick<WorkFolderStore, 'get' | 'remove'>;
  /** As somebody would delete it in the list. */
  readonly deleteConversation: (id: string) => Promise<unknown>;
}

export async function removeFolder(
  { conversations, workFolders, deleteConversation }: RemovalNeeds,
  { id, conversations: wish = 'unclassify' }: Sent<'WORK_FOLDER_REMOVE'>,
): Promise<{ readonly ok: boolean }> {
  const folder = await workFolders.get(text(id));
  const isDeletion = oneOf(['unclassify', 'delete'], wish) === 'delete';
  if (!folder) return { ok: false };
  const chats = (await conversations.list({ includeEphemeral: true })).filter(
    ({ workFolderId }) => workFolderId === folder.id,
  );
  for (const chat of chats) {
    const isGone = isDeletion && (await deleteConversation(chat.id).then(() => true, unlessLastOne));
    if (!isGone) await conversations.update(chat.id, { workFolderId: undefined });
  }
  return { ok: await workFolders.remove(folder.id) };
}

/** The only chat with the general assistant stays, without a folder. */
function unlessLastOne(error: unknown): false {
  if (error instanceof CodedError && error.code === 'LAST_DEFAULT_CHAT') return false;
  throw error;
}
