// Knows when the agent waits for the network: from its notice on until any other frame comes.

import { CODES, WAITING_NETWORK_DETAIL } from '../../../../agent/contract.ts';
import type { Frame } from '../protocol/frames.ts';

export class NetworkWait {
  #since: number | undefined;

  get isUnderWay(): boolean {
    return this.#since !== undefined;
  }

  /** Gives the length of the wait when this frame shows that the network is back. */
  hear(frame: Frame): number | undefined {
    if (frame.type === 'stateChange' && frame.detail === WAITING_NETWORK_DETAIL) {
      this.#since ??= performance.now();
      return undefined;
    }
    const since = this.#since;
    this.#since = undefined;
    return since === undefined || frame.code === CODES.networkWaitExhausted
      ? undefined
      : Math.round(performance.now() - since);
  }

  end(): void {
    this.#since = undefined;
  }
}
