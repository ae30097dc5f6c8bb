// Why a model gave no answer, in one sentence that says what to do.

import { balanceNoticeOf } from '../../../base/billing/balanceNotice.ts';
import { noteBillingFailure } from '../../../base/billing/spendGuard.ts';
import { CodedError } from '../../../base/codedError.ts';
import { classifyHttpFailure, type ErrorKind } from '../../../base/errors/classify.ts';
import type { Log } from '../../../base/log/log.ts';
import { record } from '../../../base/loose.ts';
import { isRetryableError } from '../../../base/retry.ts';
import { t } from '../../../base/texts/translate.ts';
import { PLATFORM_CHANNEL_PROVIDER } from '../catalog/providers.ts';

/**
 * `kind` decides whether a wait may help, see `isTransientChannelError`. `code` tells callers what
 * failed and is the general one unless given.
 */
export class ModelCallError extends CodedError {
  readonly kind: string;

  constructor(kind: string, message: string, code = 'MODEL_CALL_FAILED') {
    super(code, message);
    this.name = 'ModelCallError';
    this.kind = kind;
  }
}

/**
 * Whole seconds: 180000 ms reads as 180, and anything under 500 ms as 0. A model without a name is
 * called the system default.
 */
export const timeoutError = (model: string, timeoutMs: number): ModelCallError =>
  new ModelCallError(
    'timeout',
    t('模型 {p0} 超过 {p1} 秒没有返回', { p0: model || t('系统默认'), p1: Math.round(timeoutMs / 1000) }),
    'ONESHOT_TIMEOUT',
  );

/** What forbids the call says so itself. */
export function unreachableError(label: string, error: unknown): unknown {
  // Looks one level into `cause` as well, because fetch wraps the error that stopped it in one of
  // its own. Such an error is passed on as it is, with its code and message.
  const isForbidden = [error, record(error).cause].some((one) => one instanceof CodedError);
  return isForbidden
    ? error
    : new ModelCallError('network', t('通道「{p0}」没有响应，请检查它的接口地址', { p0: label }));
}

export const noAddressError = (label: string): CodedError =>
  notConfiguredError(t('通道「{p0}」没有接口地址，请到「设置 → AI 模型」配置', { p0: label }));

/**
 * Not a `ModelCallError`, so `isTransientChannelError` leaves the decision on it to
 * `isRetryableError`.
 */
export const notConfiguredError = (message: string): CodedError =>
  new CodedError('MODEL_CHANNEL_NOT_CONFIGURED', message);

/**
 * A kind that isn't listed, such as `quota` or `auth`, counts as lasting: repeating the call won't
 * help until somebody changes something.
 */
const passingKinds: ReadonlySet<string> = new Set([
  'timeout',
  'network',
  'server',
  'server_overloaded',
  'rate_limited',
]);

/** Whether the same call may succeed after a wait. */
export const isTransientChannelError = (error: unknown): boolean =>
  error instanceof ModelCallError ? passingKinds.has(error.kind) : isRetryableError(error);

/** A provider's refusal of a direct call. */
export interface ChannelRefusal {
  /**
   * Becomes the tag of the log entry.
   */
  readonly purpose: string;
  /**
   * Compared with the platform's own channel, which decides how a money problem is worded and
   * noted. People see `label` instead.
   */
  readonly provider: string;
  /** The provider's name for people. */
  readonly label: string;
  readonly model: string;
  readonly status: number;
  /**
   * The provider's words in full. The kind and the balance are judged by them before they are
   * shortened for people.
   */
  readonly detail: string;
}

/**
 * A balance notice overrides the kind found from the status. What looked like `rate_limited`
 * becomes `quota`, which isn't transient and so isn't worth a retry.
 */
export function channelError(refusal: ChannelRefusal, log: Log): ModelCallError {
  const { status, detail } = refusal;
  const kind = classifyHttpFailure(status, detail);
  // A rejected key is left out: its message must be about the key, whatever else the detail says.
  const balance = kind === 'auth' ? undefined : balanceMessage(refusal, log);
  if (balance) return new ModelCallError('quota', balance);
  const message = messages[kind] ?? otherMessage;
  // The detail is made readable only for the sentence. An HTML page shrinks to its title, or to
  // nothing if it has none.
  return new ModelCallError(kind, message({ ...refusal, detail: readable(detail) }));
}

/** Nothing for a refusal that isn't about money. */
function balanceMessage({ purpose, provider, model, status, detail }: ChannelRefusal, log: Log): string | undefined {
  // The status is put in front, so the balance check and the billing note see it together with the
  // detail.
  const failure = `HTTP ${status} ${detail}`;
  const isPlatform = provider === PLATFORM_CHANNEL_PROVIDER;
  const notice = balanceNoticeOf(failure, isPlatform);
  if (!notice) return undefined;
  // Only the platform's own channel is noted. An empty account at another provider says nothing
  // about the platform's balance.
  if (isPlatform) noteBillingFailure(failure);
  log.warn(purpose, '模型通道余额不足', { provider, model, status, detail: detail.slice(0, 300) });
  return notice.message;
}

/** Of a web page, its title. */
export const readable = (detail: string) =>
  /^\s*</.test(detail) ? (/<title[^>]*>([^<]*)/i.exec(detail)?.[1]?.trim() ?? '') : detail;

type Message = (refusal: ChannelRefusal) => string;

/**
 * Shared by `model` and `address`: for both the advice is to choose another model.
 */
const noSuchModel: Message = ({ label, model }) =>
  t('通道「{p0}」没有模型 {p1}，请在本模块换一个模型', { p0: label, p1: model });
const otherMessage: Message = ({ model, detail }) => t('模型 {p0} 调用失败：{p1}', { p0: model, p1: detail });

/**
 * Partial, since not every kind needs a sentence of its own. `channelError` uses `otherMessage`
 * for the rest.
 */
const messages: Partial<Record<ErrorKind, Message>> = {
  auth: ({ label, detail }) => t('通道「{p0}」拒绝了 Key（{p1}）', { p0: label, p1: detail }),
  // Drops the status from the detail, as it tells people nothing here: "HTTP 502 Bad Gateway"
  // becomes "Bad Gateway".
  server: ({ label, model, detail }) =>
    t('模型 {p0} 暂时用不了：通道「{p1}」的上游没有正常响应（{p2}）。请稍后再试，或在本模块换一个模型', {
      p0: model,
      p1: label,
      p2: detail.replace(/HTTP\s*\d{3}/g, '').trim(),
    }),
  model: noSuchModel,
  address: noSuchModel,
  rate_limited: ({ label, detail }) =>
    t('通道「{p0}」请求太频繁，被限流了：请稍后再试，或在本模块换一个通道的模型（{p1}）', { p0: label, p1: detail }),
  blocked: ({ label, detail }) =>
    t(
      '请求被服务前面的防护拦截了（{p0}：{p1}），没有到达模型，不是 API Key 的问题：请联系服务方放行这个客户端，或稍后再试',
      { p0: label, p1: detail },
    ),
  forbidden: ({ detail }) => t('服务拒绝了这次请求（403）：{p0}。请向服务方确认这个账号能否使用该模型', { p0: detail }),
  bad_request: ({ label, model, detail }) =>
    t(
      '通道「{p0}」不接受这次请求：多半是模型名「{p1}」或参数不被这个通道支持，请检查模型 ID，或在本模块换一个模型（{p2}）',
      { p0: label, p1: model, p2: detail },
    ),
};
