// Which conversation an engine session works for.

import type { ConversationStore } from '../conversationStore.ts';
import type { GroupSessionStore } from './group/memberSessions.ts';
import type { RunningTurns } from './runningTurns.ts';

const MAX_SESSION_ID = 256;

export interface SessionOwnerNeeds {
  readonly turns: Pick<RunningTurns, 'conversationOfSession'>;
  readonly conversations: Pick<ConversationStore, 'get' | 'list' | 'findByTaskId'>;
  /** Those of groups. */
  readonly memberSessions?: Pick<GroupSessionStore, 'taskOf'>;
}

/**
 * Asks the in-memory register first, then the store by conversation id, then by task id, and last
 * compares `sessionRef` through the whole list, which is read only when both lookups missed. A
 * value that isn't a string of 1 to 256 characters gives undefined, not an error.
 */
export async function findConversationIdBySession(
  { turns, conversations, memberSessions }: SessionOwnerNeeds,
  sessionId: unknown,
): Promise<string | undefined> {
  if (typeof sessionId !== 'string' || sessionId === '' || sessionId.length > MAX_SESSION_ID) return undefined;
  const running = turns.conversationOfSession(sessionId);
  if (running) return running;
  // Without an owning group member, the session id itself is tried as the task id.
  const taskId = memberSessions?.taskOf(sessionId) ?? sessionId;
  const known = (await conversations.get(sessionId)) ?? (await conversations.findByTaskId(taskId));
  const all = known ? [] : await conversations.list({ includeEphemeral: true });
  return (known ?? all.find(({ sessionRef }) => sessionRef === sessionId))?.id;
}
