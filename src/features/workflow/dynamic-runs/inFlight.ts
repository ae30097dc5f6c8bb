// All runs of helpers that somebody watches at the moment, the one way to stop them, and what the runs may cost to which they
// belong.

import type { DynamicAgent } from '../../../../agent/contract.ts';
import type { TokenUsage } from '../scale-out/dynamicRun.ts';

/** "ceiling" and "spend_limit": too many tokens, too much money. "cancel": nobody wants the result any more. */
export type StopReason = 'ceiling' | 'spend_limit' | 'cancel';

export interface HelperRun {
  /** The service's, or "remote:" and the name of the work that another machine does. */
  readonly id: string;
  /** The workflow's run to which it belongs. */
  readonly owner: string;
  readonly nodeId: string;
  readonly remote: boolean;
  readonly model?: string | undefined;
  /** What it may spend before we stop it; nothing: no limit. */
  readonly ceiling?: number | undefined;
  /** What earlier rounds of the same work have spent. */
  readonly before: TokenUsage;
  /** What it has spent, as far as is known. */
  live: TokenUsage;
  agents: readonly DynamicAgent[];
  stopReason?: StopReason | undefined;
  /** The service was restarted to end it. */
  isForceKilled?: boolean;
  readonly stop: (reason: StopReason) => void;
}

/** Watches what a workflow's run may cost. */
export interface OwnerSpend {
  /** In Orvel; nothing where there is no limit. */
  remaining(): number | undefined;
  /** Waits for the person who is asked whether the run may cost more. */
  decide(): Promise<boolean>;
}

export class HelperRuns {
  readonly #runs = new Map<string, HelperRun>();
  /** By the workflow's run. */
  readonly #spending = new Map<string, OwnerSpend>();

  /** Gives the function that ends it. */
  watchSpending(owner: string, spend: OwnerSpend): () => void {
    this.#spending.set(owner, spend);
    return () => void this.#spending.delete(owner);
  }

  /** Nothing where nobody watches. */
  ownerSpend(owner: string): OwnerSpend | undefined {
    return this.#spending.get(owner);
  }

  track(run: HelperRun): void {
    this.#runs.set(run.id, run);
  }

  untrack(id: string): void {
    this.#runs.delete(id);
  }

  get inFlight(): readonly HelperRun[] {
    return [...this.#runs.values()];
  }

  /** False when there is no such run. */
  requestStop(id: string, reason: StopReason): boolean {
    const run = this.#runs.get(id);
    if (!run) return false;
    if (run.stopReason) return true;
    run.stopReason = reason;
    run.stop(reason);
    return true;
  }

  /** Gives how many there were. */
  stopOwnerRuns(owner: string, reason: StopReason): number {
    const own = this.inFlight.filter((run) => run.owner === owner && !run.stopReason);
    for (const { id } of own) this.requestStop(id, reason);
    return own.length;
  }
}
