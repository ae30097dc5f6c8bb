// A run as bars over time, one for each attempt at a step: what ran side by side, what waited for a seat, what was slow.

import type { RunTrace, TracedAttempt, TracedNode } from '../../../core/telemetry/traces/runTrace.ts';
import { isWork, lowerMedian } from './figures.ts';

/** Times are milliseconds since 1970. */
export interface RunTimeline {
  readonly start: number;
  /**
   * While the run has no completion time, this is the `now` given to `buildRunTimeline`.
   */
  readonly end: number;
  /** Who began first comes first. */
  readonly rows: readonly TimelineRow[];
  /** Long stretches in which only one step ran. */
  readonly serialSegments: readonly SerialSegment[];
  /**
   * Counts bars, so two attempts at one step that overlap count as two.
   */
  readonly maxParallel: number;
  /**
   * Added up over all bars; waits side by side can make it longer than the run.
   */
  readonly totalSeatWaitMs: number;
}

export interface TimelineRow extends Pick<TracedNode, 'nodeId' | 'name' | 'type' | 'roleId'> {
  readonly bars: readonly TimelineBar[];
}

export interface TimelineBar {
  /** Counted from 1. */
  readonly attempt: number;
  readonly start: number;
  readonly end: number;
  readonly status: TracedAttempt['status'];
  /**
   * 0 as well when no seat was acquired during the attempt.
   */
  readonly seatWaitMs: number;
  readonly slow: boolean;
}

export interface SerialSegment {
  readonly start: number;
  readonly end: number;
  readonly nodeId: string;
}

/**
 * A bar is slow when it lasts at least this long and also more than twice the usual time. With
 * finished attempts of 20, 30 and 70 seconds the lower median is 30, so the one of 70 is slow.
 */
const SLOW_MIN_MS = 60_000;
const SLOW_TIMES_MEDIAN = 2;
/**
 * In a run of ten minutes, a stretch has to last more than one minute to be listed.
 */
const LONG_SHARE_OF_RUN = 0.1;

export function buildRunTimeline(trace: RunTrace, now: number = Date.now()): RunTimeline {
  const end = trace.completedAt ?? now;
  const seats = Map.groupBy(
    trace.seatEvents.filter(({ action, at }) => action === 'acquire' && typeof at === 'number'),
    ({ nodeId }) => nodeId,
  );
  // Steps without attempts keep a row with no bars; their start counts as 0, which puts them
  // first.
  const rows = Object.values(trace.nodes)
    .filter(isWork)
    .map(({ nodeId, name, type, roleId, attempts }) => {
      const acquired = (seats.get(nodeId) ?? []).map(({ at }) => at ?? 0);
      const bars = attempts.map((attempt, index) => barOf(attempt, index + 1, acquired, end));
      return { nodeId, name, type, ...(roleId !== undefined && { roleId }), bars };
    })
    .toSorted((one, other) => (one.bars[0]?.start ?? 0) - (other.bars[0]?.start ?? 0));
  const bars = rows.flatMap((row) => row.bars);
  // What is usual depends on all bars of the run, so `slow` can be added only after they are
  // built.
  const isSlow = slownessAmong(bars);
  return {
    start: trace.startedAt,
    end,
    rows: rows.map((row) => ({ ...row, bars: row.bars.map((bar) => ({ ...bar, slow: isSlow(bar) })) })),
    ...parallelism(rows, Math.max(end - trace.startedAt, 1)),
    totalSeatWaitMs: bars.reduce((sum, { seatWaitMs }) => sum + seatWaitMs, 0),
  };
}

type Bar = Omit<TimelineBar, 'slow'>;

function barOf(tried: TracedAttempt, attempt: number, acquired: readonly number[], runEnd: number): Bar {
  const { startedAt: start, completedAt, durationMs, status } = tried;
  // Without a completion time the duration decides, and without both the bar lasts until the end
  // of the run. It never ends before its start.
  const end = Math.max(completedAt ?? (durationMs === undefined ? runEnd : start + durationMs), start);
  // All attempts at a step share one list of seats, so the time span picks the seat of this
  // attempt. Started at 5000 with a seat at 5300, it waited 300.
  const seat = acquired.find((at) => at >= start && at <= end) ?? start;
  return { attempt, start, end, status, seatWaitMs: seat - start };
}

function slownessAmong(bars: readonly Bar[]): (bar: Bar) => boolean {
  // Finished attempts alone set what is usual, and it takes two of them; a bar of any status can
  // then be slow.
  const done = bars.filter(({ status }) => status === 'done').map(({ start, end }) => end - start);
  const usual = lowerMedian(done);
  return ({ start, end }) => done.length >= 2 && end - start >= SLOW_MIN_MS && end - start > usual * SLOW_TIMES_MEDIAN;
}

function parallelism(rows: readonly { readonly nodeId: string; readonly bars: readonly Bar[] }[], runMs: number) {
  // Bars without length are left out: as ends sort before starts at the same time, theirs would
  // count down before it counted up.
  const points = rows
    .flatMap(({ nodeId, bars }) => bars.filter(({ start, end }) => end > start).map((bar) => ({ nodeId, ...bar })))
    .flatMap(({ nodeId, start, end }) => [
      { nodeId, at: start, by: 1 },
      { nodeId, at: end, by: -1 },
    ])
    // What ends when something else begins doesn't run beside it.
    .toSorted((one, other) => one.at - other.at || one.by - other.by);
  const running = new Map(rows.map(({ nodeId }) => [nodeId, 0]));
  const serialSegments: SerialSegment[] = [];
  let [count, maxParallel] = [0, 0];
  let alone: { readonly nodeId: string; readonly start: number } | undefined;
  for (const { nodeId, at, by } of points) {
    count += by;
    running.set(nodeId, (running.get(nodeId) ?? 0) + by);
    maxParallel = Math.max(maxParallel, count);
    // `alone` still describes the stretch up to this point, so it must be closed before it is set
    // anew. If one step runs from 0 to 100 and the next from 100 to 150, two segments result, not
    // one.
    if (alone && at - alone.start > runMs * LONG_SHARE_OF_RUN) serialSegments.push({ ...alone, end: at });
    // With a count of 1, just one step has a bar running, so the first one found is the right one.
    const [one] = count === 1 ? ([...running].find(([, bars]) => bars > 0) ?? []) : [];
    alone = one === undefined ? undefined : { nodeId: one, start: at };
  }
  return { serialSegments, maxParallel };
}
