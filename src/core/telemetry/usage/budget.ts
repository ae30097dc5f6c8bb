// How much people want to spend in a day, a week and a month. Nothing stops when a limit is reached: people are told, once
// in each of these periods, also when the application is started anew meanwhile.

import { StateFile } from '../../../base/files/stateFile.ts';
import { type Loose, number, record } from '../../../base/loose.ts';
import type { Budget, BudgetAlert, BudgetPeriod, TokenStats } from '../../../bridge/requests/usage.ts';
import { periodsAt } from './statistics.ts';

interface Kept extends Budget {
  /** When the period began in which people were told last. */
  readonly toldOf: Readonly<Record<BudgetPeriod, number>>;
}

const periods = [
  { period: 'daily', limit: 'dailyLimitUSD', sum: 'today' },
  { period: 'weekly', limit: 'weeklyLimitUSD', sum: 'thisWeek' },
  { period: 'monthly', limit: 'monthlyLimitUSD', sum: 'thisMonth' },
] as const;

export class BudgetWatch {
  readonly #file: StateFile<Kept>;

  constructor(path: string) {
    this.#file = new StateFile(path, (stored) => ({ ...readBudget(record(stored)), toldOf: toldOf(stored) }));
  }

  get(): Budget {
    const { toldOf: _, ...budget } = this.#file.read();
    return budget;
  }

  /** Whoever changes it wants to know where they stand with it: they are told anew. */
  set(budget: Budget): Budget {
    this.#file.write({ ...budget, toldOf: toldOf(undefined) });
    return this.get();
  }

  /** What people aren't told of yet. Calling it counts as telling them. */
  reached(stats: TokenStats, now: number): readonly BudgetAlert[] {
    const kept = this.#file.read();
    if (!kept.enabled) return [];
    const began = periodsAt(now);
    const news = periods.filter(({ period, limit, sum }) => {
      const isReached = kept[limit] > 0 && stats[sum].estimatedCostUSD >= kept[limit];
      return isReached && kept.toldOf[period] !== began[sum];
    });
    if (news.length === 0) return [];
    const told = Object.fromEntries(news.map(({ period, sum }) => [period, began[sum]]));
    this.#file.write({ ...kept, toldOf: { ...kept.toldOf, ...told } });
    return news.map(({ period, limit, sum }) => ({ period, limit: kept[limit], actual: stats[sum].estimatedCostUSD }));
  }
}

export function readBudget({ enabled, dailyLimitUSD, weeklyLimitUSD, monthlyLimitUSD }: Loose): Budget {
  const limit = (value: unknown) => Math.max(0, number(value));
  return {
    enabled: enabled === true,
    dailyLimitUSD: limit(dailyLimitUSD),
    weeklyLimitUSD: limit(weeklyLimitUSD),
    monthlyLimitUSD: limit(monthlyLimitUSD),
  };
}

function toldOf(stored: unknown): Kept['toldOf'] {
  const { daily, weekly, monthly } = record(record(stored).toldOf);
  return { daily: number(daily), weekly: number(weekly), monthly: number(monthly) };
}
