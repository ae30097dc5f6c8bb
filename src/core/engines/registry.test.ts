/*
 * Tests of the engine registry against stub engines that differ only in the methods a case needs.
 * Each test builds a registry of its own, so health, role bindings and the active engine never
 * carry over. Failures are injected as rejected or never-settling promises, and the checks read
 * what the registry reports afterwards: rows, results, events or the engine chosen. Expected lists
 * follow the order of registration.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AgentEngine, type EngineHealth, EngineRegistry } from './registry.ts';

const healthy: EngineHealth = { healthy: true, message: 'fine', lastCheckedAt: 1 };

/**
 * Overrides are spread last, so they replace the defaults. A case that opened a session by
 * accident would fail, because `createSession` asserts.
 */
const engine = (engineId: string, more: Partial<AgentEngine> = {}): AgentEngine => ({
  engineId,
  displayName: engineId,
  capabilities: {},
  initialize: async () => {},
  healthCheck: async () => healthy,
  createSession: () => assert.fail(),
  getSession: () => undefined,
  closeSession: () => {},
  shutdown: async () => {},
  ...more,
});

const registryOf = (...engines: readonly AgentEngine[]) => {
  const registry = new EngineRegistry();
  for (const each of engines) registry.register(each);
  return registry;
};

test('one engine that fails to start keeps no other from starting, and a disabled one is left alone', async () => {
  const registry = registryOf(
    engine('broken', { initialize: () => Promise.reject(new Error('x'.repeat(300))) }),
    engine('off'),
    engine('ill', { healthCheck: () => Promise.reject(new Error('no answer')) }),
    engine('well'),
  );
  // Only "off" has settings; the others fall back to `{ enabled: true }` and are started.
  await registry.initializeAll({ off: { enabled: false } });
  const health = registry.list().map((row) => row.health);
  // The limit covers the whole text: the prefix takes 7 characters, so 193 of the 300 x's remain.
  assert.equal(health[0]?.message.length, 200);
  assert.match(health[0]?.message ?? '', /^初始化失败: x/);
  // A skipped engine gets no health entry, so `list` fills in its default with time 0.
  assert.deepEqual(health[1], { healthy: false, message: '未检查', lastCheckedAt: 0 });
  assert.equal(health[2]?.message, '健康检查失败');
  // Strict equality compares identity here: the registry hands back the very object that the check
  // returned.
  assert.equal(health[3], healthy);
});

test('a look at an engine that hangs or fails comes to an end', async () => {
  const registry = registryOf(
    engine('hangs', { healthCheck: () => new Promise(() => {}) }),
    engine('fails', { healthCheck: () => Promise.reject(new Error('no answer')) }),
    engine('well'),
  );
  // All three looks start at once; only "hangs" has to wait for the 10 ms to run out.
  const looks = ['hangs', 'fails', 'well'].map((engineId) => registry.checkWithTimeout(engineId, 10));
  assert.deepEqual(
    (await Promise.all(looks)).map(({ message }) => message),
    ['healthCheck 超时 (3s)', 'healthCheck 抛错: no answer', 'fine'],
  );
});

test('a change of the settings reaches every engine that takes it', async () => {
  const events: string[] = [];
  const registry = registryOf(
    engine('deaf'),
    engine('broken', { onConfigUpdate: () => Promise.reject(new Error('no')) }),
    engine('well', { onConfigUpdate: async () => {} }),
  );
  registry.on('engine:config_applied', ({ engineId }) => events.push(`applied ${engineId}`));
  registry.on('engine:config_apply_failed', ({ engineId }) => events.push(`failed ${engineId}`));
  assert.deepEqual(await registry.broadcastConfigPatch({}), [
    { engineId: 'deaf', applied: false, error: 'engine 未实现 onConfigUpdate' },
    { engineId: 'broken', applied: false, error: 'no' },
    { engineId: 'well', applied: true },
  ]);
  // "deaf" is missing because an engine without `onConfigUpdate` gets a result but no event.
  assert.deepEqual(events, ['failed broken', 'applied well']);
});

test('a role is served by its own engine, and by the active one when it has none or that one is missing', () => {
  const registry = registryOf(engine('a'), engine('b'));
  // Without a binding the role falls through to `getActive`, which throws while no engine is
  // active.
  assert.throws(() => registry.resolveForRole('writer'), { message: '未设置活跃引擎' });
  registry.setActive('a');
  const served = () => ['writer', 'lawyer', 'other'].map((role) => registry.resolveForRole(role).engineId);
  registry.setRoleEngineMapping([
    ['writer', 'b'],
    ['lawyer', 'not there'],
  ]);
  assert.deepEqual(served(), ['b', 'a', 'a']);
  // An empty id removes the writer's binding. The lawyer isn't named, so it stays bound to the
  // missing engine and still ends at "a".
  registry.setRoleEngineMapping([['writer', '']]);
  assert.deepEqual(served(), ['a', 'a', 'a']);
});
