/*
 * Checks when an agent's session may pass from one step to the next, and how it ends when it
 * doesn't. The pure graph functions are tried on small workflows; `NodeSessionCarry` is driven
 * through `openCarry`, which keeps one session from 'a' for 'b' and records its end. A kept
 * session can be taken only after `commit`. The last test covers going on in a session from an
 * earlier run.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { ScriptedSession } from '../../conversations/turns/testing/scriptedSession.ts';
import type { NodeConfig, WorkflowNode } from '../document/definition.ts';
import { nodeResume } from './resume.ts';
import { closeCarriedSessions, directUpstreamIds, NodeSessionCarry, reusableSuccessor } from './sessionCarry.ts';

/**
 * Steps share the role 'writer' unless `config` overrides it, so each case below differs from the
 * fitting one in a single respect.
 */
const node = (id: string, next: string[], config: NodeConfig = {}, type: WorkflowNode['type'] = 'llm_call') => ({
  ...{ id, name: id, type, next },
  config: { roleId: 'writer', ...config },
});

for (const [what, nodes, expected] of [
  ['the next step of the same employee', [node('a', ['b']), node('b', [])], 'b'],
  ['another employee', [node('a', ['b']), node('b', [], { roleId: 'editor' })], undefined],
  ['other tools', [node('a', ['b']), node('b', [], { toolsets: [] })], undefined],
  ['a step with real numbers', [node('a', ['b']), node('b', [], { involvesData: true })], undefined],
  ['a person', [node('a', ['b']), node('b', [], {}, 'human_confirm')], undefined],
  ['two steps at once', [node('a', ['b', 'c']), node('b', []), node('c', [])], undefined],
  ['a step behind another one as well', [node('a', ['b']), node('c', ['b']), node('b', [])], undefined],
] as const) {
  test(`${expected ? 'a session passes on to' : 'no session passes on to'} ${what}`, () => {
    assert.equal(reusableSuccessor({ nodes: [...nodes] }, 'a'), expected);
    // In 'multi' mode even the pair that fits otherwise gets no successor.
    assert.equal(reusableSuccessor({ nodes: [...nodes], agentMode: 'multi' }, 'a'), undefined);
  });
}

test('what reaches a step comes through those that add nothing', () => {
  const nodes = [
    node('first', ['write']),
    node('write', ['ok']),
    node('ok', ['send'], {}, 'human_confirm'),
    node('send', []),
  ];
  // 'ok' only passes on what it was given, so the search goes on to 'write'. That step adds
  // something of its own, so 'first' is left out.
  assert.deepEqual(directUpstreamIds(nodes, 'send'), ['ok', 'write']);
});

function openCarry() {
  const ended: string[] = [];
  const stop = new AbortController();
  const carry = new NodeSessionCarry(() => 'run');
  const session = new (class extends ScriptedSession {
    override close() {
      ended.push('closed');
    }
  })([]);
  const carried = { session, provider: {} as never, forget: () => void ended.push('forgotten') };
  // The session is held for 'b' but not yet ready; each test decides whether to call `commit`.
  carry.forNode('a', 'b', stop.signal).keep?.('key', carried);
  const take = (key = 'key') => carry.forNode('b', undefined, stop.signal).take(key);
  return { carried, carry, ended, stop, take };
}

test('the next step gets the session once the step before has ended well', async () => {
  const { carried, carry, take } = openCarry();
  carry.commit('b');
  assert.equal(carry.has('b'), true);
  // Taking removes the session from the carry, so the second call finds nothing.
  assert.deepEqual([take(), take()], [carried, undefined]);
});

// `isReady` decides how the session ends: before `commit` it is only closed, so its agent still
// remembers an unfinished step; afterwards it is forgotten too. 600,000 ms is exactly the ten
// minutes that a session may wait.
for (const [when, isReady, end] of [
  ['it comes too early', false, ({ take }) => take()],
  ['another one would fit', true, ({ take }) => take('other')],
  ['nobody takes it in time', true, () => mock.timers.tick(600_000)],
  ['the run is stopped', false, ({ stop }) => stop.abort()],
  ['the run ends', true, () => closeCarriedSessions('run')],
] as const satisfies readonly (readonly [string, boolean, (held: ReturnType<typeof openCarry>) => unknown])[]) {
  test(`a kept session ends when ${when}`, async () => {
    // The mock must be in place before `openCarry`, because keeping a session starts its idle
    // timer.
    mock.timers.enable({ apis: ['setTimeout'] });
    const held = openCarry();
    if (isReady) held.carry.commit('b');
    assert.notEqual(end(held), held.carried);
    mock.timers.reset();
    // Forgetting runs in a promise callback after the close, so it needs a moment to show up in
    // `ended`.
    await new Promise(setImmediate);
    assert.deepEqual(held.ended, isReady ? ['closed', 'forgotten'] : ['closed']);
    assert.equal(held.carry.has('b'), false);
  });
}

test('a run that takes the place of a broken one goes on in the same session, once', async () => {
  const attempt = { startedAt: 1, status: 'running', sessionId: 'old', midTurnPersist: true } as const;
  const done = { ...attempt, status: 'done' } as const;
  const nodeOf = (id: string, ...attempts: (typeof attempt | typeof done)[]) => ({
    nodeId: id,
    name: id,
    type: '',
    attempts,
  });
  const trace = { status: 'running', nodes: { a: nodeOf('a', done), b: nodeOf('b', done, attempt) } } as never;
  const source = { rerunOfRunId: 'run', workflow: {}, sourceFolder: '/run' };
  const find = nodeResume({ runTraces: { load: async () => trace } }, source);
  // The last attempt counts: 'a' is done, while 'b' broke off after an earlier success and gets
  // its old session. Asking for 'b' again yields nothing, nor does a step that the trace doesn't
  // have.
  assert.deepEqual(await Promise.all(['a', 'b', 'b', 'new'].map(find)), [
    undefined,
    { sessionId: 'old', directory: '/run' },
    undefined,
    undefined,
  ]);
  // A fresh `nodeResume` hasn't given the session away yet, so here it is `resumeChoice` that
  // leaves 'b' without one.
  assert.equal(
    await nodeResume({ runTraces: { load: async () => trace } }, { ...source, resumeChoice: {} })('b'),
    undefined,
  );
});
