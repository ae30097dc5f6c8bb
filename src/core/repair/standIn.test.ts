/*
 * Checks who takes over while our own engine is down, and who works after it is back. Each row
 * opens a registry with four engines, calls begin and then end, and compares the name given with
 * the switches that were reported.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AgentEngine, EngineRegistry } from '../engines/registry.ts';
import { StandIn } from './standIn.ts';

const { signal } = new AbortController();

function open({ active = 'own', chosen = '', ruledOut = '' } = {}) {
  const engineRegistry = new EngineRegistry();
  // The order counts: the ill one comes before 'first', so a result of 'Engine first' shows that
  // it was passed over.
  for (const engineId of ['own', 'ill', 'first', 'second']) {
    const healthCheck = async () => ({ healthy: engineId !== 'ill', message: '', lastCheckedAt: 0 });
    engineRegistry.register({ engineId, displayName: `Engine ${engineId}`, healthCheck } as AgentEngine);
  }
  engineRegistry.setActive(active);
  const changes: (string | undefined)[] = [];
  const standIn = new StandIn({
    engineRegistry,
    ownEngine: { engineId: 'own' },
    chosenEngine: () => chosen,
    mayUse: (engineId) => engineId !== ruledOut,
    // Reads the registry at the moment of the report, so a report made before the switch would
    // note the wrong engine.
    onEngineChange: () => void changes.push(engineRegistry.getActiveId()),
  });
  return { changes, standIn };
}

// With 'second' active from the start, begin merely confirms it and remembers nothing, so end has
// nothing to take back.
for (const [what, options, name, changes] of [
  ['the first healthy one works until ours does again', {}, 'Engine first', ['first', 'own']],
  ['never one that the company rules out', { ruledOut: 'first' }, 'Engine second', ['second', 'own']],
  ['whoever works with another one keeps it', { active: 'second' }, 'Engine second', []],
  ['also when that is ill', { active: 'ill' }, undefined, []],
  ['somebody who has chosen it meanwhile keeps it', { chosen: 'first' }, 'Engine first', ['first']],
] as const) {
  test(`another engine in place of ours: ${what}`, async () => {
    const { changes: seen, standIn } = open(options);
    assert.equal(await standIn.begin(signal), name);
    standIn.end();
    assert.deepEqual(seen, changes);
  });
}

test('who stops the repair keeps the engine', async () => {
  const { changes, standIn } = open();
  // The abort is noticed after the first health check and before any switch.
  await assert.rejects(standIn.begin(AbortSignal.abort()));
  assert.deepEqual(changes, []);
});
