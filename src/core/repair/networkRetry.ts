// Tries a repair again that failed for want of a network: after a while, then after longer ones, and not before the
// computer is online.

import type { EngineRepairTrigger } from './ladder.ts';

const SECOND = 1000;
const MINUTE = 60 * SECOND;
export const NETWORK_RETRY_DELAYS_MS: readonly number[] = [30 * SECOND, 2 * MINUTE, 10 * MINUTE, 30 * MINUTE];
export const OFFLINE_WAIT_CAP_MS = 60 * MINUTE;
export const OFFLINE_POLL_MS = 10 * SECOND;

const SUFFIX = ' (network retry';

export interface NetworkRetryNeeds {
  now(): number;
  /** Gives the function that takes it back. */
  schedule(action: () => void, milliseconds: number): () => void;
  isOnline(): boolean;
  isRepairing(): boolean;
  repair(trigger: EngineRepairTrigger): void;
  /** When the next one is due; nothing when there is none any more. */
  onChange(nextRetryAt: number | undefined, note?: string): void;
}

interface PendingRetry {
  readonly trigger: EngineRepairTrigger;
  /** How many there were before. */
  readonly attempt: number;
  offlineSince?: number;
  cancel?: () => void;
}

export class NetworkRetry {
  readonly #needs: NetworkRetryNeeds;
  #pending: PendingRetry | undefined;

  constructor(needs: NetworkRetryNeeds) {
    this.#needs = needs;
  }

  /** The repair that this report began has failed for want of a network. */
  arm(trigger: EngineRepairTrigger): void {
    const attempt = this.#pending?.trigger === trigger ? this.#pending.attempt : 0;
    this.#pending?.cancel?.();
    const delay = NETWORK_RETRY_DELAYS_MS[attempt];
    if (delay === undefined) this.#giveUp();
    else this.#wait({ trigger, attempt }, delay);
  }

  /** Whether there was one. */
  drop(): boolean {
    const wasPending = this.#pending !== undefined;
    this.#pending?.cancel?.();
    this.#pending = undefined;
    return wasPending;
  }

  #wait(pending: PendingRetry, delay: number): void {
    const { now, onChange, schedule } = this.#needs;
    this.#pending = pending;
    onChange(now() + delay);
    pending.cancel = schedule(() => this.#fire(pending), delay);
  }

  #fire(pending: PendingRetry): void {
    const { isOnline, isRepairing, now, repair } = this.#needs;
    if (this.#pending !== pending || isRepairing()) return;
    if (!isOnline()) {
      pending.offlineSince ??= now();
      if (now() - pending.offlineSince >= OFFLINE_WAIT_CAP_MS) this.#giveUp();
      else this.#wait(pending, OFFLINE_POLL_MS);
      return;
    }
    const attempt = pending.attempt + 1;
    const [source = ''] = pending.trigger.source.split(SUFFIX);
    const trigger = { ...pending.trigger, source: `${source}${SUFFIX} ${attempt})`, force: true };
    this.#pending = { trigger, attempt };
    repair(trigger);
  }

  #giveUp(): void {
    this.#pending = undefined;
    this.#needs.onChange(undefined, 'network retries exhausted');
  }
}
