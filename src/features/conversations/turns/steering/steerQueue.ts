// Texts that the user wrote while a turn ran and that go out after it, in the order in which they were written.

import { normalizeSteerText } from '../../../../core/engines/protocol/warnings.ts';

export const MAX_STEER_QUEUE = 20;

export interface SteerText {
  readonly text: string;
  /** Grows with every text that was written; one that comes back keeps its place. */
  readonly seq: number;
}

export class SteerQueue {
  readonly #queues = new Map<string, readonly SteerText[]>();
  #lastSeq = 0;

  nextSteerSeq(): number {
    this.#lastSeq += 1;
    return this.#lastSeq;
  }

  /** False when the queue is full; `force` is for a text that was accepted before. */
  enqueueSteer(
    conversationId: string,
    text: string,
    { seq = this.nextSteerSeq(), force = false }: { readonly seq?: number; readonly force?: boolean } = {},
  ): boolean {
    const queue = this.queuedSteers(conversationId);
    const steered = normalizeSteerText(text);
    if (!conversationId || !steered || (!force && queue.length >= MAX_STEER_QUEUE)) return false;
    const place = queue.findLastIndex((queued) => queued.seq <= seq) + 1;
    this.#queues.set(conversationId, queue.toSpliced(place, 0, { text: steered, seq }));
    return true;
  }

  /** False when no such text waits. */
  removeQueuedSteer(conversationId: string, text: string): boolean {
    const queue = this.queuedSteers(conversationId);
    const steered = normalizeSteerText(text);
    const place = queue.findIndex((queued) => queued.text === steered);
    if (place < 0) return false;
    if (queue.length === 1) this.#queues.delete(conversationId);
    else this.#queues.set(conversationId, queue.toSpliced(place, 1));
    return true;
  }

  queuedSteers(conversationId: string): readonly SteerText[] {
    return this.#queues.get(conversationId) ?? [];
  }

  /** The whole queue as one message; the queue is empty then. */
  drainSteerQueue(conversationId: string): string {
    const queue = this.queuedSteers(conversationId);
    this.#queues.delete(conversationId);
    return queue.map(({ text }) => text).join('\n\n');
  }
}
