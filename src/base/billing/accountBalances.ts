// The credits of one signed-in account, fetched at most once a minute and by one request at a time. Fetching never
// fails: what can't be learned counts as unknown. When another account signs in, a new one of these takes its place.

import { parseQuota } from './units.ts';

export interface BillingSource {
  /** Quotas as decimal texts; a missing one is unknown. Nothing when signed out. */
  getBillingSummary?(): Promise<{ readonly quota?: string; readonly bonusQuota?: string } | null | undefined>;
}

const FRESH_MS = 60_000;
const RETRY_AFTER_FAIL_MS = 10_000;

export class AccountBalances {
  /** A clock that never goes back. */
  readonly #now: () => number;
  readonly #changed: () => void;
  #fetchedAt = Number.NEGATIVE_INFINITY;
  #failedAt = Number.NEGATIVE_INFINITY;
  #fetching: Promise<void> | undefined;
  #payQuota: bigint | undefined;
  #bonusQuota: bigint | undefined;
  /** Free credits ran out at this quota and count as used up until there are more; "pending" until the next fetch. */
  #bonusFloor: bigint | 'pending' | undefined;

  constructor(now: () => number, changed: () => void) {
    this.#now = now;
    this.#changed = changed;
  }

  get payQuota(): bigint | undefined {
    return this.#payQuota;
  }

  get payIsEmpty(): boolean {
    return this.#payQuota !== undefined && this.#payQuota <= 0n;
  }

  get bonusIsExhausted(): boolean {
    return this.#bonusFloor !== undefined || (this.#bonusQuota !== undefined && this.#bonusQuota <= 0n);
  }

  get hasBonus(): boolean {
    return !this.bonusIsExhausted && this.#bonusQuota !== undefined;
  }

  /** A request failed because the free credits are used up, whatever the last fetch said. */
  noteBonusFailure(): void {
    this.#bonusFloor = 'pending';
    this.#changed();
  }

  refresh(source: BillingSource): Promise<void> {
    this.#fetching ??= this.#fetch(source);
    return this.#fetching;
  }

  /** Waits for balances that aren't older than a minute, but not long, and not right after a failed fetch. */
  async fresh(source: BillingSource, longestWaitMs: number): Promise<void> {
    if (this.#payQuota !== undefined && this.#isFresh()) return;
    if (this.#now() - this.#failedAt < RETRY_AFTER_FAIL_MS) return;
    const { promise: longEnough, resolve } = Promise.withResolvers<void>();
    const timer = setTimeout(resolve, longestWaitMs);
    await Promise.race([this.refresh(source), longEnough]);
    clearTimeout(timer);
  }

  #isFresh(): boolean {
    return this.#now() - this.#fetchedAt <= FRESH_MS;
  }

  async #fetch(source: BillingSource): Promise<void> {
    try {
      const summary = await source.getBillingSummary?.();
      if (!summary) throw new Error('no billing summary');
      this.#fetchedAt = this.#now();
      this.#payQuota = parseQuota(summary.quota);
      this.#bonusQuota = parseQuota(summary.bonusQuota);
      this.#settleBonusFloor(this.#bonusQuota ?? 0n);
    } catch {
      this.#failedAt = this.#now();
      if (!this.#isFresh()) this.#payQuota = this.#bonusQuota = undefined;
    } finally {
      this.#fetching = undefined;
    }
    this.#changed();
  }

  #settleBonusFloor(bonus: bigint): void {
    if (this.#bonusFloor === 'pending') this.#bonusFloor = bonus;
    else if (this.#bonusFloor !== undefined && bonus > this.#bonusFloor) this.#bonusFloor = undefined;
  }
}
