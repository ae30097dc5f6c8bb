// Keeps a page from calling a costly handler too often: so many calls a minute, counted from the first call of each
// minute. Refused calls count too.

import { CodedError } from '../base/codedError.ts';
import { t } from '../base/texts/translate.ts';

const WINDOW_MS = 60_000;

const windows = new Map<string, { count: number; readonly resetAt: number }>();

/** Throws when the calls under this label (the name of the channel's constant) exceed the limit. */
export function rateLimit(label: string, maxPerMinute: number, now: number = performance.now()): void {
  let window = windows.get(label);
  if (!window || now >= window.resetAt) {
    window = { count: 0, resetAt: now + WINDOW_MS };
    windows.set(label, window);
  }
  window.count += 1;
  if (window.count <= maxPerMinute) return;
  const message = t('请求过于频繁，请稍后再试（{channel}: {maxPerMinute}/min）', { channel: label, maxPerMinute });
  throw new CodedError('RATE_LIMITED', message);
}
