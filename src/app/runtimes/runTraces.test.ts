/*
 * Checks that a change of account swaps the recorder behind `runTraces()` and shuts the old one.
 * One run is begun before the change, one after it through the getter, and one through the
 * recorder kept from before.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { AccountScope } from '../../core/accounts/accountScope.ts';
import { LocalMemoryRepository } from '../../core/accounts/sharedMemory/localMemory.ts';
import { ModelPrices } from '../../core/telemetry/prices/modelPrices.ts';
import { openRunTraces, type RunTraceNeeds } from './runTraces.ts';

test('whoever signs in next has their runs recorded, and none of their predecessor', () => {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'traces-')));
  const { runTraces } = openRunTraces({
    desktop: {} as RunTraceNeeds['desktop'],
    scope,
    memoryRepository: new LocalMemoryRepository(),
    prices: new ModelPrices(),
    // Does nothing, so that beginning a run fetches no prices.
    freshenPrices: async () => {},
    modelInUse: () => undefined,
  });
  const run = { id: 'r1', workflowId: 'w', startedAt: 1 };
  const before = runTraces();
  before.runStarted(run);

  scope.setActiveAccountKey('ann');
  assert.equal(runTraces().get('r1'), undefined);
  runTraces().runStarted({ ...run, id: 'r2' });
  assert.equal(runTraces().get('r2')?.status, 'running');
  // Plays a caller that held on to the old recorder. It was closed before the change, so `r3` must
  // leave no trace there.
  before.runStarted({ ...run, id: 'r3' });
  assert.equal(before.get('r3'), undefined);
});
