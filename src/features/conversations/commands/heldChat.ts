// A chat as long as its past is changed or copied: its agent knows it as it stands, nothing runs in it, and nobody writes
// into it meanwhile.

import { CodedError } from '../../../base/codedError.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Conversation } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { RunningTurns } from '../turns/runningTurns.ts';
import type { Steering } from '../turns/steering/steering.ts';
import type { AgentMemory } from './agentMemory.ts';
import { existing } from './conversations.ts';

export interface HoldNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly turns: Pick<RunningTurns, 'claim' | 'isBusy'>;
  readonly steering: Pick<Steering, 'scheduleSteerFlush'>;
  readonly agentMemory: Pick<AgentMemory, 'alone' | 'settle'>;
}

export async function withHeldChat<Result>(
  needs: HoldNeeds,
  conversationId: unknown,
  work: (chat: Conversation) => Promise<Result>,
): Promise<Result> {
  const { agentMemory, conversations, steering } = needs;
  const idleChat = async () => idle(needs, existing(await conversations.get(text(conversationId))));
  const { id } = await idleChat();
  // One that has to be told the chat anew would lose what it knows of its tools.
  await agentMemory.settle(id);
  const chat = await idleChat();
  const release = needs.turns.claim(id) ?? refuse();
  try {
    return await agentMemory.alone(id, () => work(chat));
  } finally {
    release();
    // What somebody wrote meanwhile waits for its turn.
    steering.scheduleSteerFlush(id);
    await agentMemory.settle(id);
  }
}

function idle({ turns }: HoldNeeds, conversation: Conversation): Conversation {
  if (conversation.kind !== 'single') throw new CodedError('NOT_A_CHAT', t('只有单聊可以这样做'));
  return turns.isBusy(conversation.id) ? refuse() : conversation;
}

function refuse(): never {
  throw new CodedError('RUNTIME_BUSY', t('本轮还在进行中，请等它结束或先停止'));
}
