import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isRetryableError, parseRetryAfter, withRetry } from './retry.ts';

async function waitsFor(error: unknown): Promise<number[]> {
  const waits: number[] = [];
  const sleep = async (milliseconds: number) => void waits.push(milliseconds);
  const call = async () => {
    throw error;
  };
  // The caller must get the very same error object, not a copy or a wrapper.
  await assert.rejects(withRetry(call, { sleep }), (thrown) => thrown === error);
  return waits;
}

// Three attempts leave two waits, as the leading 0 of the default delays is never slept. Status
// 404 wins over the word "timeout" in the message, and 120000 ms is cut to 60000.
for (const [what, error, waits] of [
  ['a passing failure', new Error('read ECONNRESET'), [2000, 5000]],
  ['a refusal', Object.assign(new Error('timeout'), { status: 404 }), []],
  ['an overload', Object.assign(new Error('busy'), { status: 503 }), [2000, 5000]],
  [
    'a server that asks for two minutes',
    Object.assign(new Error(), { status: 429, retryAfterMs: 120_000 }),
    [60_000, 60_000],
  ],
] as const) {
  test(`${what} is followed by waits of [${waits}] ms`, async () => {
    assert.deepEqual(await waitsFor(error), waits);
  });
}

test('an abort ends the wait and is never retried', async () => {
  const stop = new AbortController();
  let calls = 0;
  const call = async () => {
    calls += 1;
    throw new Error('network');
  };
  // It is called just before the sleep starts, so the abort is put off until the wait is under
  // way.
  const onRetry = () => setImmediate(() => stop.abort());
  await assert.rejects(withRetry(call, { signal: stop.signal, onRetry }), {
    name: 'AbortError',
    message: 'The operation was aborted',
  });
  assert.equal(calls, 1);
});

test('texts count as errors too', () => {
  assert.ok(isRetryableError('Pool busy'));
  assert.ok(!isRetryableError('invalid key'));
});

const now = Date.parse('2026-01-01T00:00:00Z');
for (const [header, wait] of [
  ['120', 120_000],
  ['1.5', 1500],
  ['-5', undefined],
  ['', undefined],
  [null, undefined],
  ['soon', undefined],
  ['Thu, 01 Jan 2026 00:00:10 GMT', 10_000],
  ['Wed, 31 Dec 2025 00:00:00 GMT', 0],
] as const) {
  // Text without letters is not tried as a date, so "-5" gives nothing; a past date gives 0.
  test(`Retry-After "${header}" means ${wait ?? 'nothing'}`, () => {
    assert.equal(parseRetryAfter(header, now), wait);
  });
}
