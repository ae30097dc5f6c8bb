/*
 * Plays the life of custom channels through the model page's requests: saving, becoming the
 * default, changing, removing and the move from the old single endpoint. `openPage` wraps the page
 * so that a test can read the default profile, see which runtime changes were asked for and make
 * one of them fail. Requests build on each other within a test, and the checks look at the same
 * `appConfig` object that the page changes, and in some tests at the agent's files. Each test
 * opens its own page, so no state passes between them.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { readAgentEnv } from '../agentHome/envFile.ts';
import { openModelPage } from './testing/modelPage.ts';

/** `failing`: the reason of a runtime change that fails. */
function openPage(appConfig: AppConfig = {}, failing = { reason: '' }) {
  const told: unknown[] = [];
  const page = openModelPage(appConfig, {
    applyModelRuntimeChange: async (reason, { force }) => {
      // Noted before the failure, so a change that fails still shows in `told`.
      told.push([reason, force]);
      if (reason === failing.reason) throw new Error('The agent is gone');
    },
  });
  // Reads the profile anew at each call, as the settings may have replaced `brain` since the last
  // one.
  const standard = () => {
    const { provider, model, apiKey, baseUrl } = appConfig.brain?.profiles?.default ?? {};
    return [provider, model, apiKey, baseUrl];
  };
  return { ...page, standard, told };
}

const office = {
  id: 'custom:0123abcd',
  name: 'Office',
  baseUrl: 'https://llm.office.example/v1',
  model: 'm1',
  apiKey: 'sk-office-1234567',
};
/**
 * Differs from `office` in id, name, model, address and key, so a mix-up shows. Its address lies
 * in a private network, which the test of the offline edition relies on.
 */
const home = {
  ...office,
  id: 'custom:89ab0123',
  name: 'Home',
  model: 'm2',
  baseUrl: 'http://192.168.1.2/v1',
  apiKey: 'sk-home-12345678',
};
const ofOffice = ['custom', 'm1', office.apiKey, office.baseUrl];

test('a channel that becomes the default answers everybody, and a new key of it does so at once', async () => {
  const { ask, agentHome, appConfig, standard, told } = openPage();
  await ask('CUSTOM_LLM_SAVE', office);
  // Saving alone makes no default. The forced change comes from the new address, model and key.
  assert.deepEqual([standard()[0], told], [undefined, [['custom-llm-save', true]]]);
  await ask('MODELS_SET_DEFAULT', { provider: office.id, model: office.model });
  assert.deepEqual(standard(), ofOffice);

  // Just the key is sent, so the name, address and model must stay. As the channel is the default,
  // the key must also reach the shared `custom` slot and the agent's environment without another
  // request.
  await ask('CUSTOM_LLM_SAVE', { id: office.id, apiKey: 'sk-new-123456789' });
  assert.deepEqual([standard()[2], appConfig.workerApiKeys?.custom], ['sk-new-123456789', 'sk-new-123456789']);
  assert.equal(readAgentEnv(agentHome).CUSTOM_API_KEY, 'sk-new-123456789');
  // Emptied so that the next check sees nothing but the renaming. A name is no credential, so that
  // change isn't forced even for the default channel.
  told.length = 0;
  await ask('CUSTOM_LLM_SAVE', { id: office.id, name: 'HQ' });
  assert.deepEqual(told, [['custom-llm-save', false]]);

  const { providers } = await ask('MODELS_GET_PROVIDER_CONFIG');
  const { name, isDefault } = providers[office.id] ?? {};
  assert.deepEqual([name, isDefault, JSON.stringify(providers).includes('sk-new')], ['HQ', true, false]);
});

test('when the default channel goes, the next one that works takes its place, at last the platform', async () => {
  const { ask, agentHome, appConfig, standard } = openPage();
  await ask('CUSTOM_LLM_SAVE', { ...office, setDefault: true });
  // Without a key this channel can be saved but can't be the default. It lies before `home` in the
  // settings, so the removal has to try it and go on.
  await ask('CUSTOM_LLM_SAVE', { ...home, id: 'custom:00000000', apiKey: '' });
  await ask('CUSTOM_LLM_SAVE', home);
  // One role uses the channel that goes and one uses the channel that stays; just the first may
  // lose its override.
  appConfig.brain = { ...appConfig.brain, roleOverrides: { writer: office.id, lawyer: home.id } };
  assert.equal((await ask('CUSTOM_LLM_REMOVE', { id: office.id })).defaultProvider, home.id);
  assert.deepEqual(standard(), ['custom', 'm2', home.apiKey, home.baseUrl]);
  assert.deepEqual(appConfig.brain?.roleOverrides, { lawyer: home.id });

  assert.equal((await ask('CUSTOM_LLM_REMOVE', { id: home.id })).defaultProvider, 'quorvane');
  assert.deepEqual(standard().slice(0, 2), ['quorvane', 'quorvane-free']);
  // After both removals, neither key may be left in the agent's files or in the app's settings.
  const files = ['.env', 'config.yaml'].map((name) => readFileSync(join(agentHome, name), 'utf8')).join();
  assert.doesNotMatch(`${files}${JSON.stringify(appConfig)}`, /sk-(office|home)/);
  await assert.rejects(ask('CUSTOM_LLM_REMOVE', { id: home.id }), { code: 'CHANNEL_UNKNOWN' });
});

