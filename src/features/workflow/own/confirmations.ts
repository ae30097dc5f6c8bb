// What runs of the account's own workflows ask people. A question waits until somebody answers or the run is stopped: silence
// never approves. It lives in memory; after a restart the run asks again.

import { CodedError } from '../../../base/codedError.ts';
import { present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { CardReply } from '../../../bridge/requests/taskRuns.ts';
import type { HumanConfirmRequest } from '../../../bridge/requests/tasks.ts';
import type { ConfirmContext, HumanDecision } from '../engine/executors.ts';
import { VARIABLE } from '../engine/run.ts';

export const confirmationKey = (runId: string, cardId: string): string => `${runId}:${cardId}`;

export interface ConfirmationAnswer extends CardReply {
  readonly runId: string;
  /** Of the card. */
  readonly nodeId: string;
}

interface Pending {
  readonly runId: string;
  readonly card: HumanConfirmRequest;
  /** An employee has to know something: neither "yes" nor "no" would help it. */
  readonly requireReply: boolean;
  readonly settle: (decision: HumanDecision) => void;
}

export interface ConfirmationListeners {
  readonly onAsked: (context: ConfirmContext, card: HumanConfirmRequest) => void;
  readonly onSettled: (runId: string, cardId: string) => void;
}

export class Confirmations {
  readonly #listeners: ConfirmationListeners;
  readonly #pending = new Map<string, Pending>();
  /** Who waits for a run's question, by run. */
  readonly #awaited = new Map<string, PromiseWithResolvers<void>>();

  constructor(listeners: ConfirmationListeners) {
    this.#listeners = listeners;
  }

  /** Not approved when the run is stopped meanwhile. */
  ask(question: string, context: ConfirmContext): Promise<HumanDecision> {
    const { detail, inputSnapshot, nodeId, options, requestId, requireComment, runId, signal } = context;
    const { approveEffect, approveLabel, rejectEffect, rejectLabel } = context;
    const cardId = requestId ?? nodeId;
    const requireReply = record(inputSnapshot[VARIABLE.agentQuestions])[cardId] !== undefined;
    const card: HumanConfirmRequest = present({
      ...{ nodeId: cardId, question, detail, options, requireComment },
      ...{ approveLabel, rejectLabel, approveEffect, rejectEffect },
      source: requireReply ? 'agent_request' : 'human_confirm_node',
    });
    const key = confirmationKey(runId, cardId);
    const { promise, resolve } = Promise.withResolvers<HumanDecision>();
    const stop = () => settle({ approved: false, respondedAt: Date.now() });
    const settle = (decision: HumanDecision) => {
      if (!this.#pending.delete(key)) return;
      signal.removeEventListener('abort', stop);
      this.#listeners.onSettled(runId, cardId);
      resolve(decision);
    };
    this.#pending.set(key, { runId, card, requireReply, settle });
    this.#listeners.onAsked(context, card);
    this.#awaited.get(runId)?.resolve();
    this.#awaited.delete(runId);
    if (signal.aborted) stop();
    else signal.addEventListener('abort', stop, { once: true });
    return promise;
  }

  /** Ends with the run's next question. */
  whenAsked(runId: string): Promise<void> {
    const awaited = this.#awaited.get(runId) ?? Promise.withResolvers<void>();
    this.#awaited.set(runId, awaited);
    return awaited.promise;
  }

  cardsOf(runId: string): readonly HumanConfirmRequest[] {
    return [...this.#pending.values()].filter((pending) => pending.runId === runId).map(({ card }) => card);
  }

  /** False when nobody waits for it any more. What lacks words is refused, and the question stays. */
  answer({ approved, nodeId, reply, runId, selectedOption, targetNodeIds }: ConfirmationAnswer): boolean {
    const pending = this.#pending.get(confirmationKey(runId, nodeId));
    if (!pending) return false;
    const words = { reply: text(reply).trim(), selectedOption: text(selectedOption).trim() };
    const hasWords = words.reply !== '' || words.selectedOption !== '';
    if (pending.requireReply && !(approved && hasWords)) {
      throw new CodedError('REPLY_MISSING', t('请补充所需信息并确认，当前专家仍在等待，不会继续执行'));
    }
    if (pending.card.requireComment && approved && !hasWords) {
      throw new CodedError('COMMENT_MISSING', t('这一步必须写下意见才能确认'));
    }
    pending.settle({ approved, ...words, targetNodeIds, respondedAt: Date.now() });
    return true;
  }
}
