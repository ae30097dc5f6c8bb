/*
 * Checks what a metrics report gives away and when it leaves the machine. One report, built once
 * from three processes, serves all the tests. A table of cases then sends it through a fake fetch
 * that notes the header names, so each case shows both the answer and what was sent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { computeProductionMetrics } from '../../workflow/traces/metrics.ts';
import { buildMetricsReport, type SendOptions, sendMetricsReport } from './metricsReport.ts';

/**
 * The metrics of no runs give the full shape; the count is raised because processes without runs
 * are dropped from the report.
 */
const metrics = { ...computeProductionMetrics([]), runs: 2 };
const process = (id: string, tier: 'L1' | 'L2') => ({ id, version: '1.0.0', tier, metrics });
const report = buildMetricsReport({
  appVersion: '1',
  processes: [
    process('acme-purchase', 'L1'),
    process('purchase', 'L2'),
    { ...process('idle', 'L2'), metrics: { ...metrics, runs: 0 } },
  ],
});

test('only standard processes are named in the report, and only those that ran are in it', () => {
  const [own, standard, ...others] = report.items;
  assert.deepEqual([standard?.process, standard?.version, others], ['purchase', '1.0.0', []]);
  // The own process is named by its tier and a piece of a hash, and has no version that could tell
  // it apart.
  assert.ok(own && !('version' in own) && !JSON.stringify(report).includes('acme'));
});

const https = 'https://metrics.example';
// A text as the result is a reason given before any request, so no headers are expected; a number
// is the status that the fake service answers. The case without an address needs
// QUORVANE_METRICS_ENDPOINT to be unset, since the sender falls back to it.
for (const [what, options, result, headers] of [
  ['without consent', { consent: false, endpoint: https }, 'no_consent', undefined],
  ['without an address', {}, 'no_endpoint', undefined],
  [
    'over a safe connection',
    { endpoint: https, installId: 'abcd-1234' },
    200,
    ['authorization', 'content-type', 'x-quorvane-install-id'],
  ],
  ['over an open connection, without the token', { endpoint: 'http://metrics.example' }, 200, ['content-type']],
  ['with a strange installation', { endpoint: https, installId: 'a b' }, 503, ['authorization', 'content-type']],
] as const) {
  test(`the report, sent ${what}`, async () => {
    let sent: string[] | undefined;
    const fetchImpl: SendOptions['fetchImpl'] = async (_, request) => {
      // Headers gives its names in lower case and sorted, so the expected lists must be in
      // alphabetical order.
      sent = [...new Headers(request?.headers).keys()];
      return new Response('', { status: Number(result) });
    };
    // The options come last so that a case can take back the consent given here.
    const answer = await sendMetricsReport(report, { consent: true, accessToken: 'token', fetchImpl, ...options });
    const reason = typeof result === 'string' ? result : `http_${result}`;
    assert.deepEqual(answer, result === 200 ? { sent: true } : { sent: false, reason });
    assert.deepEqual(sent, headers);
  });
}

test('a service that nobody reaches is a reason, no failure', async () => {
  const fetchImpl = () => Promise.reject(new Error('offline'));
  const options = { consent: true, endpoint: https, fetchImpl };
  assert.deepEqual(await sendMetricsReport(report, options), { sent: false, reason: 'unreachable' });
  // This fetch would give "unreachable", so "empty" shows that the items are checked before
  // anything is sent.
  assert.deepEqual(await sendMetricsReport({ ...report, items: [] }, options), { sent: false, reason: 'empty' });
});
