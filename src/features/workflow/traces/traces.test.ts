/*
 * Builds small run traces in memory and checks what the timeline, comparison, cost and metrics
 * functions derive from them. attempt() makes attempts, node() puts them into a step and trace()
 * puts steps into a run, so a test spells out just the fields that its result depends on. The
 * traces go straight into the functions, with no store or clock between. The expected numbers are
 * worked out by hand from those few fields, so a changed default in a helper can shift results in
 * several tests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RunTrace, TracedAttempt, TracedNode } from '../../../core/telemetry/traces/runTrace.ts';
import { compareRunTraces } from './comparison.ts';
import { attributeRunCost } from './cost.ts';
import { computeMetricsByModel, computeProductionMetrics, needsReview } from './metrics.ts';
import { buildRunTimeline } from './timeline.ts';

const SECOND = 1000;
/**
 * Takes seconds, while traces hold milliseconds. Without an end the completedAt key is absent
 * altogether and the status is running; what more holds is spread last and wins over both.
 */
const attempt = (from: number, to: number | undefined, more: Partial<TracedAttempt> = {}): TracedAttempt => ({
  startedAt: from * SECOND,
  ...(to !== undefined && { completedAt: to * SECOND }),
  status: to === undefined ? 'running' : 'done',
  ...more,
});
const node = (nodeId: string, attempts: TracedAttempt[], more: Partial<TracedNode> = {}): TracedNode => ({
  nodeId,
  name: nodeId.toUpperCase(),
  type: 'llm_call',
  attempts,
  ...more,
});
/**
 * Steps are keyed by nodeId, so of two with the same id the later would replace the earlier. The
 * totals are zero unless given, so costs set on attempts don't show up there.
 */
const trace = (nodes: TracedNode[], more: Partial<RunTrace> = {}): RunTrace => ({
  runId: 'r',
  workflowId: 'w',
  status: 'success',
  startedAt: 0,
  nodes: Object.fromEntries(nodes.map((one) => [one.nodeId, one])),
  seatEvents: [],
  totals: { tokensIn: 0, tokensOut: 0, costCny: 0 },
  ...more,
});

test('the timeline shows who ran beside whom, who waited and who was alone', () => {
  const { rows, serialSegments, maxParallel, totalSeatWaitMs } = buildRunTimeline(
    trace(
      [
        node('start', [attempt(0, 0)], { type: 'start' }),
        node('late', [attempt(60, 100)]),
        node('a', [attempt(0, 30), attempt(30, 60)]),
        node('b', [attempt(10, 30)], { roleId: 'r' }),
      ],
      {
        completedAt: 100 * SECOND,
        seatEvents: [
          { action: 'release', nodeId: 'a', at: 1 },
          { action: 'acquire', nodeId: 'a', at: 2000 },
          { action: 'acquire', nodeId: 'a', at: 33_000 },
        ],
      },
    ),
  );
  // The start step gets no row, and late comes last although it was passed in before a and b: it
  // begins at 60 s, they at 0 and 10.
  assert.deepEqual(
    rows.map(({ nodeId }) => nodeId),
    ['a', 'b', 'late'],
  );
  // A wait runs from the attempt's start to its acquire: 2000 - 0 for the first, 33,000 - 30,000
  // for the second. The release at 1 adds nothing.
  assert.deepEqual(
    rows[0]?.bars.map(({ attempt: at, seatWaitMs }) => [at, seatWaitMs]),
    [
      [1, 2000],
      [2, 3000],
    ],
  );
  // Two is the overlap of a and b from 10 to 30 s; the waits add up to 2000 + 3000.
  assert.deepEqual([maxParallel, totalSeatWaitMs], [2, 5000]);
  // Here a is alone once b ends at 30 s, and late from 60 s on. The first 10 s, in which a also
  // runs alone, are not among the expected segments.
  assert.deepEqual(
    serialSegments.map(({ nodeId, start, end }) => [nodeId, start / SECOND, end / SECOND]),
    [
      ['a', 30, 60],
      ['late', 60, 100],
    ],
  );
});

