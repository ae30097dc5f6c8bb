// How a turn ended and what it took: the agent's "complete" frame as records whose every field is certain. A turn that
// stopped short always says so, with a failure that a person can read; one that was stopped on purpose has none.

import { FAILURE_KINDS, type FailureKind, MAX_FAILURE_MESSAGE } from '../../../../agent/contract.ts';
import { finiteNumber, isRecord, type Loose, list, numeric, present, record } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import type { ContextUsage } from '../../../bridge/requests/chatCommands.ts';
import { cut, id, time, turnIdOf } from './fields.ts';
import { MAX_RATE_LIMITS } from './frames.ts';

export interface TurnFailure {
  readonly kind: FailureKind;
  /** HTTP status of the model service. */
  readonly status?: number;
  readonly retryAfterSeconds?: number;
  /** Milliseconds since 1970. */
  readonly resetsAt?: number;
  readonly message: string;
  /** Only for "context_limit": the conversation can be shortened to go on. */
  readonly compactable?: boolean;
}

export interface RateLimit {
  readonly id: string;
  /** 0 to 100. */
  readonly usedPercent: number;
  readonly windowMinutes?: number;
  /** Milliseconds since 1970. */
  readonly resetsAt?: number;
}

export interface TurnOutcome {
  readonly turnId?: string;
  readonly completed: boolean;
  readonly partial: boolean;
  readonly exitReason?: string;
  readonly failure?: TurnFailure;
  readonly rateLimits?: readonly RateLimit[];
  /** The model refuses requests without this limit for its reply. */
  readonly neededOutputTokens?: number;
}

export interface CompletionStats {
  /** What was written to the provider's cache included. */
  readonly tokensIn: number;
  readonly tokensOut: number;
  readonly durationMs: number;
  readonly toolsUsed: readonly string[];
  readonly cacheReadTokens?: number;
  readonly cacheWriteTokens?: number;
  readonly lightCalls?: number;
  readonly modelCalls?: number;
  /** What other models of a combination took of all that. */
  readonly others?: readonly ModelShare[];
}

export interface ModelShare {
  readonly model: string;
  readonly tokensIn: number;
  readonly tokensOut: number;
  readonly cacheReadTokens?: number;
}

export type { ContextUsage };

const BUDGET_STOP = /^(max_iterations_reached|tool_budget_exhausted)\b/;

/** Of a "complete" frame, or of one that a session makes itself for a turn without an end. */
export function mapTurnOutcome(frame: Loose): TurnOutcome {
  const exitReason = cut(frame.exit_reason, 64);
  const reported = mapTurnFailure(frame.failure);
  const stopped = exitReason === 'tool_loop_halt' || BUDGET_STOP.test(exitReason);
  const completed = !reported && !stopped && frame.completed !== false;
  const isShort = !completed && !/interrupt|cancel/i.test(exitReason);
  const isDiscarded =
    exitReason === 'partial' && typeof frame.final_message === 'string' && !frame.final_message.trim();
  const rateLimits = mapRateLimits(frame.rate_limits);
  return present({
    ...turnIdOf(frame),
    completed,
    partial: frame.partial === true,
    exitReason: exitReason || undefined,
    failure: reported ?? (isShort ? incompleteFailure(isDiscarded ? 'partial_discarded' : exitReason) : undefined),
    rateLimits: rateLimits?.length ? rateLimits : undefined,
    neededOutputTokens: positive(finiteNumber(frame.needed_output_tokens)),
  });
}

export function mapTurnFailure(value: unknown): TurnFailure | undefined {
  if (!isRecord(value)) return undefined;
  const kind = FAILURE_KINDS.find((known) => known === value.kind) ?? 'other';
  const status = finiteNumber(value.status) ?? 0;
  const retryAfter = finiteNumber(value.retry_after_s) ?? finiteNumber(value.retry_after_seconds) ?? -1;
  return present({
    kind,
    status: Number.isInteger(status) && status >= 100 && status <= 599 ? status : undefined,
    retryAfterSeconds: retryAfter >= 0 ? retryAfter : undefined,
    resetsAt: time(value.resets_at),
    message: t(cut(value.message, MAX_FAILURE_MESSAGE)),
    compactable: kind === 'context_limit' && typeof value.compactable === 'boolean' ? value.compactable : undefined,
  });
}

