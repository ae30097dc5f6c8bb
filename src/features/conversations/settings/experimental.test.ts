/*
 * Walks through the modes and the user's switch, and checks whether commands get a sandbox and
 * which reason is given if not.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SettingsStore } from '../../../core/settings/settingsStore.ts';
import { sandboxModeForConversationMode } from './experimental.ts';

for (const [mode, isWanted, sandboxMode, offReason] of [
  ['craft', true, 'workspace_write', undefined],
  ['craft', false, 'off', 'disabled'],
  ['expert', true, 'off', 'expert'],
  ['plan', true, undefined, 'read-only-mode'],
] as const) {
  test(`commands in mode ${mode}, the sandbox switched ${isWanted ? 'on' : 'off'}`, () => {
    // Answers every key alike, so the test doesn't notice which setting is read.
    const settings = { get: () => isWanted } as unknown as SettingsStore;
    const decision = sandboxModeForConversationMode(settings, mode);
    // In plan mode `sandboxMode` must be absent, not "off".
    assert.deepEqual([decision.sandboxMode, decision.offReason], [sandboxMode, offReason]);
    assert.equal(decision.applies, sandboxMode === 'workspace_write');
  });
}
