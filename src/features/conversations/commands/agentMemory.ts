// Makes the agent forget whole sessions. While its service is away that has to wait, if need be until after a restart of
// the application. An agent at work may still write down what it is to forget, so it forgets again afterwards. A
// conversation that goes on tells the agent what is left of it with its next message.

import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { RuntimeState } from '../settings/runtimeState.ts';

export interface AgentMemoryNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly runtimeState: RuntimeState;
  /** Fails while the service is away. */
  readonly eraseSession: (sessionId: string) => Promise<unknown>;
  readonly isAtWork: (sessionId: string) => boolean;
  readonly log: Log;
}

const LOOK_EVERY_MS = 250;

export class AgentMemory {
  readonly #needs: AgentMemoryNeeds;
  /** The sessions whose agents have to end their work first. */
  readonly #atWork = new Set<string>();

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
    for (const id of this.#needs.runtimeState.listHistoryWritebackPending()) await this.#erase(id);
  }

  /** To be called before a conversation's agent gets a message. Never fails. */
  readonly settle = async (conversationId: string): Promise<void> => {
    if (this.#needs.runtimeState.listHistoryWritebackPending().includes(conversationId)) {
      await this.#erase(conversationId);
    }
  };

  async #erase(id: string): Promise<void> {
    const { conversations, runtimeState, eraseSession, isAtWork, log } = this.#needs;
    try {
      const writesOn = isAtWork(id);
      await eraseSession(id);
      if (writesOn) void this.#eraseAfterWork(id);
      else if (await conversations.get(id)) runtimeState.clearHistoryWritebackPending(id);
      else runtimeState.forgetConversationRuntime(id);
    } catch (error) {
      log.warn('conversation', 'The agent will forget a session later', { sessionId: id, error: messageOf(error) });
    }
  }

  async #eraseAfterWork(id: string): Promise<void> {
    if (this.#atWork.has(id)) return;
    this.#atWork.add(id);
    while (this.#needs.isAtWork(id)) await wait(LOOK_EVERY_MS, undefined, { ref: false });
    this.#atWork.delete(id);
    await this.settle(id);
  }
}
