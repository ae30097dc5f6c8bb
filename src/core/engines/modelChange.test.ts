/*
 * Drives ModelChanges with a stub engine, a stub settings writer and a listener on window events,
 * which all append to one list. Comparing that list shows what ran and in which order, as well as
 * what was skipped. Later cases replace single stubs to make the settings write fail or to give
 * the gateway a status.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { onRendererEvent } from '../../base/broadcast.ts';
import { silentLog } from '../../base/log/log.ts';
import { record } from '../../base/loose.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import { type ModelChangeNeeds, ModelChanges } from './modelChange.ts';
import type { AgentEngine } from './registry.ts';

/** Notes in one list what happened, in order. */
function changesOf(more: Partial<ModelChangeNeeds> = {}) {
  const events: string[] = [];
  const note = (event: string) => async () => void events.push(event);
  const engine = { engineId: 'own', onConfigUpdate: note('engine') } as Partial<AgentEngine> as AgentEngine;
  const appConfig: AppConfig = { brain: { profiles: { default: { provider: 'deepseek', model: 'm' } } } };
  // `more` is spread last, so a test can replace a stub; a replaced writer no longer notes
  // "settings".
  const changes = new ModelChanges({
    appConfig,
    engineRegistry: { getAll: () => [engine] },
    writeInboundConfigYaml: note('settings'),
    yelvoApiBridge: { invalidateProvidersCache: () => {} },
    log: silentLog,
    ...more,
  });
  const stop = onRendererEvent((_, payload) => events.push(`told ${record(payload).reason}`));
  return { appConfig, changes, events, [Symbol.dispose]: stop };
}

test('a change reaches the settings, the engines and the windows; the same models again leave engines alone', async () => {
  using world = changesOf();
  const { appConfig, changes, events } = world;
  const { applyModelRuntimeChange } = changes;
  assert.deepEqual(await applyModelRuntimeChange('a'), { imGateway: 'not_managed' });
  await applyModelRuntimeChange('b');
  appConfig.brain = { ...appConfig.brain, roleOverrides: { writer: 'fast' } };
  await applyModelRuntimeChange('c', { syncInboundConfig: false, restartImGateway: false });
  // "b" has no "engine" because the models equal those of "a". The role override changes the
  // fingerprint, so "c" reaches the engine again, and it has no "settings" because syncing was
  // switched off.
  assert.deepEqual(events, ['settings', 'engine', 'told a', 'settings', 'told b', 'engine', 'told c']);
});

test('a failed change tells the windows, and the next one runs', async () => {
  let attempts = 0;
  using world = changesOf({
    writeInboundConfigYaml: async () => {
      attempts += 1;
      if (attempts === 1) throw new Error('disk full');
    },
  });
  const { applyModelRuntimeChange } = world.changes;
  const first = applyModelRuntimeChange('a');
  const second = applyModelRuntimeChange('b');
  await assert.rejects(first, { message: 'disk full' });
  await second;
  // The write failed before the fingerprint was stored, so "b" still counts as new for the engine
  // although both calls carry the same models.
  assert.deepEqual(world.events, ['told a:partial', 'engine', 'told b']);
});

test('notices of one moment count as one, and a whole change takes them along', async () => {
  // Only setTimeout is faked, so the real setImmediate below can let the pending promises finish
  // after a tick.
  mock.timers.enable({ apis: ['setTimeout'] });
  using world = changesOf();
  const { changes, events } = world;
  await changes.applyModelRuntimeChange('start');
  events.length = 0;

  changes.broadcastBrainConfigChanged('a');
  changes.broadcastBrainConfigChanged('b', true);
  changes.broadcastBrainConfigChanged('c');
  mock.timers.tick(120);
  await new Promise(setImmediate);
  // The models are the same as at "start"; the engine hears of them only because "b" was forced,
  // and the unforced "c" after it doesn't undo that.
  assert.deepEqual(events, ['engine', 'told a,b,c']);

  changes.broadcastBrainConfigChanged('connector', true);
  await changes.applyModelRuntimeChange('model');
  mock.timers.tick(120);
  await new Promise(setImmediate);
  // The waiting "connector" notice hands its force to the change, which is why the engine runs
  // with unchanged models. Its timer is cleared, so the tick adds no second message.
  assert.deepEqual(events.slice(2), ['settings', 'engine', 'told model']);
  mock.timers.reset();
});

// In the first row a restart would end in "crashed" and count as failed, so "ready" also proves
// that a starting gateway isn't restarted.
for (const [before, after, expected] of [
  ['starting', 'crashed', { imGateway: 'ready' }],
  ['crashed', 'ready', { imGateway: 'ready' }],
  ['crashed', 'crashed', { imGateway: 'failed' }],
] as const) {
  test(`a gateway that is ${before}, and ${after} after a restart, counts as ${expected.imGateway}`, async () => {
    let status: string = before;
    using world = changesOf({
      quorvaneGatewayProc: {
        getStatusEvent: () => ({ status }),
        restart: async () => {
          status = after;
        },
      },
    });
    const { applyModelRuntimeChange } = world.changes;
    assert.deepEqual(await applyModelRuntimeChange('a', { throwOnImFailure: false }), expected);
    if (expected.imGateway !== 'failed') return;
    // The status is still "crashed" from the first call, so the restart fails again, and without
    // the option the result becomes an error.
    await assert.rejects(applyModelRuntimeChange('b'), { code: 'MODEL_RUNTIME_REFRESH_PARTIAL' });
  });
}
