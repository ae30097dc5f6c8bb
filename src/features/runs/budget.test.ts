/*
 * Drives RunBudget through twenty seconds of mocked time with a cost that rises every 100 ms, and
 * counts calls of the run's `emit` and `patch`. It shows that the two follow at different speeds
 * and that `stop` writes what is still unsaved.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog as log } from '../../base/log/log.ts';
import { RunBudget } from './budget.ts';
import type { GovState } from './governance/state.ts';
import type { TaskRun } from './taskRun.ts';

test('windows see what a run costs every second, its record every five and at the end', (context) => {
  context.mock.timers.enable({ apis: ['Date', 'setInterval', 'setTimeout'] });
  const told: string[] = [];
  const run = {
    ...{ runId: 'run', workflow: { nodes: [] }, isActive: () => true },
    emit: () => told.push('window'),
    patch: () => told.push('record'),
  };
  let costCny = 0;
  const spend = { limitOrvel: 0, usedOrvel: 0, grants: 0 };
  const budget = new RunBudget(run as unknown as TaskRun, {
    governance: {
      state: { runBudget: { grantedMs: 0, usedMs: 0 }, spend } as unknown as GovState,
      pause() {},
      resume() {},
    },
    ...{ costCny: () => costCny, countedCny: 0, waitsForPerson: () => false, saveGovernance() {}, now: Date.now, log },
    ...{ stopRun: assert.fail, answerSpendCard: assert.fail },
  });
  budget.start();
  for (let tenths = 0; tenths < 200; tenths++) {
    costCny += 0.01;
    budget.costChanged();
    context.mock.timers.tick(100);
  }
  const count = (who: string) => told.filter((one) => one === who).length;
  // Events go out at 0, 1, 2 and so on up to 20 seconds, which makes 21; the record is written at
  // 5, 10, 15 and 20.
  assert.deepEqual([count('window'), count('record')], [21, 4]);
  // This cost comes right after the event at 20 seconds, so its own event would have to wait;
  // `stop` doesn't wait.
  costCny += 1;
  budget.costChanged();
  budget.stop();
  assert.equal(count('record'), 5);
});
