/*
 * Plays the requests a page sends against a manager whose state lies in a temporary folder, then
 * looks at the outcome through a second manager on that folder. What is checked has therefore been
 * stored, and not just held by the first manager.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { openRegistry } from '../../bridge/testing/askAsPage.ts';
import { OnboardingManager } from './onboarding.ts';
import { registerOnboarding } from './register.ts';

function openOnboarding() {
  const folder = mkdtempSync(join(tmpdir(), 'onboarding-'));
  // Each call builds a new manager on the same folder, which is how the tests play a restart.
  const open = () =>
    new OnboardingManager({ scope: { accountPath: (...parts) => join(folder, ...parts) }, log: silentLog });
  const { registry, ask } = openRegistry();
  registerOnboarding(registry, open());
  return { open, ask };
}

test('the first steps are over when all are taken, also after a restart', async () => {
  const { open, ask } = openOnboarding();
  const { steps, isFirstTime } = await ask('ONBOARDING_GET');
  assert.equal(isFirstTime, true);
  const [first] = steps;
  await ask('ONBOARDING_COMPLETE_STEP', { stepId: first?.id });
  // One of three steps is taken: 100 * 1 / 3 rounds to 33.
  assert.deepEqual(open().getProgress('first-steps'), { total: 3, completed: 1, percent: 33 });
  // The first step is sent a second time here, and completeStep passes over an id it already
  // holds.
  for (const { id } of steps) await ask('ONBOARDING_COMPLETE_STEP', { stepId: id });
  assert.equal(open().isFirstTime(), false);
  assert.deepEqual(open().getProgress('unknown'), { total: 0, completed: 0, percent: 0 });
});

test('whoever wants no more of it sees it no more', async () => {
  const { open, ask } = openOnboarding();
  assert.equal((await ask('ONBOARDING_SKIP')).isFirstTime, false);
  assert.equal(open().isFirstTime(), false);
});
