// What a conversation leaves behind once it is gone from the list: its transcript, the agent's memory of it, and whatever
// components keep under its id.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import type { Conversation } from '../conversation.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';

export interface TracesNeeds {
  readonly transcripts: Pick<TranscriptStore, 'deleteTranscript' | 'getTranscript'>;
  /** Each drops what it keeps under a conversation's id. */
  readonly forget: readonly ((conversationId: string) => unknown)[];
  /** Makes the agent forget a session. */
  readonly resetAgentSession?: (sessionId: string) => Promise<unknown>;
  readonly log: Log;
}

/** The number of utterances removed. A transcript that other conversations read too stays. Never fails. */
export async function removeTraces(
  { id, sessionRef }: Pick<Conversation, 'id' | 'sessionRef'>,
  { transcripts, forget, resetAgentSession, log }: TracesNeeds,
): Promise<number> {
  const quietly = async <Result>(work: () => Result): Promise<Awaited<Result> | undefined> => {
    try {
      return await work();
    } catch (error) {
      log.warn('conversation', '[delete] 对话的遗留数据没有清干净', { conversationId: id, error: messageOf(error) });
      return undefined;
    }
  };
  for (const forgetConversation of forget) await quietly(() => forgetConversation(id));
  if (sessionRef !== '' && sessionRef !== id) return 0;
  const removed = await quietly(() => {
    const count = transcripts.getTranscript(id).length;
    transcripts.deleteTranscript(id);
    return count;
  });
  await quietly(() => resetAgentSession?.(id));
  return removed ?? 0;
}

/** Clears up after the temporary conversations that the last run left. Gives their number. */
export async function cleanupPurgedEphemeral(
  drain: () => readonly Conversation[],
  needs: TracesNeeds,
): Promise<number> {
  const purged = drain();
  for (const conversation of purged) await removeTraces(conversation, needs);
  if (purged.length > 0)
    needs.log.info('conversation', '[临时对话] 已清掉上次遗留的临时对话', { count: purged.length });
  return purged.length;
}