// Lengths are in seconds. 50 beside two tens is not slow though it is five times as long, 130 is
// not slow beside 70 and 80, and 900 has nothing to be measured against.
for (const [what, lengths, slow] of [
  ['one long step among short ones', [10, 10, 70], [false, false, true]],
  ['steps under a minute', [10, 10, 50], [false, false, false]],
  ['long steps that are usual', [70, 80, 130], [false, false, false]],
  ['a single step', [900], [false]],
] as const) {
  test(`slowness of ${what}`, () => {
    const { rows } = buildRunTimeline(trace(lengths.map((length, at) => node(`n${at}`, [attempt(0, length)]))));
    assert.deepEqual(
      rows.map(({ bars }) => bars[0]?.slow),
      slow,
    );
  });
}

test('what still runs reaches to now; a run without work is empty', () => {
  const running = trace([node('a', [attempt(5, undefined)])], { status: 'running' });
  // The second argument stands for the present, which ends the bar of an attempt that has no
  // completedAt.
  assert.equal(buildRunTimeline(running, 9 * SECOND).rows[0]?.bars[0]?.end, 9 * SECOND);
  const { rows, maxParallel, serialSegments } = buildRunTimeline(
    trace([node('end', [attempt(0, 1)], { type: 'end' })]),
  );
  assert.deepEqual([rows, maxParallel, serialSegments], [[], 0, []]);
});

test('two runs are compared step by step', () => {
  const a = trace([
    node('gone', [attempt(8, 9)]),
    node('sum', [
      attempt(0, 1),
      attempt(1, 4, { output: 'Total 1,200 of 7, 7', variables: { x: [1], y: 1 }, costCny: 0.1 }),
    ]),
  ]);
  const b = trace([
    node('new', [attempt(0, 1)]),
    node('sum', [attempt(0, 2, { output: 'Total 1300 of 7', variables: { x: [1], z: 1 }, tokensIn: 5 })]),
  ]);
  const { nodes, onlyInA, onlyInB, sameWorkflow } = compareRunTraces(a, b);
  // Shared steps come first, then those of A alone, then those of B alone, although sum stands
  // second in both traces.
  assert.deepEqual(
    [nodes.map(({ nodeId }) => nodeId), onlyInA, onlyInB, sameWorkflow],
    [['sum', 'gone', 'new'], ['gone'], ['new'], true],
  );
  const { inputChanged, outputChanged, numbersOnlyA, numbersOnlyB, durationA, tokensB, costA } = nodes[0] ?? {};
  // x holds two separate but equal arrays, so values are compared by content. y and z are each
  // missing on one side, which counts as a change.
  assert.deepEqual([inputChanged, outputChanged], [['y', 'z'], true]);
  // The comma in 1,200 is read as part of the number. Numbers are paired off one by one: A says 7
  // twice and B once, so one 7 is left over for A.
  assert.deepEqual([numbersOnlyA, numbersOnlyB], [[1200, 7], [1300]]);
  assert.deepEqual([durationA, tokensB, costA], [4 * SECOND, 5, 0.1]);
});

test('costs are given to steps, employees and models; failed attempts are waste', () => {
  const { totalCny, byNode, byRole, byModel, wasted } = attributeRunCost(
    trace([
      node('a', [
        attempt(0, 1, { costCny: 0.1, tokensIn: 10, status: 'failed' }),
        attempt(1, 2, { costCny: 0.2, model: 'm' }),
      ]),
      node('b', [attempt(0, 1, { costCny: 0.7 }), attempt(1, 2)], { roleId: 'r', model: 'm' }),
    ]),
  );
  // The trace's own totals say 0, so this sum must come from the attempts: 0.1 + 0.2 + 0.7.
  assert.equal(totalCny, 1);
  // Dearest first. The plain floating-point sum 0.1 + 0.2 is not exactly 0.3, so this strict
  // comparison holds only if sums are rounded.
  assert.deepEqual(
    byNode.map(({ key, label, costCny }) => [key, label, costCny]),
    [
      ['b', 'B', 0.7],
      ['a', 'A', 0.3],
    ],
  );
  // What has no role or model is gathered under an empty key. An attempt's own model counts, else
  // that of its step: m gets 0.2 from a and 0.7 from b.
  assert.deepEqual(
    [byRole.map(({ key }) => key), byModel.map(({ key, costCny }) => [key, costCny])],
    [
      ['r', ''],
      [
        ['m', 0.9],
        ['', 0.1],
      ],
    ],
  );
  assert.deepEqual(wasted, { costCny: 0.1, tokens: 10, attempts: 1 });
  // Nothing here has a cost, yet the one step that used tokens gets the whole share instead of a
  // division by zero.
  assert.equal(attributeRunCost(trace([node('a', [attempt(0, 1, { tokensOut: 3 })])])).byNode[0]?.share, 1);
});

