// Makes the agent forget whole sessions. While its service is away that has to wait, if need be until after a restart of
// the application; an agent at work ends its work first, for it would write down again what it is to forget. A conversation
// that goes on tells the agent what is left of it with its next message.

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
  /** By session. */
  readonly #erasing = new Map<string, Promise<void>>();
  readonly #waiting = new Set<string>();

  constructor(needs: AgentMemoryNeeds) {
    this.#needs = needs;
  }

  /** Of a chat, whose session has its id. */
  readonly forget = async (conversationId: string): Promise<void> => {
    this.#needs.runtimeState.markHistoryWritebackPending(conversationId);
    await this.settle(conversationId);
  };

  /** To be called whenever the service is ready. Never fails. */
  async catchUp(): Promise<void> {
    for (const id of this.#needs.runtimeState.listHistoryWritebackPending()) await this.settle(id);
  }

  /** To be called before a conversation's agent gets a message. Never fails. */
  readonly settle = async (id: string): Promise<void> => {
    const { runtimeState, isAtWork } = this.#needs;
    if (!runtimeState.listHistoryWritebackPending().includes(id)) return;
    if (isAtWork(id)) {
      void this.#settleAfterWork(id);
      return;
    }
    const erasing = this.#erasing.get(id) ?? this.#erase(id).finally(() => this.#erasing.delete(id));
    this.#erasing.set(id, erasing);
    await erasing;
  };

  async #settleAfterWork(id: string): Promise<void> {
    if (this.#waiting.has(id)) return;
    this.#waiting.add(id);
    while (this.#needs.isAtWork(id)) await wait(LOOK_EVERY_MS, undefined, { ref: false });
    this.#waiting.delete(id);
    await this.settle(id);
  }

  async #erase(id: string): Promise<void> {
    const { conversations, runtimeState, eraseSession, log } = this.#needs;
    try {
      await eraseSession(id);
      if (await conversations.get(id)) {
        runtimeState.markPrefillOnNextTurn(id);
        runtimeState.clearHistoryWritebackPending(id);
      } else runtimeState.forgetConversationRuntime(id);
    } catch (error) {
      log.warn('conversation', 'The agent will forget a session later', { sessionId: id, error: messageOf(error) });
    }
  }
}
