// How the account service's refusals look to callers, and what people read of them.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { type Loose, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';

/** A reply with a redirect or an error status. */
export class AuthHttpError extends Error {
  readonly status: number;
  /** The service's own code, when it sent one. */
  readonly code?: string;
  /** The beginning of the reply. */
  readonly bodySnippet?: string;
  /** The service speaks JSON: this came from something on the way, such as a company's web filter. */
  readonly isForeign: boolean;

  constructor(
    status: number,
    message: string,
    reply: { code?: string; bodySnippet?: string; isForeign?: boolean } = {},
  ) {
    super(message);
    this.name = 'AuthHttpError';
    this.status = status;
    this.isForeign = reply.isForeign ?? false;
    if (reply.code) this.code = reply.code;
    if (reply.bodySnippet) this.bodySnippet = reply.bodySnippet;
  }
}

const tokenRefusals: ReadonlySet<number> = new Set([401, 403, 410]);

/** Whether the service refused the token itself, rather than being out of reach or busy. */
export const refusesToken = (error: unknown): error is AuthHttpError =>
  isServiceReply(error) && tokenRefusals.has(error.status);

export const isServiceReply = (error: unknown): error is AuthHttpError =>
  error instanceof AuthHttpError && !error.isForeign;

/** A refusal that came with a good status, in the service's own words. */
export const refusalIn = ({ code, msg, message }: Loose, usual: { readonly code: string; readonly said: string }) =>
  new CodedError(text(code, usual.code), text(msg) || text(message) || usual.said);

export const signInRequired = () => new CodedError('AUTH_TOKEN_INVALID', t('请先登录'));
export const signInExpired = () => new CodedError('AUTH_TOKEN_INVALID', t('登录已过期，请重新登录'));
export const signInChanged = () => new CodedError('AUTH_ACCOUNT_CHANGED', t('登录的账号已经变了，这次操作没有完成'));
export const requestTimedOut = () => new CodedError('AUTH_REQUEST_TIMEOUT', t('请求超时，请稍后重试'));

const timeoutWords = /AUTH_REQUEST_TIMEOUT|ETIMEDOUT|timeout|请求超时/i;
const networkWords = /ECONNREFUSED|ECONNRESET|ENOTFOUND|EAI_AGAIN|fetch failed|failed to fetch|network/i;
const technicalWords = [
  /^(?:http\s*\d|[{[]|<!doctype|<html)/i,
  /\bE[A-Z]{3,}\b/,
  /\b(?:TypeError|SyntaxError|ZodError)\b|\/Users\/|[a-z]:\\/i,
];

/** One sentence for the window; the fallback stands in for messages that only engineers understand. */
export function sanitizeAuthUserMessage(error: unknown, fallback: string): string {
  const status = error instanceof AuthHttpError ? error.status : 0;
  if (status >= 500 || (status > 0 && !isServiceReply(error))) return t('服务暂时不可用，请稍后重试');
  if (status === 401) return t('登录已过期，请重新登录');
  if (status === 403) return t('没有权限执行此操作');
  if (status === 429) return t('请求过于频繁，请稍后再试');
  const message = messageOf(error).trim();
  if ((error as { code?: unknown } | undefined)?.code === 'AUTH_REQUEST_TIMEOUT' || timeoutWords.test(message)) {
    return t('请求超时，请稍后重试');
  }
  if (networkWords.test(message)) return t('网络连接失败，请检查网络后重试');
  const isTechnical = message === '' || technicalWords.some((words) => words.test(message));
  return isTechnical ? fallback : message;
}
