// The folder in which a conversation's agent works: the one that the user chose for it, else the account's own. Super tasks
// share one that nobody chooses.

import { BoundedMap } from '../../../base/boundedMap.ts';
import { removeInputFiles } from '../../../core/models/calls/inputFiles.ts';
import type { Conversation } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';

export interface WorkingFolderNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  /** Gives the path of a chosen folder, nothing when it is no longer known. */
  readonly workFolders?: {
    resolvePath(id: string): Promise<string | undefined>;
    superTaskDirectory(): Promise<string>;
  };
  readonly isSuperTaskChat?: (conversation: Conversation) => boolean;
  /** The account's own folder, created if missing. */
  readonly defaultFolder: () => string;
}

export type ResolveConversationWorkingDirectory = (conversationId: string) => Promise<string>;

export const workingFolderResolver =
  (needs: WorkingFolderNeeds): ResolveConversationWorkingDirectory =>
  async (conversationId) => {
    const { conversations, workFolders, isSuperTaskChat, defaultFolder } = needs;
    const conversation = await conversations.get(conversationId);
    if (workFolders && conversation && isSuperTaskChat?.(conversation)) return workFolders.superTaskDirectory();
    const chosen = conversation?.workFolderId && (await workFolders?.resolvePath(conversation.workFolderId));
    return chosen || defaultFolder();
  };

const MAX_REMEMBERED = 500;

/** The folders that conversations had last, for whoever can't wait for them. */
export function rememberedFolders(resolve: ResolveConversationWorkingDirectory) {
  const known = new BoundedMap<string, string>(MAX_REMEMBERED);
  const resolveConversationWorkingDirectory: ResolveConversationWorkingDirectory = async (conversationId) => {
    const folder = await resolve(conversationId);
    known.set(conversationId, folder);
    return folder;
  };
  return { resolveConversationWorkingDirectory, lastFolderOf: (conversationId: string) => known.get(conversationId) };
}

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
