// Takes a user's message from a page and hands it to the conversation's turns. The page gets its answer at once; what goes
// wrong later shows in the conversation. The same message, by its request id, is sent once, also after a restart.

import { randomUUID } from 'node:crypto';
import { CodedError } from '../../../base/codedError.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { validatePayload } from '../../../bridge/payloadChecks.ts';
import type { SendAnswer } from '../../../bridge/requests/conversations.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import type { AuthState } from '../../../core/accounts/accountContext.ts';
import { parseReviewRequest } from '../../../core/engines/protocol/review.ts';
import { transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { ConversationOrchestrator, SendOptions } from '../turns/orchestrator.ts';
import { reportSendFailure, type SendFailureNeeds } from '../turns/sendFailure.ts';

/**
 * Longer ids aren't shortened but replaced by a random one.
 */
const MAX_REQUEST_ID = 128;

export interface MessageSendingNeeds extends SendFailureNeeds {
  readonly conversations: SendFailureNeeds['conversations'] & Pick<ConversationStore, 'update'>;
  readonly orchestrator: Pick<ConversationOrchestrator, 'sendUserMessage'>;
  /** Fails when one of them can't be used. */
  readonly validateConversationConnectorIds?: (requested: unknown) => Promise<readonly string[]>;
  /** Nothing when the text is for the employee. */
  readonly answerUsageQuestion?: (conversationId: string, text: string) => Promise<{ entryId: string } | undefined>;
  readonly authState: Readonly<AuthState>;
  readonly now?: () => number;
}

/**
 * Checks a message while the page waits, then delivers it in the background. Two guards stop a
 * repeated request id: the set of messages in flight, and the ids noted in the transcript, which
 * also hold after a restart.
 */
export class MessageSending {
  readonly #needs: MessageSendingNeeds;
  /** Messages whose turn hasn't ended yet. */
  readonly #inFlight = new Set<string>();

  constructor(needs: MessageSendingNeeds) {
    this.#needs = needs;
  }

  /**
   * Whatever fails before delivery starts rejects the page's request; later errors go to
   * reportSendFailure.
   */
  async send(payload: Sent<'CONVERSATION_SEND_MESSAGE'>): Promise<SendAnswer> {
    const { authState } = this.#needs;
    requireSignIn(authState);
    validatePayload(payload, 'CONVERSATION_SEND_MESSAGE', { id: 'string', content: 'string' });
    const { id, content } = payload;
    if (content.trim() === '') {
      throw new CodedError('INVALID_PAYLOAD', t('CONVERSATION_SEND_MESSAGE: content 不能为空'));
    }
    const review = parseReviewRequest(payload.review);
    // A review that is missing or null is fine; one that is given but can't be parsed is refused
    // rather than sent as a plain message.
    if (!review && (payload.review ?? null) !== null) {
      throw new CodedError('INVALID_PAYLOAD', t('CONVERSATION_SEND_MESSAGE: review 目标不合法'));
    }
    const modelContext = text(payload.modelContext);
    // Holds only what was really given, because the test for a usage question below counts its
    // keys.
    const options = { ...(review && { review }), ...(modelContext.trim() && { modelContext }) };
    // Comes before delivery, so the choice is stored by the time this message's turn begins.
    const hasNewConnectors = await this.#chooseConnectors(id, payload.connectorIds);
    // A message with new connectors, a review or model context always goes to the employee. If no
    // usage answer comes back, the message is delivered as usual.
    if (payload.usageAnswer === true && !hasNewConnectors && Object.keys(options).length === 0) {
      const usage = await this.#needs.answerUsageQuestion?.(id, content);
      if (usage) return { ok: true, usageAnswer: usage.entryId };
    }
    const requestId = requestIdOf(payload.requestId);
    // The same request id in another conversation or from another device is another message.
    const key = `${authState.deviceId}:${id}:${requestId}`;
    // Nothing is awaited between this check and the add, so two equal requests can't both get
    // through. The second one is answered with ok as well.
    if (!this.#inFlight.has(key)) {
      this.#inFlight.add(key);
      // Not awaited, so the page needn't wait for the turn. The key is dropped once delivery has
      // ended, whether it was sent, skipped or failed.
      void this.#deliver(id, content, { ...options, requestId }).finally(() => this.#inFlight.delete(key));
    }
    return { ok: true };
  }

  /** For this message and all later ones. False when the page made no choice. */
  async #chooseConnectors(conversationId: string, requested: unknown): Promise<boolean> {
    const { conversations, validateConversationConnectorIds } = this.#needs;
    // Only undefined means no choice. An empty list is passed on to the validation like any other.
    if (requested === undefined || !validateConversationConnectorIds) return false;
    const connectorIds = await validateConversationConnectorIds(requested);
    // Validation comes first, so a refused list leaves the stored connectors as they were.
    if (await conversations.update(conversationId, { connectorIds })) return true;
    throw new CodedError('CONVERSATION_NOT_FOUND', t('对话不存在'));
  }

  /** Never fails. */
  async #deliver(
    conversationId: string,
    content: string,
    options: SendOptions & { readonly requestId: string },
  ): Promise<void> {
    const { orchestrator, now = Date.now } = this.#needs;
    // Taken before anything is awaited, so a failure report carries the time of sending and not
    // that of the failure.
    const sentAt = now();
    try {
      // Finds a message from an earlier run, when the set in memory is empty again.
      if (await this.#wasSent(conversationId, options.requestId)) return;
      await orchestrator.sendUserMessage(conversationId, content, options);
    } catch (error) {
      await reportSendFailure(this.#needs, { conversationId, content, sentAt }, error);
    }
  }

  async #wasSent(conversationId: string, requestId: string): Promise<boolean> {
    const conversation = await this.#needs.conversations.get(conversationId);
    if (!conversation) return false;
    // Looks at the newest utterances only, not at the whole transcript.
    const utterances = this.#needs.transcripts.getNewest(transcriptRefOf(conversation));
    // The meta may hold one id or a list of them: 'r1' and ['r1', 'r2'] both become a flat list. A
    // missing id gives [undefined], which equals no string.
    return utterances.some(({ meta }) => [meta?.requestId].flat().includes(requestId));
  }
}

export function requireSignIn({ authenticated }: Readonly<AuthState>): void {
  if (!authenticated) throw new CodedError('AUTH_REQUIRED', t('请先登录后再使用'));
}

/**
 * An id made here is new each time, so a message sent without a usable id is never taken for a
 * repeat.
 */
const requestIdOf = (given: unknown): string =>
  typeof given === 'string' && given !== '' && given.length <= MAX_REQUEST_ID ? given : randomUUID();
