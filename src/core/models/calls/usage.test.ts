/*
 * Feeds usage objects in the shapes of several providers to usageFromCompletion and compares the
 * one common form that comes out. The last row reports zeros and must give undefined, the value
 * for which usageForRecord falls back to an estimate; the closing test checks that estimate.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { usageForRecord, usageFromCompletion } from './usage.ts';

// Anthropic's prompt is 100 + 50 + 10 = 160. Where thoughts are missing from the completion count,
// the total reveals them: 239 - 30 = 209 for xAI, 139 - 30 = 109 for Google.
for (const [provider, usage, expected] of [
  [
    'Anthropic, whose input tokens leave out the cache',
    { input_tokens: 100, cache_read_input_tokens: 50, cache_creation_input_tokens: 10, output_tokens: 20 },
    { promptTokens: 160, completionTokens: 20, cachedTokens: 50 },
  ],
  [
    'OpenAI, through the service client',
    {
      promptTokens: 90,
      completionTokens: 5,
      promptTokensDetails: { cachedTokens: 30 },
      cacheReadInputTokens: 7,
    },
    { promptTokens: 90, completionTokens: 5, cachedTokens: 30 },
  ],
  [
    'DeepSeek',
    { prompt_tokens: 8, completion_tokens: 0, prompt_cache_hit_tokens: 4 },
    { promptTokens: 8, completionTokens: 0, cachedTokens: 4 },
  ],
  [
    'Moonshot',
    { prompt_tokens: 8, completion_tokens: 2, total_tokens: 10, cached_tokens: 4 },
    { promptTokens: 8, completionTokens: 2, cachedTokens: 4 },
  ],
  [
    'xAI, which counts thoughts beside the reply',
    {
      ...{ prompt_tokens: 30, completion_tokens: 9, total_tokens: 239 },
      prompt_tokens_details: { cached_tokens: 10 },
      completion_tokens_details: { reasoning_tokens: 200 },
    },
    { promptTokens: 30, completionTokens: 209, cachedTokens: 10 },
  ],
  [
    'OpenAI, which counts them in',
    {
      ...{ prompt_tokens: 30, completion_tokens: 209, total_tokens: 239 },
      completion_tokens_details: { reasoning_tokens: 200 },
    },
    { promptTokens: 30, completionTokens: 209 },
  ],
  [
    'Google, which tells of thoughts by the total alone',
    { prompt_tokens: 30, completion_tokens: 9, total_tokens: 139 },
    { promptTokens: 30, completionTokens: 109 },
  ],
  ['a relay that counts nothing', { prompt_tokens: 0, completion_tokens: 0 }, undefined],
] as const) {
  // The blank model is trimmed away, so the result must have no model key; the strict comparison
  // would fail on an extra one.
  test(`reads the usage of ${provider}`, () => assert.deepEqual(usageFromCompletion({ usage, model: ' ' }), expected));
}

test('estimates what nobody counted', () => {
  // At 0.6 tokens per character, 1000 characters give 600 and the 5 of "hello" give 3.
  const estimated = { tokensIn: 600, tokensOut: 3, source: 'estimated' };
  assert.deepEqual(usageForRecord(undefined, 'x'.repeat(1000), 'hello'), estimated);
});
