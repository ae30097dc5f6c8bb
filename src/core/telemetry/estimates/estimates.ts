// The estimates of one account, and what became of them. Outcomes outlive a restart, open estimates don't.

import { randomUUID } from 'node:crypto';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { StateFile } from '../../../base/files/stateFile.ts';
import type { Log } from '../../../base/log/log.ts';
import type {
  CostEstimate,
  EstimateAccuracy,
  EstimateOutcome,
  EstimateQuestion,
  TokenUsageEntry,
} from '../../../bridge/requests/usage.ts';
import type { ModelPrices } from '../prices/modelPrices.ts';
import { calibrate, estimateCost } from './estimate.ts';
import { EstimateLedger } from './ledger.ts';

export interface EstimatesNeeds {
  readonly path: string;
  /**
   * Asked anew for each estimate, so calls recorded in the meantime count for the next one.
   */
  readonly records: () => readonly TokenUsageEntry[];
  readonly prices: Pick<ModelPrices, 'resolvePricingDetailed'>;
  readonly log: Pick<Log, 'warn'>;
  readonly now: () => number;
}

/**
 * Joins the calculation, the ledger and its file. An estimate is made from recent records and
 * waits in memory under its id; settling it turns it into an outcome, and only then is the file
 * written.
 */
export class Estimates {
  readonly #needs: EstimatesNeeds;
  readonly #file: StateFile<unknown>;
  #ledger: EstimateLedger | undefined;

  constructor(needs: EstimatesNeeds) {
    this.#needs = needs;
    // Takes the content as it is, because hydrate accepts anything and keeps nothing of what isn't
    // a list.
    this.#file = new StateFile(needs.path, (stored) => stored);
  }

  make(question: EstimateQuestion): CostEstimate {
    const { records, prices, now } = this.#needs;
    const { shape, model } = question;
    const range = estimateCost(question, calibrate(records(), model), prices.resolvePricingDetailed(model));
    const estimate = { id: `est_${randomUUID()}`, createdAt: now(), model, shape, ...range };
    // The two explanations are for whoever asked. The ledger needs only the range and what
    // identifies it, and what it tracks is later copied into the saved outcome.
    const { basis: _, assumptions: __, ...pending } = estimate;
    this.#ensureLedger().track(pending);
    return estimate;
  }

  /** Never fails: whoever has finished a task has better things to tell. */
  settle(id: string, actualCNY: number, actualModel?: string): EstimateOutcome | null {
    const ledger = this.#ensureLedger();
    const outcome = ledger.settle(id, actualCNY, actualModel, this.#needs.now());
    try {
      // Writes the whole list, not just the new outcome. One that couldn't be saved stays in
      // memory and goes along with the next write that succeeds.
      if (outcome) this.#file.write(ledger.list());
    } catch (error) {
      this.#needs.log.warn('token-tracker', '预估台账没有存下', { error: messageOf(error) });
    }
    return outcome;
  }

  accuracy(): EstimateAccuracy {
    return this.#ensureLedger().accuracy();
  }

  /**
   * Reads the file on first use only. Hydrating replaces the outcomes, so it has to come before
   * anything is settled, and a second time would drop outcomes that weren't saved.
   */
  #ensureLedger(): EstimateLedger {
    if (!this.#ledger) {
      this.#ledger = new EstimateLedger();
      this.#ledger.hydrate(this.#file.read());
    }
    return this.#ledger;
  }
}
