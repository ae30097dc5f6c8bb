/*
 * Walks the setting for the coding model through its two requests, GET and SET, against a real
 * file in a temporary folder. One configuration holds a provider with a saved key, a channel of
 * one's own and a default profile, so the rows show each way of being configured. The choice is
 * then set, refused and cleared in that order, and each step builds on the file that the step
 * before left.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { ModelRegistry } from '../catalog/registry.ts';
import { resolveEffectiveBrain } from './brain.ts';
import { CodingModelFile, registerCodingModelHandlers } from './codingModel.ts';

const channel = 'custom:0123abcd';

test('the model for code is one that this computer reaches, and goes back to the default one', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'coding-'));
  const appConfig = {
    workerApiKeys: { openai: 'sk' },
    workerModels: { openai: 'gpt-6.2-sol', [channel]: 'own' },
    customLlmChannels: { [channel]: {} },
    brain: { profiles: { default: { provider: 'deepseek', model: 'special', apiKey: 'sk' } } },
  };
  const codingModel = new CodingModelFile({ accountPath: (name = '') => join(folder, name) });
  const { registry, ask } = openRegistry();
  registerCodingModelHandlers(registry, {
    appConfig,
    modelRegistry: new ModelRegistry(appConfig),
    codingModel,
    resolveBrainForRole: (role) => resolveEffectiveBrain(appConfig, role),
    log: silentLog,
  });

  const { providers, setting } = await ask('CODING_MODEL_GET');
  assert.equal(setting, undefined);
  const row = (id: string) => providers.find(({ provider }) => provider === id);
  // The saved model is in the offered list already, so it isn't added a second time.
  assert.deepEqual(
    row('openai')?.models.filter(({ id }) => id === 'gpt-6.2-sol'),
    [{ id: 'gpt-6.2-sol', name: 'GPT-6.2 Sol' }],
  );
  // No worker key exists for deepseek: it counts as configured because the default profile uses
  // it, and that profile's model comes last.
  assert.deepEqual([row('deepseek')?.configured, row('deepseek')?.models.at(-1)?.id], [true, 'special']);
  assert.deepEqual(
    [row('xai')?.configured, row(channel)?.name, row(channel)?.models],
    [false, '自定义通道', [{ id: 'own' }]],
  );

  const chosen = { provider: channel, model: 'own' };
  assert.deepEqual((await ask('CODING_MODEL_SET', chosen)).setting, chosen);
  // The refusal comes before the write, so the file still holds the earlier choice.
  await assert.rejects(ask('CODING_MODEL_SET', { provider: 'nobody', model: 'm' }), /不认识的模型服务商：nobody/);
  assert.deepEqual(codingModel.readCodingModel(), chosen);
  // One empty half is enough to clear the setting.
  assert.equal((await ask('CODING_MODEL_SET', { provider: '', model: 'm' })).setting, undefined);
});
