import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ModelPrices } from './modelPrices.ts';
import { computeCostMultipliers } from './multipliers.ts';

const price = (input: number) => ({ input, output: input });

function platform(listed: Readonly<Record<string, number>>): ModelPrices {
  const prices = new ModelPrices();
  prices.setPricingSource(new Map(Object.entries(listed).map(([model, input]) => [model, price(input)])));
  return prices;
}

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
  const prices = platform({ 'gpt-5': 1, own: 1 });
  const tierOf = (model: string) => prices.resolvePricingDetailed(model).tier;
  assert.deepEqual(['gpt-5', 'gpt-4.1', 'own'].map(tierOf), ['velmaro', 'official', 'velmaro']);
  prices.setModelProviderHints(
    new Map([
      ['gpt-5', 'official'],
      ['own', 'custom'],
    ]),
  );
  assert.deepEqual(['gpt-5', 'own'].map(tierOf), ['official', 'unsupported']);
  assert.equal(prices.resolvePricing('own').input, 0);
  assert.ok(prices.resolvePricing('nobody knows it').input > 0);
});

test('models are compared with the one in use, else with the one in the middle', () => {
  const prices = platform({ small: 1, big: 4, 'text-embedding': 2 });
  const compared = (models: string[], baselineModel?: string) => {
    const { baseline, baselineKind, byModel } = computeCostMultipliers(prices, models, { baselineModel });
    return [baselineKind, baseline?.model, Object.values(byModel).map(({ multiplier }) => multiplier)];
  };
  assert.deepEqual(compared([]), ['median', 'big', [0.25, 1]]);
  assert.deepEqual(compared(['big', 'BIG', 'free'], 'small'), ['active', 'small', [4]]);
  assert.deepEqual(compared(['big'], 'text-embedding'), ['active', 'text-embedding', [2]]);
  assert.deepEqual(compared(['free']), ['none', undefined, []]);
});
