// The cards that wait for somebody, and what people didn't want in which conversation. In memory only: a card is gone after a
// restart, and nothing of one account shows in another.

import { randomUUID } from 'node:crypto';
import type { ElicitationAction } from '../../core/engines/session.ts';

export interface OpenCard {
  readonly requestId: string;
  readonly conversationId: string;
  /** What it is about: a connector's id, a skill's, or a requirement's key. */
  readonly subject: string;
  /** Takes the card from the window. */
  readonly settle: () => void;
}

export interface CardResult {
  readonly ok: boolean;
  /** For people. */
  readonly message?: string;
  /** The card stays, for another try. */
  readonly retryable?: boolean;
}

export interface CardWords {
  /** Begins the ids of these cards. */
  readonly prefix: string;
  readonly expired: () => string;
  readonly busy: () => string;
}

export const again = (message: string): CardResult => ({ ok: false, retryable: true, message });

export class OpenCards<Card extends OpenCard> {
  readonly #words: CardWords;
  readonly #onDeclined: (conversationId: string, subject: string) => void;
  readonly #cards = new Map<string, Card>();
  readonly #busy = new Set<string>();
  readonly #declined = new Map<string, Set<string>>();

  constructor(words: CardWords, onDeclined: (conversationId: string, subject: string) => void) {
    this.#words = words;
    this.#onDeclined = onDeclined;
  }

  newId(subject: string): string {
    return `${this.#words.prefix}${subject}:${randomUUID().slice(0, 8)}`;
  }

  /** Takes the place of an older one on the same subject. */
  open(card: Card): void {
    this.#settleAll(card.conversationId, card.subject);
    this.#cards.set(card.requestId, card);
  }

  /** False when nobody waits for it any more. */
  close({ requestId, settle }: Card): boolean {
    const wasOpen = this.#cards.delete(requestId);
    if (wasOpen) settle();
    return wasOpen;
  }

  /** Meanwhile it may have been declined, or the conversation deleted. */
  isOpen({ requestId }: Card): boolean {
    return this.#cards.has(requestId);
  }

  /** Null when it is none of these cards. `accept` does what the person agreed to, once at a time. */
  async answer(
    conversationId: string,
    requestId: string,
    action: ElicitationAction,
    accept: (card: Card) => Promise<CardResult>,
  ): Promise<CardResult | null> {
    if (!requestId.startsWith(this.#words.prefix)) return null;
    const card = this.#cards.get(requestId);
    if (card?.conversationId !== conversationId) return { ok: false, message: this.#words.expired() };
    if (action !== 'accept') {
      this.decline(conversationId, card.subject);
      return { ok: true };
    }
    if (this.#busy.has(requestId)) return again(this.#words.busy());
    this.#busy.add(requestId);
    try {
      return await accept(card);
    } finally {
      this.#busy.delete(requestId);
    }
  }

  /** It isn't asked for again in this conversation. */
  decline(conversationId: string, subject: string): void {
    this.#declined.set(conversationId, new Set(this.declinedIn(conversationId)).add(subject));
    this.#onDeclined(conversationId, subject);
    this.#settleAll(conversationId, subject);
  }

  declinedIn(conversationId: string): ReadonlySet<string> {
    return this.#declined.get(conversationId) ?? new Set();
  }

  /** The conversation is gone. */
  forget(conversationId: string): void {
    this.#declined.delete(conversationId);
    for (const card of [...this.#cards.values()]) if (card.conversationId === conversationId) this.close(card);
  }

  /** Another account is in use. */
  forgetAll(): void {
    this.#declined.clear();
    this.#cards.clear();
  }

  #settleAll(conversationId: string, subject: string): void {
    for (const card of [...this.#cards.values()]) {
      if (card.conversationId === conversationId && card.subject === subject) this.close(card);
    }
  }
}