const confirm = (...answers: TracedAttempt['status'][]) =>
  node(
    'ask',
    answers.map((status, at) => attempt(at, at + 1, { status })),
    { type: 'human_confirm' },
  );

test('metrics of many runs', () => {
  const redone = node('a', [attempt(0, 1, { status: 'rerun', note: 'Wrong' }), attempt(1, 2, { status: 'rerun' })]);
  const scaled = node('s', [
    attempt(0, 1, {
      scaleOut: [
        { phase: 'batch_start', helpers: 3 },
        { phase: 'done', helpersPeak: 5 },
      ],
    }),
  ]);
  // The run that is still running is left out, which leaves three. One rerun among four answers
  // gives the rejection rate 1/4, and the first run counts once as rework however many attempts
  // were redone. Durations are 10, 20 and 60 ms, the 20 taken from the totals for want of a
  // completedAt; they average 30 with 20 in the middle.
  const metrics = computeProductionMetrics([
    trace([confirm('rerun', 'done'), redone], { completedAt: 10 }),
    trace([confirm('done', 'failed'), scaled], { totals: { tokensIn: 0, tokensOut: 0, costCny: 3, durationMs: 20 } }),
    trace([], { status: 'failed', completedAt: 60 }),
    trace([redone], { status: 'running' }),
  ]);
  assert.deepEqual(metrics, {
    ...{ runs: 3, successRate: 2 / 3, rejectionRate: 1 / 4, reworkRate: 1 / 3, signoffRate: 1 / 2 },
    ...{ avgDurationMs: 30, p50DurationMs: 20, avgCostCny: 1 },
    ...{ scaleOutRuns: 1, avgHelpersPeak: 5, avgScaleOutParallelism: 3, cancelStopLatencyMs: null },
  });
  // Without runs the rates and averages are 0, not NaN, while the latency stays null because
  // nothing was measured.
  const { cancelStopLatencyMs, ...none } = computeProductionMetrics([]);
  assert.deepEqual([cancelStopLatencyMs, Object.values(none).every((value) => value === 0)], [null, true]);
});

test('somebody should look at what is often sent back', () => {
  const metrics = { ...computeProductionMetrics([]), runs: 5 };
  assert.equal(needsReview({ ...metrics, rejectionRate: 0.3, reworkRate: 0.3 }), undefined);
  // Both rates are too high here, and the rejection rate is the one named.
  assert.equal(needsReview({ ...metrics, rejectionRate: 0.4, reworkRate: 0.5 }), '人工驳回率 40%');
  assert.equal(needsReview({ ...metrics, reworkRate: 0.5 }), '返工率 50%');
  // Four runs are too few to judge by, even when everything was rejected.
  assert.equal(needsReview({ ...metrics, runs: 4, rejectionRate: 1 }), undefined);
});

test('a run counts for the model that did most of it', () => {
  const by = (...models: string[]) =>
    trace([
      node(
        'a',
        models.map((model) => attempt(0, 1, { model })),
      ),
    ]);
  // The first run goes to y by two attempts to one. The second is a tie, which goes to x, the
  // model met first. The third names no model and appears nowhere.
  const metrics = computeMetricsByModel([by('x', 'y', 'y'), by('x', 'y'), by('')]);
  assert.deepEqual(
    Object.entries(metrics).map(([model, { runs }]) => [model, runs]),
    [
      ['y', 1],
      ['x', 1],
    ],
  );
});
