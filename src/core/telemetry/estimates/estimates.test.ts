/*
 * Covers the way from recorded calls to a range, and from a range to its settled outcome. Most
 * tests go through Estimates with a file in a new temporary folder, a fixed clock and one priced
 * model. By default there are no records, so the expected amounts rest on the usual figures alone.
 * Calibration and the ledger's limit are checked directly, without files.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { EstimateQuestion, TokenUsageEntry } from '../../../bridge/requests/usage.ts';
import { ModelPrices } from '../prices/modelPrices.ts';
import { calibrate } from './estimate.ts';
import { Estimates } from './estimates.ts';
import { EstimateLedger } from './ledger.ts';

const call = (model: string, tokensIn: number, tokensOut = 10): TokenUsageEntry => ({
  ...{ id: '', timestamp: 0, model, tokensIn, tokensOut, roleId: '', sessionId: '', durationMs: 0, costUSD: 0 },
});
/**
 * Unless told otherwise, the inputs are 1, 2, 3 and so on, so a value found at some rank is that
 * rank itself.
 */
const calls = (count: number, model: string, tokensIn = (index: number) => index + 1) =>
  Array.from({ length: count }, (_, index) => call(model, tokensIn(index)));
const prices = new ModelPrices();
prices.setPricingSource(new Map([['pro', { input: 10, output: 100 }]]));

/**
 * Opening the same path again stands for a restart: the new object knows only what the file holds.
 */
function open(path = join(mkdtempSync(join(tmpdir(), 'estimates-')), 'estimates.json'), records = calls(0, '')) {
  const estimates = new Estimates({ path, records: () => records, prices, log: silentLog, now: () => 1 });
  return { path, estimates };
}

test('a range rests on what most calls of the model took, or of all models, or on none', () => {
  const runaway = call('pro-2026-03-09', 1_000_000);
  // 19 small calls and the runaway make a family of 20, so the 100 calls of the other model must
  // not count. The ranks 5 and 18 leave the runaway out.
  const many = [...calls(19, 'Pro-2026-03-05'), runaway, ...calls(100, 'other', () => 500_000)];
  const { low, high, samples } = calibrate(many, 'pro-2026-03-latest') ?? {};
  assert.deepEqual([low?.tokensIn, high?.tokensIn, samples], [5, 18, 20]);
  // Seven calls of the family are one too few, so all 20 are used. Seven in all give nothing.
  assert.equal(calibrate([...calls(7, 'pro'), ...calls(13, 'other')], 'pro')?.samples, 20);
  assert.equal(calibrate(calls(7, 'pro'), 'pro'), null);
});

// For the workflow, the low end is 10 × (9,000 × 10 + 1,200 × 100) / 1,000,000 = 2.1. The high end
// is 10 × (16,000 × 10 + 1,500 × 100) / 1,000,000 = 3.1, times 2.2 for retries = 6.82, which is
// below the cap of 5 × 2.1.
for (const [what, question, low, high] of [
  ['a short chat', { shape: 'chat' }, 0.11, 0.242],
  ['a chat about a long text', { shape: 'chat', inputChars: 250_000 }, 1.11, 2.442],
  ['a workflow, whose employees read their instructions in each step', { shape: 'workflow', steps: 10 }, 2.1, 6.82],
  ['three machines, one more round', { shape: 'cluster', clusterNodes: 3, adversarialRounds: 1 }, 1.26, 4.092],
  ['a model without a price', { shape: 'chat', model: 'mine' }, 0, 0],
] as const) {
  test(`the range for ${what}`, () => {
    const { lowCNY, highCNY } = open().estimates.make({ model: 'pro', ...question } satisfies EstimateQuestion);
    assert.deepEqual([lowCNY.toFixed(4), highCNY.toFixed(4)], [low.toFixed(4), high.toFixed(4)]);
  });
}

test('each estimate is settled once, and its outcome outlives a restart', () => {
  const { path, estimates } = open();
  const [one, two] = [estimates.make({ shape: 'chat', model: 'pro' }), estimates.make({ shape: 'chat', model: 'pro' })];
  // Both ends belong to the range, so an outcome exactly at the upper one is a hit.
  assert.equal(estimates.settle(one.id, one.highCNY, 'spare')?.hit, true);
  assert.equal(estimates.settle(one.id, 0), null);
  assert.equal(estimates.settle(two.id, two.highCNY * 2)?.hit, false);
  const { samples, hitRate, medianWidthRatio, medianBias } = open(path).estimates.accuracy();
  assert.deepEqual([samples, hitRate, medianWidthRatio.toFixed(2)], [2, 0.5, '2.20']);
  assert.ok(medianBias > 1);
  // Valid JSON but not a list, so the ledger starts empty instead of failing.
  writeFileSync(path, '{}');
  assert.equal(open(path).estimates.accuracy().samples, 0);
});

// The limit is 2, and the third estimate pushes out the one with the smallest createdAt, although
// it was tracked second. Settling that one gives null, hence undefined.
test('too many open estimates: the one made first goes, whenever it came', () => {
  const ledger = new EstimateLedger(2);
  for (const createdAt of [2, 1, 3]) {
    ledger.track({ id: String(createdAt), createdAt, model: '', shape: 'chat', lowCNY: 0, highCNY: 1 });
  }
  assert.deepEqual(
    ['1', '2', '3'].map((id) => ledger.settle(id, 1, undefined, 0)?.hit),
    [undefined, true, true],
  );
});
