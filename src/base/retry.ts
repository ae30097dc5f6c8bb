// Repeats calls to services that failed for a passing reason: a few attempts with growing waits, or the wait that the
// server asks for. An abort ends it at once, also in the middle of a wait.

import { setTimeout as wait } from 'node:timers/promises';
import { number, record } from './loose.ts';

/** Three attempts; the first starts at once. */
export const DEFAULT_RETRY_DELAYS_MS: readonly number[] = [0, 2000, 5000];
export const MAX_SERVER_RETRY_DELAY_MS = 60_000;

export interface RetryOptions {
  /** The wait before each attempt; its length is the number of attempts. */
  readonly delaysMs?: readonly number[];
  readonly shouldRetry?: (error: unknown, attempt: number) => boolean;
  readonly sleep?: (milliseconds: number, signal?: AbortSignal) => Promise<void>;
  readonly onRetry?: (error: unknown, attempt: number, delay: number) => void;
  readonly signal?: AbortSignal;
}

const passingReasons =
  /pool busy|pool_busy|poolbusy|econnrefused|econnreset|etimedout|timeout|network|fetch failed|socket hang/i;

const isAbort = (error: unknown) => record(error).name === 'AbortError';
const aborted = () => new DOMException('The operation was aborted', 'AbortError');

/** An error may carry the server's wish as `retryAfterMs`. The last attempt's error reaches the caller unchanged. */
export async function withRetry<T>(call: (attempt: number) => Promise<T>, options: RetryOptions = {}): Promise<T> {
  const { shouldRetry = isRetryableError, sleep = defaultSleep, onRetry, signal } = options;
  const delaysMs = options.delaysMs?.length ? options.delaysMs : DEFAULT_RETRY_DELAYS_MS;
  for (let attempt = 0; ; attempt++) {
    if (signal?.aborted) throw aborted();
    try {
      return await call(attempt);
    } catch (error) {
      const next = attempt + 1;
      if (isAbort(error) || next >= delaysMs.length || !shouldRetry(error, attempt)) throw error;
      const retryAfterMs = record(error).retryAfterMs as number | undefined;
      const delay = retryDelayFor(next, { delaysMs, retryAfterMs });
      onRetry?.(error, next, delay);
      await sleep(delay, signal);
    }
  }
}

export function isRetryableError(error: unknown): boolean {
  const { status, message } = record(error);
  if (typeof status === 'number') return [0, 408, 429].includes(status) || status >= 500;
  return passingReasons.test(String(message ?? error));
}

export interface RetryDelayOptions {
  readonly delaysMs?: readonly number[];
  readonly retryAfterMs?: number;
  readonly maxServerDelayMs?: number;
}

export function retryDelayFor(attempt: number, options: RetryDelayOptions = {}): number {
  const { delaysMs = DEFAULT_RETRY_DELAYS_MS, maxServerDelayMs = MAX_SERVER_RETRY_DELAY_MS } = options;
  if (attempt <= 0) return 0;
  const wished = number(options.retryAfterMs, -1);
  if (wished >= 0) return Math.min(wished, maxServerDelayMs);
  return delaysMs[attempt] ?? delaysMs.at(-1) ?? 0;
}

/** Reads a Retry-After header: seconds or a date. Nothing when it says neither. */
export function parseRetryAfter(value: string | null | undefined, now = Date.now()): number | undefined {
  const wish = value?.trim() ?? '';
  if (/^\d+(\.\d+)?$/.test(wish)) return Math.round(Number(wish) * 1000);
  const date = /[a-z]/i.test(wish) ? Date.parse(wish) : Number.NaN;
  return Number.isNaN(date) ? undefined : Math.max(0, date - now);
}

export async function defaultSleep(milliseconds: number, signal?: AbortSignal): Promise<void> {
  if (milliseconds <= 0) return;
  await wait(milliseconds, undefined, { signal }).catch(() => {
    throw aborted();
  });
}
