/*
 * Checks which price a model name leads to, who has to be paid for it, and what follows for
 * amounts and comparisons. Each test builds its own price object, because every setter replaces
 * what was told before and the answer depends on the last state. Input and output cost the same in
 * these tables, so one number is enough to recognise a price.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { costOf, ModelPrices } from './modelPrices.ts';
import { computeCostMultipliers } from './multipliers.ts';

const price = (input: number) => ({ input, output: input });

function platform(listed: Readonly<Record<string, number>>): ModelPrices {
  const prices = new ModelPrices();
  prices.setPricingSource(new Map(Object.entries(listed).map(([model, input]) => [model, price(input)])));
  return prices;
}

// A known vendor in front, capitals and a date at the end don't matter, but an unknown name in
// front does. 'pro-max' with a date must find its own price of 9, not that of 'pro'. A price that
// isn't a number counts as none.
for (const [model, input] of [
  ['Pro', 1],
  ['OpenAI/Pro', 1],
  ['elsewhere/pro', undefined],
  ['pro-2026-01-01', 1],
  ['pro-max-2026-01-01', 9],
  ['broken', undefined],
  ['', undefined],
] as const) {
  test(`"${model}" costs ${input ?? 'nothing that is known'}`, () => {
    const prices = platform({ pro: 1, 'pro-max': 9, broken: Number.NaN });
    assert.equal(prices.resolvePricingDetailed(model).pricing?.input, input);
  });
}

test('who is paid decides whose price holds', () => {
  const prices = platform({ shared: 1, own: 1 });
  const told = (model: string) => {
    const { tier, pricing } = prices.resolvePricingDetailed(model);
    return [tier, pricing?.input];
  };
  const unknown = ['unsupported', undefined];
  prices.setModelProviderHints(
    new Map([
      ['shared', 'official'],
      ['own', 'custom'],
    ]),
  );
  // The platform lists 'shared', but a model marked official never falls back to that price, and
  // no published list is there yet.
  assert.deepEqual(['shared', 'own', 'elsewhere'].map(told), [unknown, unknown, unknown]);
  const published = new Map(['shared', 'own', 'elsewhere'].map((model) => [model, price(3)]));
  prices.setOfficialPricingSource(published, { source: 'list', fetchedAt: '2026-01-02T03:04:05Z' });
  // The published list accepts any name in front, unlike the platform's. 'own' stays without a
  // price, since a custom channel is ruled out before either list is searched.
  assert.deepEqual(['shared', 'own', 'anyone/elsewhere'].map(told), [['official', 3], unknown, ['official', 3]]);
  assert.equal(prices.resolvePricingDetailed('shared').verifiedAt, '2026-01-02');
  // Without a hint the platform is asked first, so its 1 wins over the published 3.
  prices.setModelProviderHints(new Map());
  assert.deepEqual(told('shared'), ['velmaro', 1]);
});

test('the amount kept with a record is a guess only where the platform may have been paid', () => {
  const prices = platform({});
  prices.setModelProviderHints(
    new Map([
      ['key', 'official'],
      ['own', 'custom'],
    ]),
  );
  // Only the model without a hint gets the default price. The other two are free, as no list has a
  // price that holds for them.
  const isPaid = (model: string) => prices.resolvePricing(model).input > 0;
  assert.deepEqual(['key', 'own', 'nobody knows it'].map(isPaid), [false, false, true]);
});

test('no more input is cheap than there was', () => {
  // Cached tokens are cut to the 1,000,000 of input, which gives 1. Without that, −2,000,000
  // tokens at the full price would make the amount −5.
  const spent = { tokensIn: 1_000_000, tokensOut: 0, cachedTokens: 3_000_000 };
  assert.equal(costOf(spent, { input: 4, output: 16, cachedInput: 1 }), 1);
});

test('models are compared with the one in use, else with the one in the middle', () => {
  const prices = platform({ small: 1, big: 4, 'text-embedding': 2 });
  const compared = (models: string[], baselineModel?: string) => {
    const { baseline, baselineKind, byModel } = computeCostMultipliers(prices, models, { baselineModel });
    return [baselineKind, baseline?.model, Object.values(byModel).map(({ multiplier }) => multiplier)];
  };
  // With no models named, those of the platform are compared. The embedding model is left out, and
  // of the two that remain the dearer one is the middle.
  assert.deepEqual(compared([]), ['median', 'big', [0.25, 1]]);
  // Both spellings of 'big' give one entry, and 'free' has no price to compare.
  assert.deepEqual(compared(['big', 'BIG', 'free'], 'small'), ['active', 'small', [4]]);
  assert.deepEqual(compared(['big'], 'text-embedding'), ['active', 'text-embedding', [2]]);
  assert.deepEqual(compared(['free']), ['none', undefined, []]);
});
