import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import type { ConversationMode } from '../../core/approvals/modes.ts';
import { type ActiveAgentTurn, BrowserOwners } from './browserOwners.ts';

/** Each session belongs to the conversation of the same name. */
function ownersWith(turns: readonly ActiveAgentTurn[], modes: Readonly<Record<string, ConversationMode>> = {}) {
  const running = [...turns];
  const stateOf = (conversationId: string) => ({
    conversationId,
    mode: modes[conversationId] ?? 'craft',
    allowed: ['craft', 'expert'] as const,
    source: 'user' as const,
  });
  const owners = new BrowserOwners({
    runtimeState: { getConversationModeState: stateOf, explicitConversationMode: (id) => modes[id] },
    activeAgentTurns: () => running,
    conversationIdForSession: (sessionId) => (sessionId.startsWith('node') ? undefined : sessionId),
    log: silentLog,
  });
  const stopped: string[] = [];
  return { owners, running, stopped, tabs: { cancelOwner: (owner: string) => stopped.push(owner) } };
}

const idle = (sessionId: string) => ({ sessionId, browsing: false });
const browsing = (sessionId: string) => ({ sessionId, browsing: true });

test('a task belongs to the only turn that is browsing, until that ends', async () => {
  const { owners, running } = ownersWith([idle('one'), browsing('two')]);
  const task = randomUUID();
  assert.equal(await owners.claimPerTurnTask(task, 1), 'two');
  running.push(browsing('three'));
  assert.equal(await owners.claimPerTurnTask(task), 'two');
  running.splice(1, 1);
  assert.equal(await owners.claimPerTurnTask(task, 0), 'three');
  assert.equal(await owners.claimPerTurnTask('conv-1', 0), undefined);
});

test('a task that may be another turn’s is held by it as long as it runs', async () => {
  const { owners, running } = ownersWith([idle('one'), idle('two')]);
  const task = randomUUID();
  assert.equal(await owners.claimPerTurnTask(task, 0), undefined);
  assert.equal(owners.perTurnTaskHeldByOthers(task, 'one'), true);
  running.pop();
  assert.equal(owners.perTurnTaskHeldByOthers(task, 'one'), false);
  assert.equal(owners.claimPerTurnTaskBySession(task, 'two'), undefined);
  assert.equal(owners.claimPerTurnTaskBySession(task, 'one'), 'one');
});

test('stopping a turn stops the tasks that can only be its own', async () => {
  const { owners, running, stopped, tabs } = ownersWith([idle('one')]);
  const [own, shared] = [randomUUID(), randomUUID()];
  await owners.claimPerTurnTask(own, 0);
  running.push(idle('two'));
  await owners.claimPerTurnTask(shared, 0);
  owners.cancelBrowserOwners(tabs, ['one', '']);
  assert.deepEqual(stopped, ['one', own]);
  owners.cancelBrowserOwners(undefined, ['one']);
});

test('browser commands go unasked only when every turn that may stand behind them does', () => {
  const task = randomUUID();
  const modes = { wild: 'expert', node7: 'expert' } as const;
  const { owners, running } = ownersWith([idle('wild')], modes);
  assert.equal(owners.isExpertModeRun({ sessionId: task }), true);
  running.push(idle('careful'));
  assert.equal(owners.isExpertModeRun({ sessionId: task }), false);
  running.push(browsing('wild'));
  assert.equal(owners.isExpertModeRun({ sessionId: task }), true);
  assert.equal(owners.isExpertModeRun({ sessionId: 'node7' }), true);
  assert.equal(owners.isExpertModeRun({ sessionId: 'node8' }), false);
  assert.equal(ownersWith([]).owners.isExpertModeRun({ sessionId: task }), false);
});
