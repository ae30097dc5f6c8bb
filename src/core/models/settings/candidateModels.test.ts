import assert from 'node:assert/strict';
import { test } from 'node:test';
import { candidateModels } from './candidateModels.ts';

test('every model that the settings name can be chosen, once, at its first place', () => {
  const models = candidateModels({
    appConfig: { brain: { profiles: { default: { model: 'a' } } }, workerAgentConfigs: { writer: { model: 'b' } } },
    resolveBrainForRole: () => {
      throw new Error('no model');
    },
    tiers: {
      mapping: { economy: { primary: 'c', fallback: 'a' } },
      evals: [{ model: 'd', at: 1, scores: {} }],
    },
  });
  assert.deepEqual(models, ['a', 'b', 'c', 'd']);
});
