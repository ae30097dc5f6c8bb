// Follows every text that was offered to a running turn until its fate is known, so that it reaches the agent exactly
// once: as part of the turn or, when the turn did not take it, as a message of its own. The agent's receipts may come
// before, after or instead of the answer to the offer.

import { normalizeSteerText } from '../../../../core/engines/protocol/warnings.ts';
import type { SteerOutcome } from '../../../../core/engines/session.ts';
import type { TurnState } from '../runningTurns.ts';
import type { SteerQueue, SteerText } from './steerQueue.ts';

const MAX_PENDING_ACKS = 50;

export type SteerVerdict =
  /** The turn has it. */
  | 'merged'
  /** A receipt or the turn's end will tell. */
  | 'awaiting'
  /** The user stopped the turn. */
  | 'dropped'
  /** It has to go out after the turn. */
  | 'retry';

interface Offer extends SteerText {
  readonly turn: TurnState;
  isDelivered: boolean;
  /** The user has deleted it. */
  isTakenBack: boolean;
  /** What was heard of it before its offer was answered. */
  fate?: 'merged' | 'dropped' | 'retry';
}

export interface SteerAck {
  /** Counts once; a later call gives the same verdict. */
  settle(outcome: SteerOutcome): SteerVerdict;
}

export class SteerReceipts {
  readonly #queue: SteerQueue;
  readonly #offers = new Map<string, readonly Offer[]>();
  /** Texts that wait in the queue although the turn may still take them. */
  readonly #uncertain = new Map<string, readonly string[]>();

  constructor(queue: SteerQueue) {
    this.#queue = queue;
  }

  /** So many are under way that another one has to wait for the end of the turn. */
  isFull(conversationId: string): boolean {
    return this.#of(conversationId).length >= MAX_PENDING_ACKS;
  }

  /** To be called before the text is offered to the engine. */
  beginSteerAck(conversationId: string, steer: SteerText, turn: TurnState): SteerAck {
    const offer: Offer = { ...steer, turn, isDelivered: false, isTakenBack: false };
    this.#offers.set(conversationId, [...this.#of(conversationId), offer]);
    let verdict: SteerVerdict | undefined;
    return {
      settle: (outcome) => {
        verdict ??= this.#settle(conversationId, offer, outcome);
        return verdict;
      },
    };
  }

  /** The agent says that the turn took this text, which may be several that it joined. Gives how many were meant. */
  confirmSteerApplied(conversationId: string, text: string): number {
    const applied = normalizeSteerText(text);
    const offers = consecutive(this.#of(conversationId), applied);
    for (const offer of offers) this.#end(conversationId, offer, 'merged');
    if (offers.length > 0) return offers.length;

    const uncertain = this.#uncertain.get(conversationId) ?? [];
    if (!uncertain.includes(applied)) return 0;
    this.#uncertain.set(conversationId, uncertain.toSpliced(uncertain.indexOf(applied), 1));
    return this.#queue.removeQueuedSteer(conversationId, ({ text }) => text === applied) ? 1 : 0;
  }

  /** The agent says that the turn did not take this text. Gives it when it is to be queued now. */
  rejectSteer(conversationId: string, text: string): SteerText | undefined {
    const rejected = normalizeSteerText(text);
    const meant = this.#of(conversationId).filter((offer) => offer.text === rejected);
    const takenBack = meant.find(({ isTakenBack }) => isTakenBack);
    if (takenBack) {
      this.#end(conversationId, takenBack, 'dropped');
      return undefined;
    }
    const delivered = meant.find(({ isDelivered }) => isDelivered);
    if (delivered) this.#end(conversationId, delivered, 'retry');
    else {
      const offered = meant.find(({ fate }) => !fate);
      if (offered) offered.fate = 'retry';
    }
    return delivered;
  }

  /** At the turn's end: what it was given and did not take. */
  takeUnconfirmedSteers(conversationId: string, turn: TurnState): readonly SteerText[] {
    const offers = this.#of(conversationId).filter((offer) => offer.turn === turn);
    const delivered = offers.filter(({ isDelivered }) => isDelivered);
    for (const offer of offers) offer.fate ??= 'retry';
    for (const offer of delivered) this.#end(conversationId, offer, offer.isTakenBack ? 'dropped' : 'retry');
    return delivered.filter(({ isTakenBack }) => !isTakenBack).sort((one, other) => one.seq - other.seq);
  }

  /** The user has deleted a text whose fate isn't known: it doesn't go out again. Nothing when there is none. */
  takeBack(conversationId: string, lineId: string): SteerText | undefined {
    const offer = this.#of(conversationId).find((one) => one.lineId === lineId && !one.isTakenBack);
    if (offer) offer.isTakenBack = true;
    return offer;
  }

  /** Texts whose fate isn't known. */
  offeredSteers(conversationId: string): readonly SteerText[] {
    return this.#of(conversationId).filter(({ isTakenBack }) => !isTakenBack);
  }

  get conversations(): readonly string[] {
    return [...this.#offers.keys()];
  }

  /** The agent starts a turn of its own for the text. False when it was not offered. */
  takeOver(conversationId: string, steer: SteerText): boolean {
    const offer = this.#of(conversationId).find((one) => one === steer);
    if (offer) this.#end(conversationId, offer, 'merged');
    return offer !== undefined;
  }

  /** After a stop. Gives what was dropped. */
  dropSteerAcks(conversationId: string): readonly SteerText[] {
    const offers = this.#of(conversationId);
    const dropped = offers.filter(({ isDelivered, isTakenBack }) => isDelivered && !isTakenBack);
    for (const offer of offers) offer.fate = 'dropped';
    this.#offers.delete(conversationId);
    this.#uncertain.delete(conversationId);
    return dropped;
  }

  #settle(conversationId: string, offer: Offer, outcome: SteerOutcome): SteerVerdict {
    if (offer.fate === 'merged' || outcome === 'merged') {
      this.#end(conversationId, offer, 'merged');
      return 'merged';
    }
    if (outcome === 'delivered' && !offer.fate) {
      offer.isDelivered = true;
      return 'awaiting';
    }
    const { fate = 'retry' } = offer;
    this.#end(conversationId, offer, fate);
    // An agent that says nothing in time may still take the text.
    if (fate === 'retry' && outcome === 'unsupported') {
      const uncertain = [...(this.#uncertain.get(conversationId) ?? []), offer.text];
      this.#uncertain.set(conversationId, uncertain.slice(-MAX_PENDING_ACKS));
    }
    return fate;
  }

  #of(conversationId: string): readonly Offer[] {
    return this.#offers.get(conversationId) ?? [];
  }

  #end(conversationId: string, offer: Offer, fate: NonNullable<Offer['fate']>): void {
    offer.fate = fate;
    const others = this.#of(conversationId).filter((one) => one !== offer);
    if (others.length > 0) this.#offers.set(conversationId, others);
    else this.#offers.delete(conversationId);
  }
}

/** The offers that make up the text, one after the other. */
function consecutive(offers: readonly Offer[], text: string): readonly Offer[] {
  for (const start of offers.keys()) {
    let end = start;
    let joined = '';
    while (joined.length < text.length && end < offers.length) {
      joined += `${end > start ? '\n' : ''}${offers[end]?.text}`;
      end += 1;
    }
    if (end > start && joined === text) return offers.slice(start, end);
  }
  return [];
}
