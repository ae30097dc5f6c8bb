// Tells the notification center what waits for people in conversations, what waits no more, and which turns have ended. A
// notice that can't be shown changes nothing for the turn.

import type { ConversationStore } from '../../conversationStore.ts';
import type { Utterance } from '../../transcripts/utterance.ts';
import type { RunningTurns } from '../runningTurns.ts';

/** The request ids of replies that ask something begin with it. */
const REPLY_QUESTION_PREFIX = 'reply:';

export interface NotificationCenter {
  questionAsked(question: {
    readonly conversationId: string;
    readonly requestId: string;
    readonly question: string;
    readonly title?: string | undefined;
  }): unknown;
  questionClosed(requestId: string): unknown;
  closeQuestionsFor(conversationId: string, requestIdPrefix?: string): unknown;
  closeApprovalsWhere(isMeant: (approval: { readonly conversationId?: string | undefined }) => boolean): unknown;
  turnCompleted(turn: {
    readonly conversationId: string;
    readonly title?: string | undefined;
    readonly preview: string;
    readonly durationMs: number;
    readonly failed: boolean;
  }): unknown;
}

export interface DesktopNoticesNeeds {
  readonly notificationCenter?: NotificationCenter;
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly turns: Pick<RunningTurns, 'isImConversation'>;
}

/** None of these ever fails. */
export class DesktopNotices {
  readonly #needs: DesktopNoticesNeeds;

  constructor(needs: DesktopNoticesNeeds) {
    this.#needs = needs;
  }

  /** A turn has written its reply, which may ask something. */
  async replied(
    conversationId: string,
    { id, content, pendingHumanInput }: Pick<Utterance, 'id' | 'content' | 'pendingHumanInput'>,
    turn: { readonly startedAt: number; readonly failed: boolean },
  ): Promise<void> {
    await this.#tell((center) => center.closeQuestionsFor(conversationId, REPLY_QUESTION_PREFIX));
    if (pendingHumanInput) await this.questionAsked(conversationId, REPLY_QUESTION_PREFIX + id, content);
    else await this.notifyTurnComplete(conversationId, content, performance.now() - turn.startedAt, turn.failed);
  }

  /** Whoever wrote from a chat program gets the reply there. */
  async notifyTurnComplete(conversationId: string, preview: string, durationMs: number, failed: boolean) {
    await this.#tell((center) => center.closeApprovalsWhere((approval) => approval.conversationId === conversationId));
    if (this.#needs.turns.isImConversation(conversationId)) return;
    await this.#tell(async (center) => {
      const title = await this.#titleOf(conversationId);
      await center.turnCompleted({ conversationId, title, preview, durationMs, failed });
    });
  }

  async questionAsked(conversationId: string, requestId: string, question: string): Promise<void> {
    await this.#tell(async (center) => {
      const title = await this.#titleOf(conversationId);
      await center.questionAsked({ conversationId, requestId, question, title });
    });
  }

  async questionClosed(requestId: string): Promise<void> {
    await this.#tell((center) => center.questionClosed(requestId));
  }

  /** For a conversation that is gone. */
  async forget(conversationId: string): Promise<void> {
    await this.#tell((center) => center.closeQuestionsFor(conversationId));
    await this.#tell((center) => center.closeApprovalsWhere((approval) => approval.conversationId === conversationId));
  }

  async #titleOf(conversationId: string): Promise<string | undefined> {
    return (await this.#needs.conversations.get(conversationId))?.title;
  }

  async #tell(tell: (center: NotificationCenter) => unknown): Promise<void> {
    const { notificationCenter } = this.#needs;
    try {
      if (notificationCenter) await tell(notificationCenter);
    } catch {
      // The conversation shows the same.
    }
  }
}
