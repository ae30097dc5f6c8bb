/*
 * Pins down which kind of failure a provider's status and wording lead to. The table feeds refusal
 * directly, without a retry-after, so the matching row of its kinds decides; the last test goes
 * through refusalInStream, which first has to find a status.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { refusal, refusalInStream } from './failure.ts';

// Several cases depend on the order of those rows: "Allocated quota exceeded" at 429 also fits the
// quota row, and a refused region at 403 would otherwise count as a bad key.
for (const [status, detail, kind] of [
  [400, 'Range of input length should be [1, 129024]', 'context_limit'],
  [400, 'Prompt exceeds max length', 'context_limit'],
  [400, 'Your request exceeded model token limit: 131072', 'context_limit'],
  [400, 'Input token length too long', 'context_limit'],
  [400, "This model's maximum prompt length is 131072", 'context_limit'],
  [400, 'Total tokens of image and text exceed max message tokens', 'context_limit'],
  [
    400,
    '{"code":"Arrearage","message":"Access denied, please make sure your account is in good standing."}',
    'quota_exhausted',
  ],
  [400, 'Invalid content in messages[1]: 客户欠费清单 is not allowed', 'other'],
  [403, '{"error":{"code":"AccountOverdueError","message":"Your account has an overdue balance"}}', 'quota_exhausted'],
  [429, 'You exceeded your current quota, please check your plan and billing details', 'quota_exhausted'],
  [429, '{"code":"insufficient_quota","message":"Allocated quota exceeded"}', 'server_overloaded'],
  [400, 'The request failed because the input text includes sensitive content', 'policy_blocked'],
  [400, 'Content Exists Risk', 'policy_blocked'],
  [422, 'input new_sensitive', 'policy_blocked'],
  [400, 'API key not valid. Please pass a valid API key.', 'unauthorized'],
  [403, 'Country, region, or territory not supported', 'other'],
] as const) {
  test(`${status} "${detail}" means ${kind}`, () => {
    assert.equal(refusal(status, detail).failure.kind, kind);
  });
}

// billing_error maps to 402; an unmapped type would fall back to 500 and count as
// server_overloaded.
test('an empty account in the middle of a stream is no busy provider', () => {
  assert.equal(refusalInStream({ type: 'billing_error', message: 'Pay first' }).failure.kind, 'quota_exhausted');
});
