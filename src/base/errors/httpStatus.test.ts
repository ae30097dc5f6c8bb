/*
 * Runs `httpStatusIn` over a table of texts, one test per row, to pin down which three-digit
 * numbers count as HTTP statuses and which are mere quantities.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { httpStatusIn } from './httpStatus.ts';

for (const [text, status] of [
  ['HTTP 502', 502],
  ['Request failed with status code 429', 429],
  ['402 Payment Required', 402],
  ['Error: 401 {"error":{"message":"no"}}', 401],
  ['503 Server Error: Service Unavailable for url: https://a.example', 503],
  ['error code: 413', 413],
  ['{"status":404}', 404],
  ['最多 500 个文件', undefined],
  ['runtime output took 504 lines', undefined],
  ['HTTP error in line 4030', undefined],
  ['500 MB free', undefined],
  ['一次最多可以选择 500', undefined],
  ['الحد الأقصى 500', undefined],
  ['✗ 401', 401],
] as const) {
  test(`finds ${status ?? 'no status'} in "${text}"`, () => assert.equal(httpStatusIn(text), status));
}
