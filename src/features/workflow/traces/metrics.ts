// How well a workflow or process does over many runs, and whether somebody should look at it.

import { t } from '../../../base/texts/translate.ts';
import { inCny, type RunTrace, type TracedAttempt } from '../../../core/telemetry/traces/runTrace.ts';
import { durationOf, lowerMedian } from './figures.ts';

/** Rates lie between 0 and 1; without anything to count they are 0. */
export interface ProductionMetrics {
  /** Finished ones. */
  readonly runs: number;
  readonly successRate: number;
  /** Work sent back, for each time that a person was asked. */
  readonly rejectionRate: number;
  /** Runs in which something was done again. */
  readonly reworkRate: number;
  /** Of the runs that asked a person, those that ended well with a yes. */
  readonly signoffRate: number;
  readonly avgDurationMs: number;
  readonly p50DurationMs: number;
  readonly avgCostCny: number;
  readonly scaleOutRuns: number;
  readonly avgHelpersPeak: number;
  readonly avgScaleOutParallelism: number;
  /** Nobody measures it. */
  readonly cancelStopLatencyMs: null;
}

const rate = (count: number, of: number): number => (of === 0 ? 0 : count / of);
const sumOf = (values: readonly number[]): number => values.reduce((sum, value) => sum + value, 0);
const highest = (values: readonly (number | undefined)[]): number =>
  values.reduce<number>((most, value) => Math.max(most, value ?? 0), 0);

export function computeProductionMetrics(traces: readonly RunTrace[]): ProductionMetrics {
  const finished = traces.filter(({ status }) => status && status !== 'running');
  const runs = finished.map(factsOf);
  const durations = finished.flatMap((trace) => durationOf(trace) ?? []);
  const confirmations = sumOf(runs.map((run) => run.confirmations));
  const confirmed = runs.filter((run) => run.confirmations > 0);
  const scaledOut = runs.filter((run) => run.isScaledOut);
  return {
    runs: runs.length,
    successRate: rate(runs.filter((run) => run.isSuccess).length, runs.length),
    rejectionRate: rate(Math.min(sumOf(runs.map((run) => run.rejections)), confirmations), confirmations),
    reworkRate: rate(runs.filter((run) => run.isReworked).length, runs.length),
    signoffRate: rate(confirmed.filter((run) => run.isSuccess && run.endedWithYes).length, confirmed.length),
    avgDurationMs: Math.round(rate(sumOf(durations), durations.length)),
    p50DurationMs: lowerMedian(durations),
    avgCostCny: inCny(rate(sumOf(finished.map(({ totals }) => totals.costCny)), runs.length)),
    scaleOutRuns: scaledOut.length,
    avgHelpersPeak: rate(sumOf(scaledOut.map((run) => run.helpersPeak)), scaledOut.length),
    avgScaleOutParallelism: rate(sumOf(scaledOut.map((run) => run.parallel || run.helpersPeak)), scaledOut.length),
    cancelStopLatencyMs: null,
  };
}

function factsOf({ status, nodes }: RunTrace) {
  const steps = Object.values(nodes);
  const attempts = steps.flatMap((step) => step.attempts);
  const answers = steps
    .filter(({ type }) => type === 'human_confirm')
    .flatMap((step) => step.attempts.filter((attempt) => attempt.status !== 'running'));
  const latest = answers.reduce<TracedAttempt | undefined>(
    (last, answer) => (last && last.startedAt > answer.startedAt ? last : answer),
    undefined,
  );
  const events = attempts.flatMap(({ scaleOut = [] }) => scaleOut);
  const ofPhase = (phase: string) => events.filter((event) => event.phase === phase);
  const redone = attempts.filter((attempt) => attempt.status === 'rerun');
  return {
    isSuccess: status === 'success',
    isReworked: redone.length > 0,
    /** Whoever sends work back says why. */
    rejections: redone.filter(({ note }) => note).length,
    confirmations: answers.length,
    endedWithYes: latest?.status === 'done',
    isScaledOut: ofPhase('done').length > 0,
    helpersPeak: highest(ofPhase('done').map((event) => event.helpersPeak)),
    parallel: highest(ofPhase('batch_start').map(({ helpers }) => helpers)),
  };
}

export interface ReviewLimits {
  readonly minRuns?: number;
  readonly maxRejection?: number;
  readonly maxRework?: number;
}

/** Why somebody should look at it; nothing when all is well or too little is known. */
export function needsReview(metrics: ProductionMetrics, limits: ReviewLimits = {}): string | undefined {
  const { minRuns = 5, maxRejection = 0.3, maxRework = 0.3 } = limits;
  const { runs, rejectionRate, reworkRate } = metrics;
  if (runs < minRuns) return undefined;
  if (rejectionRate > maxRejection) return t('人工驳回率 {p0}%', { p0: Math.round(rejectionRate * 100) });
  if (reworkRate > maxRework) return t('返工率 {p0}%', { p0: Math.round(reworkRate * 100) });
  return undefined;
}

/** Each run counts for the model that made most of its attempts. */
export function computeMetricsByModel(traces: readonly RunTrace[]): Record<string, ProductionMetrics> {
  const byModel = Map.groupBy(traces, mainModelOf);
  byModel.delete(undefined);
  return Object.fromEntries([...byModel].map(([model, some]) => [model, computeProductionMetrics(some)]));
}

function mainModelOf({ nodes }: RunTrace): string | undefined {
  const models = Object.values(nodes).flatMap(({ attempts }) => attempts.flatMap(({ model }) => model || []));
  const counts = [...Map.groupBy(models, (model) => model)].map(([model, { length }]) => ({ model, length }));
  return counts.toSorted((one, other) => other.length - one.length)[0]?.model;
}
