// Estimates against what the work then cost, which tells how good the next ones are.

import { median } from '../../../base/median.ts';
import type { EstimateAccuracy, EstimateOutcome, PendingEstimate } from '../../../bridge/requests/usage.ts';

export class EstimateLedger {
  readonly #maxOutcomes: number;
  readonly #pending = new Map<string, PendingEstimate>();
  #outcomes: readonly EstimateOutcome[] = [];

  constructor(maxOutcomes = 500) {
    this.#maxOutcomes = maxOutcomes;
  }

  /** Waits for its outcome, until there are too many that are newer. */
  track(estimate: PendingEstimate): void {
    this.#pending.set(estimate.id, estimate);
    if (this.#pending.size <= this.#maxOutcomes) return;
    const pending = [...this.#pending.values()];
    const oldest = pending.reduce((first, one) => (one.createdAt < first.createdAt ? one : first), estimate);
    this.#pending.delete(oldest.id);
  }

  /** Once for each estimate; nothing for one that doesn't wait. */
  settle(id: string, actualCNY: number, actualModel: string | undefined, now: number): EstimateOutcome | null {
    const estimate = this.#pending.get(id);
    if (!estimate) return null;
    this.#pending.delete(id);
    const { createdAt: _, ...range } = estimate;
    const hit = actualCNY >= range.lowCNY && actualCNY <= range.highCNY;
    const outcome = { ...range, at: now, actualCNY, hit, ...(actualModel && { actualModel }) };
    this.hydrate([...this.#outcomes, outcome]);
    return outcome;
  }

  /** The oldest first. */
  list(): readonly EstimateOutcome[] {
    return this.#outcomes;
  }

  /** Goes on with these. */
  hydrate(outcomes: unknown): void {
    this.#outcomes = Array.isArray(outcomes) ? outcomes.slice(-this.#maxOutcomes) : [];
  }

  accuracy(): EstimateAccuracy {
    const outcomes = this.#outcomes;
    const samples = outcomes.length;
    const widths = outcomes.flatMap(({ lowCNY, highCNY }) => (lowCNY > 0 ? highCNY / lowCNY : []));
    const biases = outcomes.map(({ lowCNY, highCNY, actualCNY }) => (2 * actualCNY) / (lowCNY + highCNY));
    return {
      samples,
      hitRate: samples && outcomes.filter(({ hit }) => hit).length / samples,
      medianWidthRatio: median(widths),
      medianBias: median(biases.filter((bias) => bias > 0 && Number.isFinite(bias))),
    };
  }
}
