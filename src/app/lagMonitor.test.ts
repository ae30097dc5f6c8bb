/*
 * Feeds the monitor a hand-made histogram for three mocked minutes and checks that just the one
 * beyond the threshold is reported.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type LagReport, startEventLoopLagMonitor } from './lagMonitor.ts';

/** Between two measurements lie 40 ms without any delay. */
const BETWEEN_MS = 40;

test('reports a minute in which the process stood still for too long, once', ({ mock }) => {
  mock.timers.enable({ apis: ['setInterval'] });
  const histogram = {
    max: 0,
    percentile: () => (BETWEEN_MS + 21.4) * 1e6,
    enable: () => true,
    disable: () => true,
    reset: () => {
      histogram.max = 0;
    },
  };
  const reports: LagReport[] = [];
  const stop = startEventLoopLagMonitor((lag) => reports.push(lag), { histogram });
  // 190 stays under the default 200 ms, 250.6 rounds to 251 and is reported, and 0 is quiet.
  // Subtracting the 40 ms gap leaves 21.4 for p99, rounded to 21.
  for (const milliseconds of [190, 250.6, 0]) {
    histogram.max = (BETWEEN_MS + milliseconds) * 1e6;
    mock.timers.tick(60_000);
  }
  stop();
  assert.deepEqual(reports, [{ p99Ms: 21, maxMs: 251 }]);
});
