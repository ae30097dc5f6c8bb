// What a conversation leaves behind once it is gone from the list: its files, the agent's memory of it, and whatever
// components keep under its id. What can't be removed now is tried again at the next start.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import type { PurgedConversation } from '../conversationFile.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { PurgeConversationFiles } from '../deletion/conversationFiles.ts';

export interface TracesNeeds {
  readonly conversations: Pick<ConversationStore, 'forgetPurged'>;
  readonly purgeConversationFiles: PurgeConversationFiles;
  /** Each drops what it keeps under a conversation's id. */
  readonly forget: readonly ((conversationId: string) => unknown)[];
  /** Makes the agent forget a session. */
  readonly resetAgentSession?: (sessionId: string) => Promise<unknown>;
  readonly log: Log;
}

/** A transcript that other conversations read too stays. Never fails. */
export async function removeTraces(
  { id, sessionRef }: PurgedConversation,
  { conversations, purgeConversationFiles, forget, resetAgentSession, log }: TracesNeeds,
): Promise<void> {
  const quietly = async <Result>(work: () => Result): Promise<Awaited<Result> | undefined> => {
    try {
      return await work();
    } catch (error) {
      log.warn('conversation', '[delete] 对话的遗留数据没有清干净', { conversationId: id, error: messageOf(error) });
      return undefined;
    }
  };
  for (const forgetConversation of forget) await quietly(() => forgetConversation(id));
  const isOwn = sessionRef === '' || sessionRef === id;
  const isGone = !isOwn || (await quietly(() => purgeConversationFiles(id)))?.length === 0;
  if (isOwn) await quietly(() => resetAgentSession?.(id));
  if (isGone) conversations.forgetPurged(id);
}

/** Clears up after the last run: its temporary conversations, whose number it gives, and deletions that it didn't end. */
export async function cleanupPurgedEphemeral(
  drain: () => readonly PurgedConversation[],
  needs: TracesNeeds,
): Promise<number> {
  const purged = drain();
  for (const conversation of purged) await removeTraces(conversation, needs);
  const count = purged.filter(({ ephemeral }) => ephemeral).length;
  if (count > 0) needs.log.info('conversation', '[临时对话] 已清掉上次遗留的临时对话', { count });
  return count;
}
