/*
 * Checks, one test per row, which telemetry code `errorCode` gives to thrown values of different
 * shapes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { errorCode } from './taskFailure.ts';

// The rows fix the precedence: a known `code` beats the word "timeout" in its own message, and
// "timed out" beats "cancelled" because its sign is listed first.
for (const [error, code] of [
  [{ code: 'PROCESS_INTERRUPTED', message: 'timeout' }, 'PROCESS_INTERRUPTED'],
  [new Error('The request timed out, then it was cancelled'), 'EXECUTION_TIMEOUT'],
  ['用户停止', 'USER_CANCELLED'],
  [{ kind: 'network', message: 'No answer' }, 'NETWORK_ERROR'],
  [new Error('无可用 session provider'), 'ENGINE_UNAVAILABLE'],
  [undefined, 'EXECUTION_ERROR'],
] as const) {
  test(`${JSON.stringify(error)} counts as ${code}`, () => assert.equal(errorCode(error), code));
}
