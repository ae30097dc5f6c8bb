// Every failure of a call to the runtime service is of this one kind: callers read its status, pages its code.

import { CodedError } from '../../base/codedError.ts';
import { formatErrorCodePrefix, normalizeErrorCode } from '../../base/errors/codePrefix.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { jsonIn, record, text } from '../../base/loose.ts';
import { parseRetryAfter } from '../../base/retry.ts';

const MAX_DETAIL_CHARS = 500;

interface ErrorMore {
  readonly errorCode?: string | undefined;
  readonly retryAfterMs?: number | undefined;
  readonly cause?: unknown;
}

export class YelvoApiError extends CodedError {
  /** The HTTP status; 0 when no answer came. */
  readonly status: number;
  /** The service's own name for the reason, for callers only. */
  readonly errorCode?: string;
  /** How long the service asks to wait. */
  readonly retryAfterMs?: number;
  declare readonly detail: string;

  constructor(status: number, detail: string, { errorCode, retryAfterMs, cause }: ErrorMore = {}) {
    const code = `YELVO_API_${status}`;
    super(code, `${formatErrorCodePrefix(code, errorCode)} ${detail}`, {
      detail,
      ...(cause !== undefined && { cause }),
    });
    this.name = 'YelvoApiError';
    this.status = status;
    if (errorCode !== undefined) this.errorCode = errorCode;
    if (retryAfterMs !== undefined) this.retryAfterMs = retryAfterMs;
  }
}

/** What went wrong before the service answered. */
export const connectionError = (error: unknown): YelvoApiError =>
  error instanceof YelvoApiError ? error : new YelvoApiError(0, messageOf(error), { cause: error });

export function httpError(status: number, retryAfter: string | undefined, body: string): YelvoApiError {
  const isRefusal = status >= 400 && status < 500;
  return new YelvoApiError(status, parseDetail(body), {
    errorCode: isRefusal ? errorCodeIn(body) : undefined,
    retryAfterMs: parseRetryAfter(retryAfter),
  });
}

/** The readable part of an error's body. */
export function parseDetail(body: string): string {
  if (body === '') return '(empty body)';
  const { detail } = record(safeParseJson(body));
  if (detail === undefined) return body.slice(0, MAX_DETAIL_CHARS);
  if (typeof detail === 'string') return detail;
  const { error, message, msg } = record(detail);
  return (
    [error, message, msg].map((part) => text(part)).find(Boolean) ?? JSON.stringify(detail).slice(0, MAX_DETAIL_CHARS)
  );
}

/** Beside the detail or inside it. */
function errorCodeIn(body: string): string | undefined {
  const answer = record(safeParseJson(body));
  const detail = record(answer.detail);
  return [answer.error_code, answer.code, detail.error_code, detail.code].map(normalizeErrorCode).find(Boolean);
}

/** Null for whatever isn't JSON. */
export const safeParseJson = (body: string): unknown => jsonIn(body) ?? null;
