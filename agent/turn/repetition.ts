// Notices a model that makes the same call again and again and gets the same result: each round is paid for.

import { sha256Hex } from '../../src/base/digest.ts';
import type { ToolCall, ToolMessage } from '../model/message.ts';

const TOLD_AT = 3;
/** Waiting for something takes a few equal looks. */
const MOST = 10;
const HINT =
  '[This same call has given this same result several times. Do something else, or tell the user what stands in the way.]';

export class Repetition {
  readonly #counts = new Map<string, number>();
  #most = 0;

  get isHopeless(): boolean {
    return this.#most >= MOST;
  }

  /** The result as the model gets it. */
  note({ name, input }: ToolCall, result: ToolMessage): ToolMessage {
    const key = sha256Hex(JSON.stringify([name, input, result.content]));
    const count = (this.#counts.get(key) ?? 0) + 1;
    this.#counts.set(key, count);
    this.#most = Math.max(this.#most, count);
    return count < TOLD_AT ? result : { ...result, content: `${result.content}\n${HINT}` };
  }
}
