/*
 * Exercises the session registry through its public methods, judging it by snapshots, return
 * values and the state changes it tells. Each test opens its own registry, so no session carries
 * over. A counter replaces the clock, which makes the order of activity exact.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { SessionRegistry } from './sessionRegistry.ts';

const session = { roleId: 'writer', engineId: 'quorvane-agent', brain: { model: 'm' }, source: 'test' };

function open() {
  // Every reading of the time is one higher than the last, so no two sessions tie when sorted by
  // activity.
  let clock = 0;
  const registry = new SessionRegistry(silentLog, () => ++clock);
  const changes: string[] = [];
  registry.onStateChange(({ from, to, reason }) => changes.push(`${from} > ${to}: ${reason}`));
  return { registry, changes };
}

test('a session that is adopted again only gains its conversation', () => {
  const { registry } = open();
  const first = registry.adopt({ ...session, id: 'a', conversationId: 'c1', totalTurns: 3, createdAt: 5 });
  // The second round attaches c2 again, which adds no duplicate; the other roleId is ignored
  // because the id is known.
  for (const conversationId of ['c2', 'c2']) registry.adopt({ ...session, id: 'a', roleId: 'other', conversationId });
  const { state: _, alive: __, transcriptLength: ___, ...meta } = registry.snapshot('a') ?? {};
  // `first` still lists only c1, since attaching replaces the meta object instead of changing it.
  assert.deepEqual(meta, { ...first, attachedConversationIds: ['c1', 'c2'] });
  assert.ok(registry.detach('a', 'c1'));
  assert.deepEqual(registry.snapshot('a')?.attachedConversationIds, ['c2']);
});

test('only real changes of the state are told, and an error lasts until the session is idle again', () => {
  const { registry, changes } = open();
  const { id } = registry.create(session);
  // The second pause changes nothing and isn't told, yet answers true, because pause only reports
  // whether the session exists.
  const answers = [registry.resume(id), registry.pause(id), registry.pause(id), registry.resume(id)];
  assert.deepEqual(answers, [false, true, true, true]);
  registry.setState(id, 'crashed', 'out of memory');
  assert.equal(registry.snapshot(id)?.lastError, 'out of memory');
  registry.setState(id, 'idle', 'restarted');
  assert.equal(registry.snapshot(id)?.lastError, undefined);
  assert.deepEqual(changes, [
    'idle > paused: user pause',
    'paused > idle: user resume',
    'idle > crashed: out of memory',
    'crashed > idle: restarted',
  ]);
});

test('the list has what all of the filter applies to, the latest active first', () => {
  const { registry } = open();
  for (const id of ['a', 'b', 'c']) registry.create({ ...session, id, conversationId: id === 'c' ? 'other' : 'here' });
  // Creation gives a, b and c the times 1, 2 and 3; this moves a to 4, and the pause moves b to 5.
  registry.bumpActivity('a');
  registry.pause('b');
  const ids = (filter: Parameters<typeof registry.list>[0]) => registry.list(filter).map(({ id }) => id);
  assert.deepEqual(ids({ conversationId: 'here' }), ['b', 'a']);
  assert.deepEqual(ids({ conversationId: 'here', state: ['idle', 'paused'], limit: 1 }), ['b']);
  assert.deepEqual(ids({ state: 'idle' }), ['a', 'c']);
});

test('probes that fail make a session dead, and keep nobody from removing it', () => {
  const { registry } = open();
  const { id } = registry.create(session);
  const fail = () => {
    throw new Error('gone');
  };
  registry.registerProbes(id, { aliveCheck: fail, transcriptLength: () => 7 });
  // Merged into the probes above, so aliveCheck and transcriptLength stay registered.
  registry.registerProbes(id, { onDestroy: fail });
  const { alive, transcriptLength } = registry.snapshot(id) ?? {};
  assert.deepEqual([alive, transcriptLength], [false, 7]);
  const fork = registry.fork(id, { newRoleId: 'editor' });
  assert.deepEqual([fork?.roleId, fork?.totalTurns, fork?.source], ['editor', 0, 'conversation']);
  // The throwing onDestroy is swallowed and the entry deleted, so the second destroy and the fork
  // find nothing.
  assert.deepEqual([registry.destroy(id), registry.destroy(id), registry.fork(id)], [true, false, undefined]);
});
