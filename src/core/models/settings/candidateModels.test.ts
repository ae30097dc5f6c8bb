/*
 * Checks that the list of choosable models is gathered from profiles, roles, channels and tiers
 * without repeats.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { candidateModels } from './candidateModels.ts';

test('every model that the settings name can be chosen, once, at its first place', () => {
  const channel = 'custom:01234567';
  const models = candidateModels({
    appConfig: {
      brain: { profiles: { default: { provider: 'custom', model: 'a' } } },
      workerAgentConfigs: { writer: { provider: 'openai', model: 'b' } },
      customLlmChannels: { [channel]: {}, 'custom:89abcdef': {} },
      workerModels: { [channel]: 'a', 'custom:89abcdef': 'e' },
      activeCustomLlm: channel,
    },
    // A role whose model can't be resolved mustn't spoil the list.
    resolveBrainForRole: () => {
      throw new Error('no model');
    },
    tiers: {
      mapping: { economy: { primary: 'c', fallback: 'openai/b' } },
      evals: [{ model: 'd', at: 1, scores: {} }],
    },
  });
  // The default profile's "a" gets the active channel's id, so the channel's own "a" is a repeat,
  // as is the tier's "openai/b".
  assert.deepEqual(models, [`${channel}/a`, 'openai/b', 'custom:89abcdef/e', 'c', 'd']);
});
