// Brings what an agent remembers of a chat in line with what stands in the chat. While its service is away that has to wait,
// if need be until after a restart of the application; an agent at work ends its work first, for it would write down again
// what it is to forget. An agent that can't be told the chat anew forgets it, and learns what is left of it with its next
// message.

import { setTimeout as wait } from 'node:timers/promises';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { type OneAtATime, workQueue } from '../../../base/workQueue.ts';
import type { ControlEndpoint } from '../../../core/engines/worker/controls.ts';
import { replaceSessionHistory } from '../../../core/engines/worker/controls.ts';
import { type Conversation, transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { RuntimeState } from '../settings/runtimeState.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import type { Utterance } from '../transcripts/utterance.ts';
import { userTurnStarts, withoutTimelineEntries } from '../turns/message/replay.ts';
import { agentHistoryMessages } from './historyWriteback.ts';

export interface AgentMemoryNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly transcripts: Pick<TranscriptStore, 'getTranscript' | 'readTranscript'>;
  readonly runtimeState: RuntimeState;
  readonly runtime: ControlEndpoint;
  /** Fails while the service is away. */
  readonly eraseSession: (sessionId: string) => Promise<unknown>;
  /** Of an agent that knows earlier turns only as long as its session lives. */
  readonly endSession: (sessionId: string) => void;
  readonly isAtWork: (sessionId: string) => boolean;
  /** A turn runs or is about to: its message isn't the agent's yet. */
  readonly isBusy: (conversationId: string) => boolean;
  readonly log: Log;
}

const LOOK_EVERY_MS = 250;

export class AgentMemory {
  readonly #needs: AgentMemoryNeeds;
  /** By session. */
  readonly #queues = new Map<string, OneAtATime>();
  readonly #waiting = new Set<string>();

  constructor(needs: AgentMemoryNeeds) {
    this.#needs = needs;
  }

  /**
   * Of chats, whose sessions have their ids: something that their agents know no longer stands there. All are noted before
   * the first is corrected, so that none is lost when the application ends meanwhile.
   */
  readonly forget = async (...conversationIds: readonly string[]): Promise<void> => {
    const { runtimeState } = this.#needs;
    for (const id of conversationIds) runtimeState.markHistoryWritebackPending(id);
    for (const id of conversationIds) {
      // Whoever corrects it right now has read the chat before this change.
      await this.alone(id, async () => runtimeState.markHistoryWritebackPending(id));
      await this.settle(id);
    }
  };

  /** To be called whenever the service is ready. Never fails. */
  async flushPendingHistoryWriteback(): Promise<void> {
    for (const id of this.#needs.runtimeState.listHistoryWritebackPending()) await this.settle(id);
  }

  /** To be called before a conversation's agent gets a message. Never fails. */
  readonly settle = async (id: string): Promise<void> => {
    if (!this.#isOutdated(id)) return;
    if (this.#needs.isAtWork(id)) void this.#settleAfterWork(id);
    else await this.alone(id, async () => this.#isOutdated(id) && this.#correct(id));
  };

  /** While the work goes on, nobody else changes what the session's agent remembers. */
  readonly alone = <Result>(sessionId: string, work: () => Promise<Result>): Promise<Result> => {
    const queue = this.#queues.get(sessionId) ?? workQueue();
    this.#queues.set(sessionId, queue);
    return queue(work);
  };

  #isOutdated(id: string): boolean {
    return this.#needs.runtimeState.listHistoryWritebackPending().includes(id);
  }

  async #settleAfterWork(id: string): Promise<void> {
    if (this.#waiting.has(id)) return;
    this.#waiting.add(id);
    while (this.#needs.isAtWork(id) || this.#needs.isBusy(id)) await wait(LOOK_EVERY_MS, undefined, { ref: false });
    this.#waiting.delete(id);
    await this.settle(id);
  }

  async #correct(id: string): Promise<void> {
    const { conversations, runtimeState, endSession, eraseSession, log } = this.#needs;
    try {
      const conversation = await conversations.get(id);
      const chat = conversation?.kind === 'single' ? conversation : undefined;
      // Chats of earlier versions have sessions of other names.
      const sessionId = chat ? transcriptRefOf(chat) : id;
      endSession(sessionId);
      const isTold = chat !== undefined && (await this.#writeBack(chat));
      if (!isTold) await eraseSession(sessionId);
      if (!conversation) runtimeState.forgetConversationRuntime(id);
      else {
        if (isTold) runtimeState.clearPrefillOnNextTurn(id);
        else runtimeState.markPrefillOnNextTurn(id);
        runtimeState.clearHistoryWritebackPending(id);
      }
    } catch (error) {
      log.warn('conversation', 'An agent will learn later what a chat says', {
        sessionId: id,
        error: messageOf(error),
      });
    }
  }

  /** False when this agent can't be told. Fails when it can't be told now. */
  async #writeBack(conversation: Conversation): Promise<boolean> {
    const { transcripts, runtime, isBusy, log } = this.#needs;
    const transcriptRef = transcriptRefOf(conversation);
    await transcripts.readTranscript(transcriptRef);
    const utterances = transcripts.getTranscript(transcriptRef);
    const known = isBusy(conversation.id) ? withoutUnanswered(utterances) : utterances;
    const answer = await replaceSessionHistory(runtime, transcriptRef, agentHistoryMessages(known));
    if (answer.ok && answer.data.ok) return true;
    const reason = answer.ok ? answer.data.reason : answer.reason;
    if (reason === 'busy' || reason === 'unavailable') throw new CodedError('AGENT_AWAY', reason);
    log.info('conversation', '[history] 本地记录没能写回运行时', { conversationId: conversation.id, reason });
    return false;
  }
}

/** Without a message that is on its way. */
function withoutUnanswered(utterances: readonly Utterance[]): readonly Utterance[] {
  const start = userTurnStarts(utterances).at(-1);
  const isAnswered = withoutTimelineEntries(utterances.slice(start)).some(({ speakerId }) => speakerId !== 'user');
  return isAnswered ? utterances : utterances.slice(0, start);
}
