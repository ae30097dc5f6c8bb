// What is settled for a turn before it starts and reaches the agent beside its message. Kept in memory until whoever
// settled it takes it back.

import { present } from '../../../base/loose.ts';
import type { ReviewRequest } from '../../../core/engines/protocol/review.ts';
import type { TurnOptions } from '../../../core/engines/protocol/turnFields.ts';
import { type EphemeralTurnContext, spliceTurnMessage, type TurnMessageParts } from './turnMessage.ts';

const EPHEMERAL_MAX_BLOCKS = 8;
const EPHEMERAL_MAX_BLOCK_CHARS = 32_000;
const EPHEMERAL_MAX_TOTAL_CHARS = 64_000;

export interface ComposedTurnMessage {
  /** The text to send. */
  readonly message: string;
  /** To be given to `clearTurnEphemeralContext` when the turn is over or is composed anew. */
  readonly registered?: EphemeralTurnContext;
}

export class ComingTurns {
  readonly #contexts = new Map<string, EphemeralTurnContext>();
  readonly #lightSessions = new Set<string>();
  readonly #reviews = new Map<string, ReviewRequest>();

  /** Blocks that are too many or too long to be told apart for the agent still stand in the message. */
  composeTurnMessage(sessionId: string, base: string, parts: TurnMessageParts): ComposedTurnMessage {
    const context = spliceTurnMessage(base, parts);
    if (sessionId === '' || !canRegister(context)) return { message: context.spliced };
    this.#contexts.set(sessionId, context);
    return { message: context.spliced, registered: context };
  }

  /** A registration that a newer one has replaced is gone already. */
  clearTurnEphemeralContext(sessionId: string, registered: EphemeralTurnContext | undefined): void {
    if (registered && this.#contexts.get(sessionId) === registered) this.#contexts.delete(sessionId);
  }

  /** The session's next turns need few tools, until this is switched off. */
  setTurnLightTurn(sessionId: string, on: boolean): void {
    if (on) this.#lightSessions.add(sessionId);
    else this.#lightSessions.delete(sessionId);
  }

  /** What the conversation's turn reviews; nothing when it is no review. */
  setTurnReview(conversationId: string, review: ReviewRequest | undefined): void {
    if (review) this.#reviews.set(conversationId, review);
    else this.#reviews.delete(conversationId);
  }

  turnFields(sessionId = '', conversationId = ''): Pick<TurnOptions, 'turnContext' | 'lightTurn' | 'review'> {
    const context = this.#contexts.get(sessionId);
    return present({
      turnContext: context && { ...context },
      lightTurn: this.#lightSessions.has(sessionId) || undefined,
      review: this.#reviews.get(conversationId),
    });
  }
}

function canRegister({ blocks }: EphemeralTurnContext): boolean {
  const lengths = blocks.map(({ content }) => content.length);
  return (
    lengths.length > 0 &&
    lengths.length <= EPHEMERAL_MAX_BLOCKS &&
    lengths.every((length) => length <= EPHEMERAL_MAX_BLOCK_CHARS) &&
    lengths.reduce((sum, length) => sum + length) <= EPHEMERAL_MAX_TOTAL_CHARS
  );
}
