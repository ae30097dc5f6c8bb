// Reports when something kept the main process busy for so long that people felt it: every window stands still meanwhile.

import { monitorEventLoopDelay } from 'node:perf_hooks';
import { onAppWillQuit } from '../base/quitCleanups.ts';

const NANOSECONDS = 1e6;
/** Every measurement wakes the processor, in which nothing else may be going on. */
const MEASURE_EVERY_MS = 100;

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
    const maxMs = histogram.max / NANOSECONDS;
    const p99Ms = histogram.percentile(99) / NANOSECONDS;
    histogram.reset();
    if (maxMs <= thresholdMs) return;
    try {
      report({ p99Ms: Math.round(p99Ms), maxMs: Math.round(maxMs) });
    } catch {} // the next interval reports again
  }, intervalMs).unref();
  const stop = () => {
    clearInterval(timer);
    histogram.disable();
  };
  onAppWillQuit('event-loop-lag-monitor', stop, { once: true });
  return stop;
}
