// All that a turn tells, in numbered frames. It runs whether or not somebody listens: whoever lost the connection takes the
// stream up again behind the last frame that arrived.

import { randomUUID } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import type { Loose } from '../../src/base/loose.ts';
import { CAPABILITIES, PROTOCOL_VERSION, type StreamFrame } from '../contract.ts';

const KEEPALIVE_MS = 15_000;
/** For whoever missed the end. */
const KEPT_AFTER_END_MS = 60_000;
/** Of frames that are kept for whoever comes back. */
const MAX_KEPT_CHARS = 32 * 1024 * 1024;

const headers = {
  'content-type': 'text/event-stream',
  'cache-control': 'no-store',
  'x-quorvane-protocol-negotiated': PROTOCOL_VERSION,
  'x-quorvane-protocol-features': CAPABILITIES.join(','),
};

const message = (frame: StreamFrame | Loose, stream_seq: number) =>
  `data: ${JSON.stringify({ ...frame, stream_seq })}\n\n`;

export class TurnStream {
  /** Names the turn before its first frame. */
  readonly runId = randomUUID();
  readonly turnId: string;
  readonly over: Promise<void>;
  readonly #end: () => void;
  readonly #listeners = new Set<ServerResponse>();
  #kept: string[] = [];
  #keptChars = 0;
  /** Of the latest frame. */
  #seq = 0;
  #isOver = false;
  #hasBegun = false;
  #isAnswered = false;

  constructor(turnId: string) {
    this.turnId = turnId;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.over = promise;
    this.#end = resolve;
  }

  get isOver(): boolean {
    return this.#isOver;
  }

  /** The person's turn is over, and the agent goes on by itself. */
  get isAnswered(): boolean {
    return this.#isAnswered;
  }

  take(frame: StreamFrame | Loose): void {
    const { type, turn_id, more, state } = frame as Loose;
    this.#hasBegun ||= turn_id === this.turnId;
    // Of what the agent did before.
    if (!this.#hasBegun && (turn_id || type === 'stateChange')) return;
    this.#tell(frame);
    const isComplete = type === 'complete';
    this.#isAnswered ||= isComplete;
    if ((isComplete && !more) || type === 'error' || (this.#isAnswered && type === 'stateChange' && state === 'idle')) {
      this.end();
    }
  }

  #tell(frame: StreamFrame | Loose): void {
    const told = message(frame, ++this.#seq);
    this.#kept.push(told);
    this.#keptChars += told.length;
    while (this.#keptChars > MAX_KEPT_CHARS) this.#keptChars -= this.#kept.shift()?.length ?? 0;
    for (const listener of this.#listeners) listener.write(told);
  }

  end(): void {
    this.#isOver = true;
    setTimeout(() => {
      this.#kept = [];
    }, KEPT_AFTER_END_MS).unref();
    for (const listener of this.#listeners) listener.end();
    this.#end();
  }

  /** Tells what came after this frame, then what comes. */
  follow(response: ServerResponse, afterSeq: number): void {
    response.writeHead(200, { ...headers, 'x-quorvane-stream-run': this.runId });
    const first = this.#seq - this.#kept.length + 1;
    if (afterSeq + 1 < first) response.write(message({ type: 'streamGap' }, afterSeq));
    else for (const told of this.#kept.slice(afterSeq + 1 - first)) response.write(told);
    if (this.#isOver) {
      response.end();
      return;
    }
    response.flushHeaders();
    const keepAlive = setInterval(() => response.write(': alive\n\n'), KEEPALIVE_MS);
    this.#listeners.add(response);
    response.on('close', () => {
      clearInterval(keepAlive);
      this.#listeners.delete(response);
    });
  }
}
