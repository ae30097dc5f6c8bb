// A new version is tried by a part of the company before all get it. Its runs decide whether it is good enough.

import { t } from '../../../base/texts/translate.ts';

const DEFAULT_MIN_RUNS = 5;
/** Of a version that replaces none. */
const GOOD_RATE = 0.8;
const MAX_RATE_LOSS = 0.1;
const MAX_COST_FACTOR = 1.5;
/** The trace that binary fractions leave in differences. */
const ROUNDING = 1e-9;

export interface RolloutMetrics {
  readonly runs: number;
  readonly success: number;
  readonly costCny: number;
  readonly durationMs: number;
}

export interface RolloutVerdict {
  readonly decision: 'pass' | 'fail' | 'continue';
  readonly reason: string;
}

export function evaluateRollout(
  candidate: RolloutMetrics,
  base: RolloutMetrics | undefined | null,
  { minRuns = DEFAULT_MIN_RUNS }: { readonly minRuns?: number } = {},
): RolloutVerdict {
  const needed = Math.max(1, minRuns);
  if (candidate.runs < needed) {
    return { decision: 'continue', reason: t('试用版已跑 {p0} / {p1} 次', { p0: candidate.runs, p1: needed }) };
  }
  const rate = perRun(candidate, 'success');
  if (!base || base.runs === 0) {
    const values = { p0: percent(rate) };
    return rate + ROUNDING >= GOOD_RATE
      ? { decision: 'pass', reason: t('试用版成功率 {p0}%', values) }
      : { decision: 'fail', reason: t('试用版成功率只有 {p0}%', values) };
  }
  const baseRate = perRun(base, 'success');
  const rates = { p0: percent(rate), p1: percent(baseRate) };
  if (rate + ROUNDING < baseRate - MAX_RATE_LOSS) {
    return { decision: 'fail', reason: t('试用版成功率 {p0}%，旧版 {p1}%', rates) };
  }
  const [cost, baseCost] = [perRun(candidate, 'costCny'), perRun(base, 'costCny')];
  if (baseCost > 0 && cost > baseCost * MAX_COST_FACTOR + ROUNDING) {
    const costs = { p0: cost.toFixed(4), p1: baseCost.toFixed(4) };
    return { decision: 'fail', reason: t('试用版每次花费 ¥{p0}，旧版 ¥{p1}', costs) };
  }
  return { decision: 'pass', reason: t('试用版成功率 {p0}%（旧版 {p1}%），花费没有明显增加', rates) };
}

const perRun = (metrics: RolloutMetrics, what: 'success' | 'costCny'): number =>
  metrics.runs > 0 ? metrics[what] / metrics.runs : 0;
const percent = (rate: number): number => Math.round(rate * 100);

/** Who tries the new version. */
export interface RolloutScope {
  readonly accounts?: readonly string[];
  readonly departments?: readonly string[];
  /** Of their runs, or of everybody's where nobody is named; from 0 to 1. */
  readonly share?: number;
}

/** Whether this run takes the new version. `rand` is a new random number from 0 up to 1 for each run. */
export function pickRolloutVersion(
  { accounts = [], departments = [], share }: RolloutScope,
  run: { readonly account?: string; readonly department?: string; readonly rand: number },
): boolean {
  const namesSomebody = accounts.length > 0 || departments.length > 0;
  const isNamed = accounts.some((one) => one === run.account) || departments.some((one) => one === run.department);
  return run.rand < (share ?? (namesSomebody ? 1 : 0)) && (isNamed || !namesSomebody);
}
