// What one account's model calls took on this device: each call is a record, and every sum that people see comes from them.
// What the account is really charged, its service knows. Recording never fails and never waits for the disk.

import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { flushCoalescedWritesSync } from '../../../base/files/coalescedWrite.ts';
import type { Log } from '../../../base/log/log.ts';
import type {
  Budget,
  BudgetAlert,
  DayOfUse,
  TokenStats,
  TokenUsage,
  TokenUsageEntry,
  TokenUse,
} from '../../../bridge/requests/usage.ts';
import { Estimates } from '../estimates/estimates.ts';
import { costOf, type ModelPrices } from '../prices/modelPrices.ts';
import { BudgetWatch } from './budget.ts';
import { UsageRecords } from './records.ts';
import { daysOf, statisticsOf, usageOf } from './statistics.ts';

/** Windows ask every few seconds. */
const STATS_FRESH_MS = 2000;
/** The end of a turn has enough to do. */
const BUDGET_CHECK_AFTER_MS = 1000;

export interface TokenTrackerNeeds {
  /** The account's. */
  readonly folder: string;
  readonly prices: Pick<ModelPrices, 'resolvePricing' | 'resolvePricingDetailed'>;
  readonly onBudgetExceeded: (alert: BudgetAlert) => void;
  readonly log: Pick<Log, 'warn'>;
  readonly now?: () => number;
}

export class TokenTracker {
  /** What tasks may cost, by what calls took here. */
  readonly estimates: Estimates;
  readonly #needs: TokenTrackerNeeds;
  readonly #now: () => number;
  readonly #records: UsageRecords;
  readonly #budget: BudgetWatch;
  #stats: { readonly at: number; readonly stats: TokenStats } | undefined;
  #budgetCheck: NodeJS.Timeout | undefined;

  constructor(needs: TokenTrackerNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
    this.#records = new UsageRecords(join(needs.folder, 'records.json'), (error) =>
      needs.log.warn('token-tracker', '持久化失败', { error: messageOf(error) }),
    );
    this.#budget = new BudgetWatch(join(needs.folder, 'budget.json'));
    this.estimates = new Estimates({
      path: join(needs.folder, 'estimates.json'),
      records: () => this.#records.all(),
      prices: needs.prices,
      log: needs.log,
      now: this.#now,
    });
  }

  record(use: TokenUse): void {
    try {
      const model = use.model || 'unknown';
      const costUSD = costOf(use, this.#needs.prices.resolvePricing(model));
      this.#records.add({ ...use, model, id: `usage_${randomUUID().slice(0, 12)}`, costUSD });
      this.#stats = undefined;
      this.#checkBudgetSoon();
    } catch (error) {
      this.#needs.log.warn('token-tracker', '用量没有记下', { error: messageOf(error) });
    }
  }

  getStats(): TokenStats {
    const now = this.#now();
    if (!this.#stats || now - this.#stats.at >= STATS_FRESH_MS) {
      this.#stats = { at: now, stats: statisticsOf(this.#records.all(), this.#needs.prices, now) };
    }
    return this.#stats.stats;
  }

  getDailySeries(days = 30): readonly DayOfUse[] {
    return days > 0 ? daysOf(this.#records.all(), this.#needs.prices, { days, now: this.#now() }) : [];
  }

  /** Newest first. */
  getRecent(limit: number): readonly TokenUsageEntry[] {
    return limit > 0 ? this.#records.all().slice(-limit).reverse() : [];
  }

  getTokensByConversation(conversationId: string): TokenUsage {
    return this.#usageWhere((entry) => entry.conversationId === conversationId);
  }

  getTokensBySession(sessionId: string): TokenUsage {
    return this.#usageWhere((entry) => entry.sessionId === sessionId);
  }

  getTokensByRun(runId: string): TokenUsage {
    return this.#usageWhere((entry) => entry.runId === runId);
  }

  getTokensByNode(runId: string, nodeId: string): TokenUsage {
    return this.#usageWhere((entry) => entry.runId === runId && entry.nodeId === nodeId);
  }

  getBudget(): Budget {
    return this.#budget.get();
  }

  /** Fails when it can't be saved. */
  setBudget(budget: Budget): Budget {
    const kept = this.#budget.set(budget);
    this.#checkBudgetSoon();
    return kept;
  }

  /** What was used before they were known costs something now: the budget may be reached. */
  pricesChanged(): void {
    this.#stats = undefined;
    this.#checkBudgetSoon();
  }

  #checkBudgetSoon(): void {
    this.#budgetCheck ??= setTimeout(() => this.checkBudget(), BUDGET_CHECK_AFTER_MS).unref();
  }

  /** Runs by itself soon after each record, and when the budget was changed. */
  checkBudget(): void {
    clearTimeout(this.#budgetCheck);
    this.#budgetCheck = undefined;
    try {
      if (!this.#budget.get().enabled) return;
      for (const alert of this.#budget.reached(this.getStats(), this.#now())) this.#needs.onBudgetExceeded(alert);
    } catch (error) {
      this.#needs.log.warn('token-tracker', '未能核对预算', { error: messageOf(error) });
    }
  }

  /** For a role that has another id from now on, also where it stands for a session or a conversation. */
  renameRole(from: string, to: string): number {
    const renamed = (id: string | undefined) => (id === from ? to : id);
    this.#stats = undefined;
    return this.#records.change((entry) =>
      entry.roleId === from
        ? {
            ...entry,
            roleId: to,
            sessionId: renamed(entry.sessionId) ?? '',
            ...(entry.conversationId && { conversationId: renamed(entry.conversationId) }),
          }
        : entry,
    );
  }

  /** Before somebody else signs in, or the application ends: all is on disk when it returns, and no alert comes later. */
  flush(): void {
    clearTimeout(this.#budgetCheck);
    this.#budgetCheck = undefined;
    this.#records.save();
    flushCoalescedWritesSync();
  }

  #usageWhere(isMeant: (entry: TokenUsageEntry) => boolean): TokenUsage {
    return usageOf(this.#records.all().filter(isMeant), this.#needs.prices);
  }
}
