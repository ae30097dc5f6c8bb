/*
 * Runs the brand channel's handlers and its connect function against a fake channel, and watches
 * what reaches the running agents. Each test calls open for fresh settings and a fresh fake; the
 * fake records connection options, and applied changes leave their reason in a list. The brand
 * itself is state of the whole process: the last test sets it and nothing takes it back, so the
 * test that relies on the usual edition has to run earlier.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { applyBrandEarly } from '../../../base/brand/current.ts';
import { silentLog } from '../../../base/log/log.ts';
import { workQueue } from '../../../base/workQueue.ts';
import type { BrandChannelStatus } from '../../../bridge/requests/models.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import type { ResolvedBrain } from './brain.ts';
import { type BrandChannel, connectBrandChannelAndApply, registerBrandChannelHandlers } from './brandChannel.ts';
import { brainsOfRoles } from './roleBrain.ts';

function open(isDiskFull = false) {
  const appConfig: AppConfig = {};
  const told: string[] = [];
  const connections: unknown[] = [];
  // Fails loudly if a test reconnects before the code has handed over its function.
  let reconnect = async (): Promise<unknown> => assert.fail('nobody can connect again');
  let model = 'a';
  const status = (): BrandChannelStatus => ({
    branded: true,
    channelId: 'acme',
    displayName: 'ACME',
    configured: true,
    connected: true,
    ready: true,
    reason: 'ok',
    baseUrl: 'https://acme.example/v1',
    model,
    models: [],
  });
  const brandChannel: BrandChannel = {
    brandChannelStatus: status,
    connectBrandChannel: async (options) => {
      connections.push(options);
      return status();
    },
    testBrandChannel: async () => ({ ok: true, latencyMs: 1 }),
    listBrandChannelModels: async () => ({ ok: true, models: [] }),
    setBrandChannelModel: (wanted) => {
      if (wanted === 'unknown') return undefined;
      model = wanted;
      return status();
    },
    // Replaces the whole brain even when the model is the same, and says true each time. The code
    // under test therefore can't lean on the returned value and must compare the settings.
    applyBrandChannelToConfig: (config) => {
      config.brain = { profiles: { default: { provider: 'quorvane', model } }, roleOverrides: {} };
      return true;
    },
    savedBrandChannelModel: ({ brain }) => brain?.profiles?.default?.model as string | undefined,
    setBrandChannelReconnector: (connectAnew) => {
      reconnect = connectAnew;
    },
  };
  const needs = {
    appConfig,
    brandChannel,
    isSignedIn: () => true,
    // With a full disk the saving fails, while the settings in memory have already changed.
    writeUserConfigOverrides: () => {
      if (isDiskFull) throw new Error('disk full');
    },
    applyModelRuntimeChange: async (reason: string) => void told.push(reason),
    oneAtATime: workQueue(),
    log: silentLog,
  };
  const { registry, ask } = openRegistry();
  registerBrandChannelHandlers(registry, needs);
  // The wrapper looks the function up when it is called, so a test that takes it out at the start
  // still gets the one registered later.
  return { ask, connections, needs, reconnect: () => reconnect(), told };
}

test('agents hear of the channel only when it has changed', async () => {
  const { ask, needs, told } = open();
  await connectBrandChannelAndApply(needs);
  // As a file of settings may hold it.
  needs.appConfig.brain = { profiles: { default: { model: 'a', provider: 'quorvane' } }, roleOverrides: {} };
  // The settings hold the same values with their keys in another order, which mustn't count as a
  // change.
  await connectBrandChannelAndApply(needs);
  await ask('BRAND_CHANNEL_MODELS');
  assert.equal((await ask('BRAND_CHANNEL_SET_MODEL', { model: 'unknown' })).ok, false);
  // One reason after two connections, a listing and a refused model: only the first connection
  // changed anything.
  assert.deepEqual(told, ['brand-channel-connect']);
  const { ok, status } = await ask('BRAND_CHANNEL_SET_MODEL', { model: 'b' });
  assert.deepEqual([ok, status.model, told.at(-1)], [true, 'b', 'brand-channel-model']);
});

test('a lost connection comes back with a fresh key and the model that people chose', async () => {
  const { connections, needs, reconnect } = open();
  await connectBrandChannelAndApply(needs);
  await reconnect();
  // The first call finds no saved model and leaves the option out altogether. It writes "a" into
  // the settings, and the reconnection picks that up as the preferred model.
  assert.deepEqual(connections, [{ refreshKey: false }, { refreshKey: true, preferredModel: 'a' }]);
});

test('a full disk keeps nobody from the channel, and the usual edition has none', async () => {
  const { ask, needs, told } = open(true);
  await connectBrandChannelAndApply(needs);
  // The failed save is swallowed, and the running agents are told all the same.
  assert.deepEqual(told, ['brand-channel-connect']);
  // Nothing but a white-label edition connects one.
  assert.equal((await ask('BRAND_CHANNEL_CONNECT', { refreshKey: true })).reason, 'ok');
  // Without a brand the request only returned the status, so no second reason was added.
  assert.deepEqual(told, ['brand-channel-connect']);
});

test('under a brand people connect it themselves, and no employee talks with another model', async () => {
  const repoRoot = join(import.meta.dirname, '..', '..', '..', '..');
  const env = { QUORVANE_BRAND: 'harbour' };
  // From here on the process has a restricted brand, which the connect handler requires.
  applyBrandEarly({ isPackaged: false, resourcesPath: '', env, repoRoot, addressOf: (path) => path });
  const { ask, connections } = open();
  await ask('BRAND_CHANNEL_CONNECT', { refreshKey: true });
  assert.deepEqual(connections, [{ refreshKey: true }]);
  // A complete profile of its own, which would answer with "gpt" if the lock weren't applied to
  // the resolved brain.
  const appConfig: AppConfig = { brain: { profiles: { own: { provider: 'openai', model: 'gpt', apiKey: 'sk-own' } } } };
  const lockBrainToBrandChannel = (brain: ResolvedBrain) => ({ ...brain, model: 'a' });
  const brainOf = brainsOfRoles({ appConfig, agentHome: () => repoRoot, lockBrainToBrandChannel });
  assert.equal(brainOf('writer', 'own').model, 'a');
});
