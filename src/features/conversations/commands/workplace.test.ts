import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog as log } from '../../../base/log/log.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import { Lineage } from '../lineage.ts';
import { type ExecutionTargetNeeds, getExecutionTarget, setExecutionTarget } from './executionTarget.ts';
import { getWorktree, setWorktree, type WorktreeNeeds } from './worktree.ts';

/** The chat "a", a group, and a chat whose turn runs. */
function open(serviceStatus: string) {
  // An id that isn't in here, such as 'gone', finds no conversation.
  const kinds: Readonly<Record<string, string>> = { a: 'single', group: 'task', busy: 'single' };
  const needs = {
    conversations: { get: async (id: string) => (kinds[id] ? { id, kind: kinds[id] } : undefined) },
    lineage: new Lineage({ scope: new AccountScope(mkdtempSync(join(tmpdir(), 'workplace-'))), log }),
    turns: { isBusy: (id: string) => id === 'busy' },
    runtime: { yelvoApiProc: { getStatus: () => serviceStatus } },
  };
  // Only what the handlers touch is there, hence the cast through unknown.
  return needs as unknown as WorktreeNeeds & ExecutionTargetNeeds;
}

// The status decides only what "supported" says. The choice itself is stored and read back either
// way.
for (const [serviceStatus, supported] of [
  ['ready', false],
  ['stopped', true],
] as const) {
  test(`the choice of a copy is kept while the runtime service is ${serviceStatus}`, async () => {
    const needs = open(serviceStatus);
    const state = { conversationId: 'a', enabled: true, supported };
    assert.deepEqual(await setWorktree(needs, { conversationId: 'a', enabled: true }), state);
    assert.deepEqual(await getWorktree(needs, { conversationId: 'a' }), state);
  });
}

// Each row breaks one condition and meets the others, so the code shows which check refused.
for (const [conversationId, enabled, code] of [
  ['a', 'yes', 'INVALID_PAYLOAD'],
  ['gone', true, 'CONVERSATION_NOT_FOUND'],
  ['group', true, 'WORKTREE_UNSUPPORTED_KIND'],
  ['busy', true, 'RUNTIME_BUSY'],
] as const) {
  test(`a copy is refused with ${code}`, async () => {
    // With 'stopped' a copy is supported, so no refusal can stem from the service.
    const needs = open('stopped');
    await assert.rejects(setWorktree(needs, { conversationId, enabled }), { code });
    // A refused choice must leave nothing stored.
    assert.equal(needs.lineage.isWorktreeEnabled(conversationId), false);
  });
}

test('chats run on this computer', async () => {
  const needs = open('ready');
  const here = { conversationId: 'a', target: 'local', clusterAvailable: false, nodes: [], supported: true };
  assert.deepEqual(await getExecutionTarget(needs, { conversationId: 'a' }), here);
  assert.deepEqual(await setExecutionTarget(needs, { conversationId: 'a', target: 'local' }), here);
  const choose = (conversationId: string, target: string) => setExecutionTarget(needs, { conversationId, target });
  // The blank in front makes the name invalid. Without it, the same name gets as far as NOT_BUILT
  // for a single chat, while a group is already refused for its kind.
  await assert.rejects(choose('a', ' node-1'), { code: 'INVALID_REQUEST' });
  await assert.rejects(choose('group', 'node-1'), { code: 'EXEC_TARGET_UNSUPPORTED' });
  await assert.rejects(choose('a', 'node-1'), { code: 'NOT_BUILT' });
});
