// Why a model gave no reply, in the words of the protocol, and whether another try may help.

import { SAYS_THAT_ACCOUNT_IS_EMPTY } from '../../src/base/errors/emptyAccount.ts';
import { redactSecrets } from '../../src/base/log/redaction.ts';
import { number, record, text } from '../../src/base/loose.ts';
import { isMachineOffline, OFFLINE_EGRESS_BLOCKED } from '../../src/base/machineOffline.ts';
import { type FailureKind, MAX_FAILURE_MESSAGE, type TurnFailure } from '../contract.ts';

export class ModelError extends Error {
  readonly failure: TurnFailure;
  /**
   * "offline": the machine itself has no way out; waiting helps, asking again at once doesn't. "once": another try takes
   * minutes, so that one is enough.
   */
  readonly mayPass: boolean | 'offline' | 'once';

  constructor(failure: TurnFailure, mayPass: ModelError['mayPass'] = false) {
    const message = redactSecrets(failure.message).slice(0, MAX_FAILURE_MESSAGE);
    super(message);
    this.failure = { ...failure, message };
    this.mayPass = mayPass;
  }
}

const busyStatuses = new Set([408, 409, 425, 429]);

/** The first row that fits tells the kind: the statuses it may have, and what the provider's text says. */
const kinds: readonly (readonly [FailureKind, readonly number[], RegExp?])[] = [
  ['context_limit', [413]],
  [
    'context_limit',
    [400, 422, 500],
    /context.{0,20}(length|window|limit|size)|prompt (is )?too long|too many tokens|(maximum|exceed).{0,30}tokens|reduce the length|max(imum prompt)? length|range of input length|input.{0,20}too long|token limit|上下文|输入.{0,6}过长|prompt.{0,3}超长/i,
  ],
  ['quota_exhausted', [402]],
  // Some call a mere rate by the name of an empty account.
  ['server_overloaded', [429], /rate.?limit|throttl|allocated quota|并发|频率|速率/i],
  ['quota_exhausted', [400], SAYS_THAT_ACCOUNT_IS_EMPTY],
  [
    'quota_exhausted',
    [401, 403, 429],
    /insufficient|balance|billing|credit|current quota|arrear|overdue|good standing|usage limit|spending limit|余额|欠费|额度/i,
  ],
  ['policy_blocked', [451]],
  [
    'policy_blocked',
    [400, 403, 422],
    /content.{0,3}(policy|filter|management)|safety|moderation|inappropriate|sensitive.{0,3}(content|information|words)|new_sensitive|exists risk|high risk|data_?inspection|flagged|敏感|违规|审核/i,
  ],
  ['unauthorized', [400], /api.?key.{0,20}(not valid|invalid|incorrect)|invalid.{0,3}api.?key/i],
  // The place is refused, not the key.
  ['other', [403], /country|region|territory/i],
  ['unauthorized', [401, 403]],
  ['model_not_found', [404]],
  [
    'model_not_found',
    [400],
    /model.{0,80}(not (found|exist|support)|unknown|invalid)|no such model|模型.{0,20}不存在/i,
  ],
];

export function refusal(status: number, detail: string, retryAfter?: string | null): ModelError {
  const isBusy = busyStatuses.has(status) || status >= 500;
  const seconds = secondsOf(retryAfter);
  const found = kinds.find(([, statuses, words]) => statuses.includes(status) && (words?.test(detail) ?? true));
  // Some name their billing page in every refusal, but whoever says when to come again only has too much to do.
  const isPassing = isBusy && seconds !== undefined;
  const kind = (isPassing ? undefined : found?.[0]) ?? (isBusy ? 'server_overloaded' : 'other');
  return new ModelError(
    {
      kind,
      ...(status >= 100 && status < 600 && { status }),
      ...(seconds !== undefined && { retry_after_s: seconds }),
      ...(kind === 'context_limit' && { compactable: true }),
      message: messageIn(detail) || `HTTP ${status}`,
    },
    kind === 'server_overloaded',
  );
}

/** What stands in an answer's body, or in an error event of a stream that had begun well. */
function messageIn(detail: string): string {
  try {
    const parsed: unknown = JSON.parse(detail);
    // Gemini's answer is a list.
    const answer = record(Array.isArray(parsed) ? parsed[0] : parsed);
    const error = record(answer.error);
    return text(error.message) || text(answer.error) || text(answer.message) || text(answer.detail) || detail;
  } catch {
    // A server in between answers with a page.
    return detail.trimStart().startsWith('<') ? '' : detail.trim();
  }
}

function secondsOf(retryAfter: string | null | undefined): number | undefined {
  if (!retryAfter) return undefined;
  const seconds = Number(retryAfter);
  const wait = Number.isNaN(seconds) ? (Date.parse(retryAfter) - Date.now()) / 1000 : seconds;
  return Number.isNaN(wait) ? undefined : Math.max(0, wait);
}

const eventStatuses: Record<string, number> = {
  authentication_error: 401,
  billing_error: 402,
  bio_policy: 451,
  content_filter: 451,
  context_length_exceeded: 413,
  insufficient_quota: 402,
  invalid_prompt: 451,
  invalid_request_error: 400,
  not_found_error: 404,
  overloaded_error: 529,
  permission_error: 403,
  rate_limit_error: 429,
  rate_limit_exceeded: 429,
  request_too_large: 413,
};

/** An error that arrives inside a stream. */
export function refusalInStream(error: unknown): ModelError {
  const { type, code, status } = record(error);
  const told = number(Number(status ?? code)) || eventStatuses[text(code)] || eventStatuses[text(type)] || 500;
  return refusal(told, JSON.stringify({ error }));
}

const offlineCodes = new Set(['EAI_AGAIN', 'ENETDOWN', 'ENETUNREACH']);
/** With a connection these speak of the address alone. */
const unknownAddressCodes = new Set(['ENOTFOUND', 'EHOSTUNREACH']);

export function lostConnection(error: unknown): ModelError {
  const cause = record(record(error).cause ?? error);
  const code = text(cause.code);
  const said = new Set([text(record(error).message), text(cause.message) || code]);
  const message = [...said].filter(Boolean).join(': ');
  const isOffline = offlineCodes.has(code) || (unknownAddressCodes.has(code) && isMachineOffline());
  return new ModelError({ kind: 'network', message }, isOffline ? 'offline' : code !== OFFLINE_EGRESS_BLOCKED);
}
