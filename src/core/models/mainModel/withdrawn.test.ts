/*
 * Runs the replacement of a withdrawn model once for each case, with a fixed list of usable
 * models, and then looks at the settings and at the notice. The notice is asked for through the
 * registry, before and after it is acknowledged.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { workQueue } from '../../../base/workQueue.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { defaultModelRef } from '../settings/modelSettings.ts';
import { WithdrawnModel } from './withdrawn.ts';

// `null` stands for a service that gave no list. `Velmaro-Max` checks that capitals don't make a
// model look withdrawn.
for (const [what, model, usable, expected] of [
  ['that is gone gives way to the standard one', 'velmaro-max', ['quorvane-free', 'quorvane-pro'], 'quorvane-pro'],
  ['that is still there stays', 'velmaro-max', ['Velmaro-Max'], 'velmaro-max'],
  ['stays while nobody knows what is there', 'velmaro-max', null, 'velmaro-max'],
  ['that the platform picks stays', 'quorvane-free', ['quorvane-pro'], 'quorvane-free'],
] as const) {
  test(`a model of the platform ${what}`, async () => {
    // A folder for each case, so that no notice is left over from another.
    const folder = mkdtempSync(join(tmpdir(), 'withdrawn-'));
    const appConfig = { brain: { profiles: { default: { provider: 'quorvane', model, apiKey: 'sk' } } } };
    const withdrawn = new WithdrawnModel({
      appConfig,
      scope: { accountPath: (name = '') => join(folder, name) },
      fetchUsableModelIds: async () => usable,
      writeUserConfigOverrides: () => {},
      applyModelRuntimeChange: async () => {},
      oneAtATime: workQueue(),
    });
    const { registry, ask } = openRegistry();
    withdrawn.register(registry);
    await withdrawn.replaceIfWithdrawn();
    assert.equal(defaultModelRef(appConfig).model, expected);
    const notice = await ask('MODEL_LAST_AUTO_SWITCH');
    // Without a replacement there is no notice, hence no `from`.
    assert.equal(notice?.from, expected === model ? undefined : model);
    await ask('MODEL_ACK_AUTO_SWITCH');
    assert.equal(await ask('MODEL_LAST_AUTO_SWITCH'), null);
  });
}
