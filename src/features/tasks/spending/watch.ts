// Watches what a run costs. Once it has cost what it may, the run pauses and a person is asked, with one card at a time.

import { setTimeout as wait } from 'node:timers/promises';
import type { GOVERNANCE_CONFIRM_OPTIONS } from '../../../bridge/vocabulary/longTaskCards.ts';
import { accrueSpend, type SpendCap, spendCapNow, spendCapReached, withGrant } from './cap.ts';

const LOOK_AGAIN_MS = 500;

type Answer = (typeof GOVERNANCE_CONFIRM_OPTIONS)['breaker_spend'][number];

/** What the watch asks of whoever drives the run. */
export interface SpendWatchIo {
  /** In yuan: what the run had cost when this watch began, and isn't to be counted again. */
  readonly initialSeen?: number;
  readonly cap: () => SpendCap | undefined;
  /** In yuan, all of the run so far. */
  readonly traceCostCny: () => number;
  /** Takes the place of the cap, now and after a restart. */
  readonly save: (cap: SpendCap) => void;
  /** Another card of the run is open. */
  readonly blocked: () => boolean;
  /** No further step begins, and what costs money at the moment ends. */
  readonly pause: () => void;
  readonly ask: (cap: SpendCap) => Promise<Answer>;
  readonly active: () => boolean;
  readonly resume: () => void;
  /** Ends the run, because of this cap. */
  readonly stop: (cap: SpendCap) => void;
  readonly sleep?: (ms: number) => Promise<unknown>;
}

export class SpendWatch {
  readonly #io: SpendWatchIo;
  /** The cost that is counted already, in yuan. */
  #seen: number;
  #asking: Promise<void> | undefined;

  constructor(io: SpendWatchIo) {
    this.#io = io;
    this.#seen = Math.max(0, io.initialSeen ?? 0);
  }

  /** A person is being asked. */
  get open(): boolean {
    return this.#asking !== undefined;
  }

  /** What may still be spent; nothing where there is no limit. */
  remaining(): number | undefined {
    const cap = this.#accrue();
    return cap && cap.limitOrvel > 0 ? spendCapNow(cap) - cap.usedOrvel : undefined;
  }

  /** To be called now and then. Ends at once, or when the person who had to be asked has answered. */
  async tick(): Promise<void> {
    const cap = this.#accrue();
    if (!this.#asking) {
      if (!cap || !spendCapReached(cap) || this.#io.blocked()) return;
      this.#asking = this.#ask(cap).finally(() => {
        this.#asking = undefined;
      });
    }
    await this.#asking;
  }

  /** For work that was ended because of the cap: whether it may go on. */
  async decide(): Promise<boolean> {
    const { active, blocked, sleep = wait } = this.#io;
    while (active()) {
      await this.tick();
      if (!active()) return false;
      const cap = this.#io.cap();
      if (!cap || !spendCapReached(cap)) return true;
      if (!this.open && !blocked()) return false;
      await sleep(LOOK_AGAIN_MS);
    }
    return false;
  }

  /** What was spent without a limit is never counted later. */
  #accrue(): SpendCap | undefined {
    const { cap: current, save, traceCostCny } = this.#io;
    const cap = current();
    const cost = traceCostCny();
    const spent = cost - this.#seen;
    if (!(spent > 0)) return cap;
    this.#seen = cost;
    if (!cap) return undefined;
    const accrued = accrueSpend(cap, spent);
    save(accrued);
    return accrued;
  }

  async #ask(cap: SpendCap): Promise<void> {
    const { active, ask, pause, resume, save, stop } = this.#io;
    pause();
    const answer = await ask(cap);
    if (!active()) return;
    // Somebody may have changed the limit meanwhile.
    const current = this.#io.cap();
    if (answer !== 'grant') return stop(current ?? cap);
    if (current && spendCapReached(current)) save(withGrant(current));
    resume();
  }
}
