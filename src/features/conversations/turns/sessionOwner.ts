// Which conversation an engine session works for.

import type { ConversationStore } from '../conversationStore.ts';
import type { RunningTurns } from './runningTurns.ts';

const MAX_SESSION_ID = 256;

export interface SessionOwnerNeeds {
  readonly turns: Pick<RunningTurns, 'conversationOfSession'>;
  readonly conversations: Pick<ConversationStore, 'get' | 'list' | 'findByTaskId'>;
}

export async function findConversationIdBySession(
  { turns, conversations }: SessionOwnerNeeds,
  sessionId: unknown,
): Promise<string | undefined> {
  if (typeof sessionId !== 'string' || sessionId === '' || sessionId.length > MAX_SESSION_ID) return undefined;
  const running = turns.conversationOfSession(sessionId);
  if (running) return running;
  const known = (await conversations.get(sessionId)) ?? (await conversations.findByTaskId(sessionId));
  const all = known ? [] : await conversations.list({ includeEphemeral: true });
  return (known ?? all.find(({ sessionRef }) => sessionRef === sessionId))?.id;
}
