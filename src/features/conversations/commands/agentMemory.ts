// Makes the agent forget whole sessions. While its service is away that has to wait, if need be until after a restart of
// the application. A conversation that goes on tells the agent what is left of it with its next message.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { RuntimeState } from '../settings/runtimeState.ts';

export interface AgentMemoryNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly runtimeState: RuntimeState;
  /** Fails while the service is away. */
  readonly eraseSession: (sessionId: string) => Promise<unknown>;
  readonly log: Log;
}

export class AgentMemory {
  readonly #needs: AgentMemoryNeeds;

  constructor(needs: AgentMemoryNeeds) {
    this.#needs = needs;
  }

  /** Of a chat, whose session has its id. */
  readonly forget = async (conversationId: string): Promise<void> => {
    const { conversations, runtimeState } = this.#needs;
    runtimeState.markHistoryWritebackPending(conversationId);
    if (await conversations.get(conversationId)) runtimeState.markPrefillOnNextTurn(conversationId);
    await this.catchUp();
  };

  /** To be called whenever the service is ready. Never fails. */
  async catchUp(): Promise<void> {
    const { conversations, runtimeState, eraseSession, log } = this.#needs;
    for (const id of runtimeState.listHistoryWritebackPending()) {
      try {
        await eraseSession(id);
        if (await conversations.get(id)) runtimeState.clearHistoryWritebackPending(id);
        else runtimeState.forgetConversationRuntime(id);
      } catch (error) {
        log.warn('conversation', 'The agent will forget a session later', { sessionId: id, error: messageOf(error) });
      }
    }
  }
}
