// A request that can't be fulfilled: its status, and a code that callers may act on.

import type { FailureKind } from '../contract.ts';
import { ModelError } from '../model/failure.ts';

/** A model's refusal must not look like one of this service: 401 would mean that our own token is wrong. */
const modelStatuses: Partial<Record<FailureKind, number>> = {
  context_limit: 413,
  model_not_found: 404,
  policy_blocked: 422,
  quota_exhausted: 402,
  server_overloaded: 503,
};

export class Refusal extends Error {
  readonly status: number;
  readonly code: string;
  readonly retryAfter: number | undefined;

  constructor(status: number, code: string, message: string, retryAfter?: number) {
    super(message);
    this.status = status;
    this.code = code;
    this.retryAfter = retryAfter;
  }

  static from(error: unknown): Refusal {
    if (error instanceof Refusal) return error;
    if (!(error instanceof ModelError)) return new Refusal(500, '', 'The agent could not answer this request');
    const { kind, message, retry_after_s } = error.failure;
    return new Refusal(modelStatuses[kind] ?? 502, kind, message, retry_after_s);
  }
}