// Here the channel isn't the default when it goes, so no other model takes its place, yet its key
// must also leave the shared slot that it filled earlier.
test('with the last channel its key goes everywhere, though another model is the default', async () => {
  const { ask, agentHome, appConfig, standard } = openPage({ workerApiKeys: { deepseek: 'sk-deep-12345678' } });
  await ask('CUSTOM_LLM_SAVE', { ...office, setDefault: true });
  await ask('MODELS_SET_DEFAULT', { provider: 'deepseek', model: 'deepseek-flash' });
  await ask('CUSTOM_LLM_REMOVE', { id: office.id });
  assert.deepEqual(standard().slice(0, 3), ['deepseek', 'deepseek-flash', 'sk-deep-12345678']);
  assert.doesNotMatch(JSON.stringify([appConfig, readAgentEnv(agentHome)]), /sk-office/);
});

test('a default endpoint that is no channel survives the last channel', async () => {
  const { ask, appConfig, standard } = openPage();
  await ask('CUSTOM_LLM_SAVE', { ...office, setDefault: true });
  // Puts another endpoint straight into the slot that the channel had filled. From here on the
  // default's provider is still `custom`, but it isn't the channel any more.
  await ask('MODELS_SAVE_PROVIDER_CONFIG', { provider: 'custom', apiKey: home.apiKey, baseUrl: home.baseUrl });
  await ask('MODELS_SET_DEFAULT', { provider: 'custom', model: home.model, baseUrl: home.baseUrl });
  // Neither the channel's new key nor its removal may touch the slot, which now serves the other
  // endpoint.
  await ask('CUSTOM_LLM_SAVE', { id: office.id, apiKey: 'sk-new-123456789' });
  await ask('CUSTOM_LLM_REMOVE', { id: office.id });
  assert.deepEqual(standard(), ['custom', home.model, home.apiKey, home.baseUrl]);
  assert.equal(appConfig.workerApiKeys?.custom, home.apiKey);
});

test('a switch that fails leaves the default before it as it was', async () => {
  const failing = { reason: '' };
  const { ask, appConfig, standard } = openPage({}, failing);
  await ask('CUSTOM_LLM_SAVE', { ...office, setDefault: true });
  await ask('CUSTOM_LLM_SAVE', home);
  // Set after both saves, so that these go through and just the switch fails.
  failing.reason = 'save-provider-config';
  await assert.rejects(ask('MODELS_SET_DEFAULT', { provider: home.id, model: home.model }), /The agent is gone/);
  // The profile, the mark of the active channel and the key in the slot must all still be those of
  // `office`, or the parts would contradict each other.
  assert.deepEqual([standard(), appConfig.activeCustomLlm], [ofOffice, office.id]);
  assert.equal(appConfig.workerApiKeys?.custom, office.apiKey);
});

// Each case changes a valid channel in one respect, so the message can come from that change
// alone. The key is missed just because the channel is to be the default.
for (const [what, changes, message] of [
  ['an id with capitals', { id: 'custom:0123ABCD' }, /标识不合法/],
  ['no name', { name: ' ' }, /填写名称/],
  ['no model', { model: '' }, /填写模型 ID/],
  ['an address that is none', { baseUrl: 'llm.office.example' }, /http/],
  ['a default without a key', { apiKey: '', setDefault: true }, /请先填写「Office」的 API Key/],
] as const) {
  test(`a channel with ${what} is refused, and the default stays`, async () => {
    const { ask, standard } = openPage();
    await assert.rejects(ask('CUSTOM_LLM_SAVE', { ...office, ...changes }), message);
    assert.equal(standard()[0], undefined);
  });
}

test('the offline edition takes channels within the company alone', async () => {
  const { ask } = openModelPage({}, { isOfflineEdition: () => true });
  // A public host name is refused, while the private address of `home` is accepted.
  await assert.rejects(ask('CUSTOM_LLM_SAVE', office), /局域网/);
  assert.equal((await ask('CUSTOM_LLM_SAVE', home)).ok, true);
});

test("a channel's key follows to no other server", async () => {
  const { ask, appConfig } = openPage();
  await ask('CUSTOM_LLM_SAVE', office);
  // Sends a new address without a key. The refusal names the host that the stored key belongs to,
  // and the stored address stays.
  await assert.rejects(ask('CUSTOM_LLM_SAVE', { id: office.id, baseUrl: home.baseUrl }), /office\.example/);
  assert.equal(appConfig.workerBaseUrls?.[office.id], office.baseUrl);
});

test('the one endpoint of earlier versions becomes the first channel', async () => {
  const profile = { provider: 'custom', model: 'm', apiKey: 'sk-old-123456789', baseUrl: 'https://old.example/v1' };
  const { ask, appConfig } = openPage({ brain: { profiles: { default: profile } } });
  const { providers } = await ask('MODELS_GET_PROVIDER_CONFIG');
  // The id is made at random during the move, so it has to be read from the settings.
  const [id = ''] = Object.keys(appConfig.customLlmChannels ?? {});
  const { baseUrl, model, configured, isDefault } = providers[id] ?? {};
  assert.deepEqual([baseUrl, model, configured, isDefault], [profile.baseUrl, 'm', true, true]);
});
