import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { BrandChannelStatus } from '../../../bridge/requests/models.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { type BrandChannel, connectBrandChannelAndApply, registerBrandChannelHandlers } from './brandChannel.ts';
import { modelChangeQueue } from './modelChange.ts';

function open(isDiskFull = false) {
  const appConfig: AppConfig = {};
  const told: string[] = [];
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
    connectBrandChannel: async () => status(),
    testBrandChannel: async () => ({ ok: true, latencyMs: 1 }),
    listBrandChannelModels: async () => ({ ok: true, models: [] }),
    setBrandChannelModel: (wanted) => {
      if (wanted === 'unknown') return undefined;
      model = wanted;
      return status();
    },
    applyBrandChannelToConfig: (config) => {
      config.brain = { profiles: { default: { provider: 'quorvane', model } }, roleOverrides: {} };
      return true;
    },
    savedBrandChannelModel: () => undefined,
    setBrandChannelReconnector: () => {},
  };
  const needs = {
    appConfig,
    brandChannel,
    isSignedIn: () => true,
    writeUserConfigOverrides: () => {
      if (isDiskFull) throw new Error('disk full');
    },
    applyModelRuntimeChange: async (reason: string) => void told.push(reason),
    oneAtATime: modelChangeQueue(),
    log: silentLog,
  };
  const { registry, ask } = openRegistry();
  registerBrandChannelHandlers(registry, needs);
  return { ask, needs, told };
}

test('agents hear of the channel only when it has changed', async () => {
  const { ask, needs, told } = open();
  await connectBrandChannelAndApply(needs);
  await connectBrandChannelAndApply(needs);
  await ask('BRAND_CHANNEL_MODELS');
  assert.equal((await ask('BRAND_CHANNEL_SET_MODEL', { model: 'unknown' })).ok, false);
  assert.deepEqual(told, ['brand-channel-connect']);
  const { ok, status } = await ask('BRAND_CHANNEL_SET_MODEL', { model: 'b' });
  assert.deepEqual([ok, status.model, told.at(-1)], [true, 'b', 'brand-channel-model']);
});

test('a full disk keeps nobody from the channel, and the usual edition has none', async () => {
  const { ask, needs, told } = open(true);
  await connectBrandChannelAndApply(needs);
  assert.deepEqual(told, ['brand-channel-connect']);
  // Nothing but a white-label edition connects one.
  assert.equal((await ask('BRAND_CHANNEL_CONNECT', { refreshKey: true })).reason, 'ok');
  assert.deepEqual(told, ['brand-channel-connect']);
});
