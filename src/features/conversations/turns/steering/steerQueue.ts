// Texts that the user wrote while a turn ran and that go out after it, in the order in which they were written.

import type { ReviewRequest } from '../../../../core/engines/protocol/review.ts';

export const MAX_STEER_QUEUE = 20;

export interface SteerText {
  readonly text: string;
  /** Grows with every text that was written; one that comes back keeps its place. */
  readonly seq: number;
  /** Under which it stands in its transcript. */
  readonly lineId: string;
  readonly transcriptRef: string;
  /** What its turn reviews. Such a text is a message of its own. */
  readonly review?: ReviewRequest | undefined;
}

export class SteerQueue {
  readonly #queues = new Map<string, readonly SteerText[]>();
  #lastSeq = 0;

  nextSteerSeq(): number {
    this.#lastSeq += 1;
    return this.#lastSeq;
  }

  /** Texts that were accepted before still find room. */
  isFull(conversationId: string): boolean {
    return this.queuedSteers(conversationId).length >= MAX_STEER_QUEUE;
  }

  enqueueSteer(conversationId: string, steer: SteerText): void {
    const queue = this.queuedSteers(conversationId);
    const place = queue.findLastIndex(({ seq }) => seq <= steer.seq) + 1;
    this.#queues.set(conversationId, queue.toSpliced(place, 0, steer));
  }

  /** Takes out the first that is meant. */
  removeQueuedSteer(conversationId: string, isMeant: (steer: SteerText) => boolean): boolean {
    const queue = this.queuedSteers(conversationId);
    const place = queue.findIndex(isMeant);
    if (place >= 0) this.#keep(conversationId, queue.toSpliced(place, 1));
    return place >= 0;
  }

  queuedSteers(conversationId: string): readonly SteerText[] {
    return this.#queues.get(conversationId) ?? [];
  }

  /** Takes out what goes into the next message. */
  takeNextMessage(conversationId: string): readonly SteerText[] {
    const queue = this.queuedSteers(conversationId);
    const firstReview = queue.findIndex(({ review }) => review);
    const end = firstReview < 0 ? queue.length : Math.max(firstReview, 1);
    this.#keep(conversationId, queue.slice(end));
    return queue.slice(0, end);
  }

  drainSteerQueue(conversationId: string): readonly SteerText[] {
    const queue = this.queuedSteers(conversationId);
    this.#queues.delete(conversationId);
    return queue;
  }

  /** Where something waits. */
  get conversations(): readonly string[] {
    return [...this.#queues.keys()];
  }

  #keep(conversationId: string, queue: readonly SteerText[]): void {
    if (queue.length > 0) this.#queues.set(conversationId, queue);
    else this.#queues.delete(conversationId);
  }
}
