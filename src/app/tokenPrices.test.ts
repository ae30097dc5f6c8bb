/*
 * Checks both things `tokenPrices.ts` hands to its taker: the price table made from the service's
 * model list, and the kind of provider noted for each configured model. Small takers keep what
 * they are given, so the tests compare the resulting maps without a real cost tracker.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../base/log/log.ts';
import type { PublicModelPrice } from '../bridge/requests/billing.ts';
import { refreshTokenPricing, syncPricingHints, type TokenPriceTaker } from './tokenPrices.ts';

/**
 * Rows are laid over a default price of 10 and 20. A field given as `undefined` still replaces the
 * default, which is how a test makes a model without a price.
 */
const models = (...rows: Partial<PublicModelPrice>[]) =>
  rows.map((row, index) => ({
    modelName: `Model-${index}`,
    inputPriceCnyPer1M: 10,
    outputPriceCnyPer1M: 20,
    ...row,
  }));

async function pricesAfter(answer: () => Promise<PublicModelPrice[]>) {
  let taken: Parameters<TokenPriceTaker['setPricingSource']>[0] | undefined;
  const taker = {
    setPricingSource: (prices: typeof taken) => {
      taken = prices;
    },
  };
  await refreshTokenPricing({ taker, serviceAuth: { fetchPublicModels: answer }, log: silentLog });
  // Stays undefined when `setPricingSource` was never called, which tells kept prices apart from
  // an empty table.
  return (
    taken &&
    Object.fromEntries([...taken].map(([name, { input, cachedInput, output }]) => [name, [input, cachedInput, output]]))
  );
}

test('only a discount that is one makes a model cheaper; a model without a price has none', async () => {
  const listed = models(
    { discount: 0.5, cachedInputPriceCnyPer1M: 1 },
    { discount: 0 },
    { discount: 1.5 },
    { outputPriceCnyPer1M: undefined },
  );
  // For `model-0` half of 10, 1 and 20 gives 5, 0.5 and 10. Discounts of 0 and 1.5 are ignored,
  // and cached input without its own price costs as much as input. The fourth row has no output
  // price and is left out.
  assert.deepEqual(await pricesAfter(async () => listed), {
    'model-0': [5, 0.5, 10],
    'model-1': [10, 10, 20],
    'model-2': [10, 10, 20],
  });
});

test('without an answer, or with an empty one, the prices stay', async () => {
  assert.equal(await pricesAfter(async () => []), undefined);
  assert.equal(await pricesAfter(() => Promise.reject(new Error('offline'))), undefined);
});

test('each model is known by whoever is paid for it', () => {
  let hints: unknown;
  const taker: TokenPriceTaker = {
    setModelProviderHints: (given) => {
      hints = given;
    },
    setPricingSource: () => {},
  };
  syncPricingHints(taker, {
    brain: {
      profiles: {
        default: { provider: 'quorvane', model: 'Quorvane-Pro' },
        own: { provider: 'deepseek', model: 'deepseek-chat' },
        unfinished: { provider: 'openai' },
      },
    },
    customLlmChannels: { 'custom:office': { name: 'Office' } },
    workerModels: { 'custom:office': 'Qwen3' },
  });
  // The unfinished profile names no model and gives no hint. `Qwen3` is found through the id its
  // channel shares with `workerModels`.
  assert.deepEqual(
    hints,
    new Map([
      ['quorvane-pro', 'platform'],
      ['deepseek-chat', 'official'],
      ['qwen3', 'custom'],
    ]),
  );
});
