// What the billing service refuses, in words for people; and how an outage is told from a refusal.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { record } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import { diagnose } from './diagnostics.ts';
import { isServiceReply } from './errors.ts';

/** What the service says when it gives no reason for a failed order. */
export const PAY_CREATE_FAILED_DEFAULT = i18nKey('创建支付订单失败');

const SIGN_IN_EXPIRED = 'AUTH_TOKEN_INVALID';
const NUMBER = String.raw`\s*(\d+(?:\.\d+)?)\s*`;
const amountRange = new RegExp(String.raw`amount out of range \[${NUMBER},${NUMBER}\]`, 'i');

export class BillingRequestError extends CodedError {
  /** Of the reply. */
  readonly status: number | undefined;

  constructor(code: string, message: string, status?: number) {
    super(code, message);
    this.name = 'BillingRequestError';
    this.status = status;
  }
}

/** Nothing for an outage and for whatever else is no refusal. */
export function billingErrorOf(error: unknown): BillingRequestError | null {
  if (error instanceof BillingRequestError) return error;
  const isReply = isServiceReply(error);
  if (record(error).code === SIGN_IN_EXPIRED || (isReply && error.status === 401)) {
    return new BillingRequestError(SIGN_IN_EXPIRED, t('登录已过期，请重新登录'), 401);
  }
  if (!isReply) return null;
  const { status, code = `HTTP_${status}` } = error;
  const isRefusal = (status >= 400 && status < 500) || code.startsWith('PAY_');
  return isRefusal
    ? new BillingRequestError(code, billingErrorMessage(code, messageOf(error).trim(), status), status)
    : null;
}

export function billingErrorMessage(code: string, raw: string, status?: number): string {
  const [, lowest, highest] = amountRange.exec(raw) ?? [];
  if (highest) return t('充值金额需在 {p0} ~ {p1} 元之间', { p0: lowest, p1: highest });
  if (code === 'PAY_METHOD_DISABLED') return t('该支付方式未启用，请换一种支付方式');
  if (status === 429) return t('请求太快，稍等一下再试');
  const detail = /^HTTP \d{3}$/i.test(raw) ? '' : raw && t(raw);
  if (code === 'PAY_CREATE_FAILED') {
    const hasReason = detail !== '' && raw !== PAY_CREATE_FAILED_DEFAULT;
    return hasReason ? t('创建支付订单失败：{p0}', { p0: detail }) : t(PAY_CREATE_FAILED_DEFAULT);
  }
  return detail
    ? t('支付服务拒绝了这次请求：{p0}', { p0: detail })
    : t('支付服务拒绝了这次请求，请检查金额和支付方式后重试');
}

export const isSignInExpired = ({ code }: BillingRequestError): boolean => code === SIGN_IN_EXPIRED;

/** Gives nothing when the answer can't be had. Only refusals that `concern` the person reach the caller. */
export async function unlessUnavailable<T>(
  what: string,
  ask: () => Promise<T>,
  concern: (refusal: BillingRequestError) => boolean = () => false,
): Promise<T | null> {
  try {
    return await ask();
  } catch (error) {
    const refusal = billingErrorOf(error);
    if (refusal && concern(refusal)) {
      diagnose(`${what} 被拒: ${refusal.code}`, error);
      throw refusal;
    }
    diagnose(`${what} 失败（服务端不可达/502，降级返 null）:`, error);
    return null;
  }
}
