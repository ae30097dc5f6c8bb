/*
 * Feeds tables of texts and of HTTP answers to classifyError and classifyHttpFailure, and checks
 * the kind that comes back. Some rows fit more than one rule, so they pin down the order in which
 * the rules are asked. The tests after the tables cover what a caller may hand in and how
 * tracebacks are shortened.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { classifyError, classifyHttpFailure } from './classify.ts';

// A row without a third element demands that no code is found. "最多 500 个文件" holds a number that is
// listed as a status, but here it must not count as one.
for (const [text, kind, code] of [
  ['', 'other'],
  ['model_not_found', 'model'],
  ['The model `gpt-9` does not exist or you do not have access to it', 'model'],
  ['context window of 8,192 tokens, which is below the minimum 16,000', 'model', 'context_window_small'],
  ['no_llm_provider: nothing configured', 'missing', 'no_llm_provider'],
  ['worker failed to start: exit 3', 'spawn_failed'],
  ['worker pool is busy', 'busy'],
  ['OSError: [Errno 12] Cannot allocate memory', 'resource'],
  ['BILLING_INSUFFICIENT_BALANCE', 'quota', 'balance'],
  ['429 You exceeded your current quota', 'quota', 'generic'],
  ['Incorrect API key provided', 'auth'],
  ['HTTP 401', 'auth'],
  ['登录已过期，请重新登录', 'token_expired'],
  ['Rate limit reached for requests', 'rate_limited'],
  ['connect ECONNREFUSED 10.0.0.1:443', 'network'],
  ['TypeError: fetch failed', 'network'],
  ['<urlopen error [Errno -3] Temporary failure in name resolution>', 'network'],
  ['HTTP 503', 'server'],
  ['HTTP 418', 'other'],
  ['最多 500 个文件', 'other'],
] as const) {
  test(`"${text}" is ${kind}`, () => {
    const found = classifyError(new Error(text));
    assert.deepEqual([found.kind, found.code], [kind, code]);
  });
}

const page = (title: string) => `<!doctype html><html><head><title>${title}</title></head></html>`;
// The first row starts with a brace and so counts as the service's own answer despite its words.
// The last falls to 'protocol' because 409 has no kind of its own.
for (const [status, body, kind, headers] of [
  [403, '{"message":"blocked by cloudflare"}', 'forbidden'],
  [403, page('Unauthorized access'), 'auth'],
  [403, page('Attention Required! | Cloudflare'), 'blocked'],
  [403, page('Nothing here'), 'blocked'],
  [403, 'no', 'blocked', new Headers({ 'CF-Ray': '1' })],
  [401, page('Cloudflare'), 'auth'],
  [404, 'model_not_found', 'model'],
  [404, '', 'address'],
  [402, '', 'quota'],
  [429, '', 'rate_limited'],
  [502, '', 'server'],
  [400, '', 'bad_request'],
  [409, '', 'protocol'],
] as const) {
  test(`HTTP ${status} with "${body}" is ${kind}`, () =>
    assert.equal(classifyHttpFailure(status, body, headers), kind));
}

test('a caller may bring status, code and its own judgement of balances', () => {
  const failed = classifyError({ error: { message: 'no' } }, { status: 402 });
  assert.deepEqual(
    [failed.kind, failed.status, failed.code, failed.balance?.kind],
    ['quota', 402, 'generic', 'generic'],
  );
  assert.equal(classifyError('model_not_found', { code: 'mine' }).code, 'mine');
  // The caller's judgement replaces the built-in one even when it finds nothing, so the text falls
  // through to 'other'.
  assert.equal(classifyError('余额不足', { balance: () => undefined }).kind, 'other');
});

test('tracebacks shrink to their message', () => {
  const traceback = '导入失败\nTraceback (most recent call last):\n  File "a.py", line 1, in f\n';
  assert.equal(
    classifyError(`${traceback}pkg.RowError: 第 3 行缺少金额\n\n已停止`).detail,
    '导入失败\n第 3 行缺少金额\n已停止',
  );
  // With no message after the frames, the text before the traceback is all that remains.
  assert.equal(classifyError(traceback).detail, '导入失败');
});
