// Reports when something kept the main process busy for so long that people felt it: every window stands still meanwhile.

import { monitorEventLoopDelay } from 'node:perf_hooks';
import { onAppWillQuit } from '../base/quitCleanups.ts';

const NANOSECONDS = 1e6;
/**
 * Every measurement wakes the processor, so there are few. The histogram holds the time from one to the next: a delay
 * reads too short by this at most.
 */
const MEASURE_EVERY_MS = 40;
const delayOf = (nanoseconds: number) => Math.max(0, Math.round(nanoseconds / NANOSECONDS - MEASURE_EVERY_MS));

export interface LagReport {
  readonly p99Ms: number;
  readonly maxMs: number;
}

export interface LagMonitorOptions {
  readonly histogram?: Pick<
    ReturnType<typeof monitorEventLoopDelay>,
    'enable' | 'disable' | 'reset' | 'max' | 'percentile'
  >;
  readonly thresholdMs?: number;
  readonly intervalMs?: number;
}

/** Looks once an interval; gives the function that ends it. */
export function startEventLoopLagMonitor(
  report: (lag: LagReport) => void,
  {
    histogram = monitorEventLoopDelay({ resolution: MEASURE_EVERY_MS }),
    thresholdMs = 200,
    intervalMs = 60_000,
  }: LagMonitorOptions = {},
): () => void {
  histogram.enable();
  const timer = setInterval(() => {
    const lag = { p99Ms: delayOf(histogram.percentile(99)), maxMs: delayOf(histogram.max) };
    histogram.reset();
    if (lag.maxMs <= thresholdMs) return;
    try {
      report(lag);
    } catch {} // the next interval reports again
  }, intervalMs).unref();
  const stop = () => {
    clearInterval(timer);
    histogram.disable();
  };
  onAppWillQuit('event-loop-lag-monitor', stop, { once: true });
  return stop;
}
