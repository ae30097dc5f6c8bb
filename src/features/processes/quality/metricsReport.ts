// How well the account's processes do, in numbers that people may send to the vendor. Nothing in it tells what a company does:
// no titles, goals or results, and ids of its own processes can't be read.

import { sha256Hex } from '../../../base/digest.ts';
import { systemFetch } from '../../../base/systemFetch.ts';
import { mayCarryCredentials } from '../../../core/accounts/cloudAddresses.ts';
import type { ProductionMetrics } from '../../workflow/traces/metrics.ts';
import type { ProcessTier } from '../definition/definition.ts';

export interface MetricsReport {
  readonly schema: 'quorvane-metrics@1';
  readonly appVersion: string;
  readonly generatedAt: string;
  /** Of processes that have run. */
  readonly items: readonly MetricsItem[];
}

export interface MetricsItem {
  readonly process: string;
  /** Only of standard processes. */
  readonly version?: string;
  readonly tier: ProcessTier;
  readonly metrics: Omit<ProductionMetrics, 'cancelStopLatencyMs'>;
}

export interface MeasuredProcess {
  readonly id: string;
  readonly version: string;
  readonly tier: ProcessTier;
  readonly metrics: ProductionMetrics;
}

export interface ReportSource {
  readonly appVersion: string;
  readonly now?: number;
  readonly processes: readonly MeasuredProcess[];
}

export const buildMetricsReport = ({ appVersion, now = Date.now(), processes }: ReportSource): MetricsReport => ({
  schema: 'quorvane-metrics@1',
  appVersion,
  generatedAt: new Date(now).toISOString(),
  items: processes.filter(({ metrics }) => metrics.runs > 0).map(itemOf),
});

function itemOf({ id, metrics: { cancelStopLatencyMs: _, ...metrics }, tier, version }: MeasuredProcess): MetricsItem {
  const isStandard = tier === 'L2';
  return { process: isStandard ? id : anonymizeProcessId(id, tier), ...(isStandard && { version }), tier, metrics };
}

/** The same process always has the same name. */
const anonymizeProcessId = (id: string, tier: ProcessTier) => `${tier}-${sha256Hex(id).slice(0, 16)}`;

export interface SendOptions {
  /** The user has agreed. */
  readonly consent: boolean;
  readonly endpoint?: string | undefined;
  readonly installId?: string | undefined;
  readonly accessToken?: string | undefined;
  readonly fetchImpl?: typeof fetch;
}

export type SendResult = { readonly sent: true } | { readonly sent: false; readonly reason: string };

const INSTALL_ID = /^[\w-]{8,128}$/;
const TIMEOUT_MS = 30_000;

/** Never fails: the reason says what went wrong. */
export async function sendMetricsReport(report: MetricsReport, options: SendOptions): Promise<SendResult> {
  const { accessToken, consent, fetchImpl = systemFetch, installId = '' } = options;
  const endpoint = options.endpoint || process.env.QUORVANE_METRICS_ENDPOINT;
  if (!consent) return notSent('no_consent');
  if (!endpoint) return notSent('no_endpoint');
  if (report.items.length === 0) return notSent('empty');
  const headers = {
    'content-type': 'application/json',
    ...(INSTALL_ID.test(installId) && { 'x-quorvane-install-id': installId }),
    // The endpoint is a setting: whoever listens there may be anybody.
    ...(accessToken && mayCarryCredentials(endpoint) && { authorization: `Bearer ${accessToken}` }),
  };
  try {
    const request = { method: 'POST', headers, body: JSON.stringify(report), signal: AbortSignal.timeout(TIMEOUT_MS) };
    const { ok, status } = await fetchImpl(endpoint, request);
    return ok ? { sent: true } : notSent(`http_${status}`);
  } catch {
    return notSent('unreachable');
  }
}

const notSent = (reason: string): SendResult => ({ sent: false, reason });
