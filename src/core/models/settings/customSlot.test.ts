/*
 * Walks the custom slot through a switch of the default that is then undone: a snapshot is taken,
 * another key, address and model are written over the slot and the default profile, and restoring
 * must bring back the earlier values while the openai key stays.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { channelStores, restoredCustomSlot, snapshotCustomDefaultSlot } from './customSlot.ts';

test('the custom slot comes back as it was, without what was added meanwhile', () => {
  const appConfig: AppConfig = {
    workerApiKeys: { custom: 'sk-old', openai: 'sk-openai' },
    workerBaseUrls: { custom: 'https://old.example' },
    brain: { profiles: { default: { provider: 'custom', model: 'm', api_key: 'sk-old' } } },
  };
  const snapshot = snapshotCustomDefaultSlot(appConfig);
  // No custom model was stored before, so 'n' has to vanish again and leaves workerModels as an
  // empty object.
  const added = { apiKey: 'sk-new', baseUrl: 'https://new.example', model: 'n' };
  Object.assign(appConfig, channelStores(appConfig, 'custom', added));
  const profile = { provider: 'custom', model: 'm', apiKey: 'sk-new', baseUrl: 'https://new.example' };
  appConfig.brain = { profiles: { default: profile } };

  assert.deepEqual(
    { ...appConfig, ...restoredCustomSlot(appConfig, snapshot) },
    {
      workerApiKeys: { custom: 'sk-old', openai: 'sk-openai' },
      workerBaseUrls: { custom: 'https://old.example' },
      workerModels: {},
      brain: { profiles: { default: { provider: 'custom', model: 'm', apiKey: 'sk-old' } } },
    },
  );
});
