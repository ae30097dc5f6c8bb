// The folder in which a conversation's agent works: the one that the user chose for it, else the account's own.

import { removeInputFiles } from '../../../core/models/calls/inputFiles.ts';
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

/** Removes what is kept of a conversation's long messages, or only the files that are meant. */
export type ForgetInputFiles = (
  conversationId: string,
  isMeant?: (name: string, content: string) => boolean,
) => Promise<void>;

/** The conversation may have had other folders before, and may itself be gone from the list: all are looked through. */
export const inputFilesForgetter =
  (needs: {
    readonly workFolders: { everyPath(): Promise<readonly string[]> };
    readonly defaultFolder: () => string;
  }): ForgetInputFiles =>
  async (conversationId, isMeant) => {
    // First: a damaged list of the others doesn't keep these.
    removeInputFiles(needs.defaultFolder(), conversationId, isMeant);
    for (const folder of await needs.workFolders.everyPath()) removeInputFiles(folder, conversationId, isMeant);
  };
