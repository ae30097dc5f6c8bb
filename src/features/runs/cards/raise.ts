// The one way in which a card comes before a person, whoever asks.

import type { HumanDecision } from '../../workflow/engine/executors.ts';
import { type CardFace, type CardIo, cardKey } from './cardIo.ts';

export interface RaisedCard {
  /** A step's id, or one of the run's own cards. */
  readonly cardId: string;
  readonly nodeName: string;
  readonly card: CardFace;
  readonly signal?: AbortSignal | undefined;
}

/** Waits for the answer. A run that is stopped meanwhile counts as a plain no; the card is gone then. */
export function raiseCard(
  io: CardIo,
  { cardId, nodeName, card, signal }: RaisedCard,
): Promise<boolean | HumanDecision> {
  if (signal?.aborted) return Promise.resolve(false);
  const { promise, resolve } = Promise.withResolvers<boolean | HumanDecision>();
  const nodeId = io.freeCardId?.(cardId) ?? cardId;
  const stop = () => resolve(false);
  io.emitEvent({ kind: 'human-confirm-requested', nodeId, nodeName, humanConfirm: { ...card, nodeId } });
  const takeAway = io.registerHumanConfirmResolver(cardKey(io.runId(), nodeId), resolve);
  signal?.addEventListener('abort', stop, { once: true });
  return promise.finally(() => {
    signal?.removeEventListener('abort', stop);
    takeAway();
  });
}