const INCOMPLETE_TEXTS: Readonly<Record<string, string>> = {
  tool_loop_halt: i18nKey('AI 反复用同一个工具，没有进展，这一轮已停下。请补充说明或换种说法再试'),
  max_iterations_reached: i18nKey('这一轮的步骤已用完，事情还没做完。发送“继续”可以接着做'),
  tool_budget_exhausted: i18nKey('这一轮的工具调用次数已用完，事情还没做完。发送“继续”可以接着做'),
  partial_discarded: i18nKey('模型没有给出完整的回复，这一轮没有内容可用，请重试'),
  partial: i18nKey('回复只生成了一部分。发送“继续”可以接着写'),
  stream_end: i18nKey('与 AI 的连接中途断开，回复可能不完整，请重试'),
};

/** For a turn that stopped short without saying why it failed. */
export function incompleteFailure(exitReason = ''): TurnFailure {
  const [reason = ''] = /^\w+/.exec(exitReason) ?? [];
  const known = Object.hasOwn(INCOMPLETE_TEXTS, reason) ? INCOMPLETE_TEXTS[reason] : undefined;
  return { kind: 'incomplete', message: t(known ?? '这一轮没有正常做完，请重试') };
}

/** Nothing when the value is no list. */
export function mapRateLimits(value: unknown): readonly RateLimit[] | undefined {
  if (!Array.isArray(value)) return undefined;
  return value.slice(0, MAX_RATE_LIMITS).flatMap((entry: unknown) => {
    const limit = record(entry);
    const name = id(limit.id, 64);
    const used = finiteNumber(limit.used_percent);
    if (!name || used === undefined) return [];
    return present({
      id: name,
      usedPercent: Math.min(Math.max(used, 0), 100),
      windowMinutes: positive(finiteNumber(limit.window_minutes)),
      resetsAt: time(limit.resets_at),
    });
  });
}

/** The duration is the desktop's own measure, for an agent that gives none. */
export function mapCompletionStats(stats: unknown, fallbackDurationMs: number, usage?: unknown): CompletionStats {
  const { turn, session } = record(usage);
  const counters = record([turn, session, usage].find(isRecord));
  const { duration_ms, api_calls, model_calls } = record(stats);
  const cacheWritten = positive(numeric(counters.cache_write_tokens));
  const calls = [counters.api_calls, counters.model_calls, api_calls, model_calls].map(numeric);
  const { light_calls: lightCalls } = counters;
  return present({
    tokensIn: (numeric(counters.input_tokens) ?? 0) + (cacheWritten ?? 0),
    tokensOut: numeric(counters.output_tokens) ?? 0,
    durationMs: numeric(duration_ms) || fallbackDurationMs,
    toolsUsed: [],
    cacheReadTokens: positive(numeric(counters.cache_read_tokens)),
    cacheWriteTokens: cacheWritten,
    lightCalls: Number.isInteger(lightCalls) && Number(lightCalls) >= 0 ? Number(lightCalls) : undefined,
    modelCalls: positive(calls.find((count) => count !== undefined)),
    others: Array.isArray(counters.others) ? mapModelShares(counters.others) : undefined,
  });
}

const MAX_SHARES = 50;

export const mapModelShares = (value: unknown): readonly ModelShare[] =>
  list(value).slice(0, MAX_SHARES).map(mapModelShare);

export function mapModelShare(value: unknown): ModelShare {
  const share = record(value);
  return present({
    model: cut(share.model, 200),
    tokensIn: (numeric(share.input_tokens) ?? 0) + (numeric(share.cache_write_tokens) ?? 0),
    tokensOut: numeric(share.output_tokens) ?? 0,
    cacheReadTokens: positive(numeric(share.cache_read_tokens)),
  });
}

/** How full the model's context is, from the `usage` of a "complete" frame. */
export function mapContextUsage(usage: unknown): ContextUsage | undefined {
  const context = record(record(usage).context);
  const read = (wire: string, plain: string) => finiteNumber(context[wire]) ?? finiteNumber(context[plain]);
  const usedTokens = read('used_tokens', 'usedTokens') ?? -1;
  const windowTokens = read('window_tokens', 'windowTokens') ?? 0;
  if (usedTokens < 0 || windowTokens <= 0) return undefined;
  const compactThresholdTokens = positive(read('compact_threshold_tokens', 'compactThresholdTokens'));
  return present({ usedTokens, windowTokens, compactThresholdTokens });
}

const positive = (value: number | undefined) => (value !== undefined && value > 0 ? value : undefined);
