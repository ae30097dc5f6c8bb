// How sums and averages of traces are taken.

import type { RunTrace, TracedAttempt, TracedNode } from '../../../core/telemetry/traces/runTrace.ts';

export const tokensOf = ({ tokensIn = 0, tokensOut = 0 }: Pick<TracedAttempt, 'tokensIn' | 'tokensOut'>): number =>
  tokensIn + tokensOut;

/** Of an even number of values, the lower of the two in the middle. */
export const lowerMedian = (values: readonly number[]): number =>
  values.toSorted((one, other) => one - other)[Math.floor((values.length - 1) / 2)] ?? 0;

/** Nothing while it runs. */
export const durationOf = ({ startedAt, completedAt, totals }: RunTrace): number | undefined =>
  totals.durationMs ?? (completedAt === undefined ? undefined : completedAt - startedAt);

/** Start and end do nothing. */
export const isWork = ({ type }: Pick<TracedNode, 'type'>): boolean => type !== 'start' && type !== 'end';
