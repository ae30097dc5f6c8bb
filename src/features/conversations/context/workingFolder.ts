// The folder in which a conversation's agent works: the one that the user chose for it, else the account's own.

import type { ConversationStore } from '../conversationStore.ts';

export interface WorkingFolderNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  /** Gives the path of a chosen folder, nothing when it is no longer known. */
  readonly workFolders?: { resolvePath(id: string): Promise<string | undefined> };
  /** The account's own folder, created if missing. */
  readonly defaultFolder: () => string;
}

export type ResolveConversationWorkingDirectory = (conversationId: string) => Promise<string>;

export const workingFolderResolver =
  ({ conversations, workFolders, defaultFolder }: WorkingFolderNeeds): ResolveConversationWorkingDirectory =>
  async (conversationId) => {
    const { workFolderId } = (await conversations.get(conversationId)) ?? {};
    const chosen = workFolderId && (await workFolders?.resolvePath(workFolderId));
    return chosen || defaultFolder();
  };
