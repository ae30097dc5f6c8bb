/*
 * Follows the remembered feature set from unknown to declared; the steps share module state, so
 * their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { agentSupports, knownAgentFeatures, recordAgentFeaturesFromHealth } from './features.ts';

test('tells "no" from "not known yet"', () => {
  assert.deepEqual([agentSupports('steer'), knownAgentFeatures().includes('history_restore')], [undefined, true]);
  recordAgentFeaturesFromHealth({ features: ['steer', 'turn_ids', 7, 'No Capability'] });
  // No list here, so the earlier answer stands, without its two malformed entries.
  recordAgentFeaturesFromHealth('');
  assert.deepEqual(knownAgentFeatures(), ['steer', 'turn_ids']);
  assert.deepEqual([agentSupports('steer', 'turn_ids'), agentSupports('steer', 'clarify')], [true, false]);
});
