// Finds out why a model fails when nobody passed on what its provider said: sends it the smallest possible message and
// words the refusal. Holds no state and never fails.

import { balanceNoticeOf } from '../../../base/billing/balanceNotice.ts';
import { noteBillingFailure } from '../../../base/billing/spendGuard.ts';
import { jsonIn, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { PLATFORM_CHANNEL_PROVIDER } from '../catalog/providers.ts';
import { ping, type TestTarget } from '../settings/connectionTest.ts';
import { readable } from './channelError.ts';
import { humanizeReplyError } from './replyErrors.ts';

/** A brain, as far as it is known. */
export type BrainProbeTarget = Pick<TestTarget, 'provider' | 'model'> & Partial<TestTarget>;

export interface BrainProbeResult {
  /** 400 or more. */
  readonly status: number;
  /** How the answer begins. */
  readonly raw: string;
  readonly message: string;
}

const PROBE_TIMEOUT_MS = 12_000;
const MAX_RAW = 300;

/** Nothing when the provider refuses nothing, or can't be asked. */
export async function probeBrainError(target: BrainProbeTarget): Promise<BrainProbeResult | undefined> {
  const { provider } = target;
  const [baseUrl = '', apiKey = '', model = ''] = [target.baseUrl, target.apiKey, target.model].map((part) =>
    part?.trim(),
  );
  if (!baseUrl || !apiKey || !model) return undefined;
  try {
    const { status, raw } = await ping({ provider, baseUrl, apiKey, model }, PROBE_TIMEOUT_MS);
    if (status < 400) return undefined;
    return { status, raw: raw.slice(0, MAX_RAW), message: messageFor(provider, status, extractMessage(status, raw)) };
  } catch {
    return undefined; // the caller keeps what it knows
  }
}

function messageFor(provider: string, status: number, upstream: string): string {
  const isPlatform = provider === PLATFORM_CHANNEL_PROVIDER;
  const failure = `HTTP ${status} ${upstream}`;
  if (isPlatform) noteBillingFailure(failure);
  const notice = balanceNoticeOf(failure, isPlatform);
  if (notice) return notice.message;
  const plain = `${status} ${upstream}`;
  const humanized = humanizeReplyError(plain);
  return humanized && humanized !== plain
    ? t('上游 {p0}：{upstream}（{humanized}）', { p0: status, upstream, humanized })
    : t('上游 {p0}：{upstream}', { p0: status, upstream });
}

/** The provider's own words, of a web page its title. */
export function extractMessage(status: number, rawBody: string): string {
  const said = saidIn(rawBody) || readable(rawBody).replace(/\s+/g, ' ').trim();
  return said.slice(0, MAX_RAW) || `HTTP ${status}`;
}

function saidIn(rawBody: string): string {
  const { error, message, detail } = record(jsonIn(rawBody));
  const said = record(error).message ?? message ?? detail ?? error;
  return (text(said) || text(record(said).message)).trim();
}
