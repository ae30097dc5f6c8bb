/*
 * Follows a token through applyGatewayCredential into the settings in memory, the model registry
 * and the agent's files, and back out again. Each test builds its own needs with models(), whose
 * home is an empty temporary folder, and then applies tokens one after another. The order matters,
 * because what a call does depends on the key that the previous one left and on whether the
 * gateway is managed at that moment. Changes of the runtime are only recorded, so their number and
 * options can be compared. The last test covers the removal of tokens from settings about to be
 * saved.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { SealedFields } from '../../accounts/sealedFields.ts';
import { readAgentEnvApiKey } from '../agentHome/envFile.ts';
import { readQuorvaneModelConfig, upsertQuorvaneConfigModelDict } from '../agentHome/modelBlock.ts';
import { ModelRegistry } from '../catalog/registry.ts';
import { unifiedApiKeySync } from '../settings/providerSave.ts';
import { applyGatewayCredential, stripOAuthManagedCredentials } from './credential.ts';
import { EnteredKeys } from './enteredKeys.ts';

/**
 * With no keychain available, the sealed fields have to manage without one.
 */
const noKeychain = { available: () => false, seal: () => Buffer.alloc(0), unseal: () => '' };
const emptyFolder = () => mkdtempSync(join(tmpdir(), 'gateway-'));
// Claude Code's settings lie in the user's home.
process.env.HOME = process.env.USERPROFILE = emptyFolder();

function models(provider: string) {
  const appConfig: AppConfig = { brain: { profiles: { default: { provider, model: 'm' } } } };
  const home = emptyFolder();
  const changes: unknown[] = [];
  const modelRegistry = new ModelRegistry(appConfig);
  // Read anew at each call through the closure below, so a test can switch the gateway off
  // halfway.
  const gateway = { isManaged: true };
  const sealedFields = new SealedFields({ folder: home, secrets: noKeychain, log: silentLog });
  const enteredKeys = new EnteredKeys({ accountPath: (...segments) => join(home, ...segments) }, sealedFields);
  const needs = {
    appConfig,
    modelRegistry,
    gatewaySignIn: { isOAuthManaged: () => gateway.isManaged, enteredKeys },
    writeUserConfigOverrides: () => {},
    agentHome: () => home,
    saveUserConfigOverrides: () => {},
    applyModelRuntimeChange: async (...change: unknown[]) => changes.push(change),
    log: silentLog,
  };
  return { appConfig, changes, gateway, home, modelRegistry, needs };
}

test('a token takes the place of the key, and once withdrawn the agent has no copy left', async () => {
  // The profile spells the provider with capitals while the token is applied to "openai"; the
  // comparison ignores case, so it still counts as the default one.
  const { appConfig, changes, home, modelRegistry, needs } = models('OpenAI');
  await applyGatewayCredential(needs, 'openai', 'token');
  // The same token again finds every place already holding it and returns early, which is why only
  // one change is expected.
  await applyGatewayCredential(needs, 'openai', 'token');
  const options = { force: true, syncInboundConfig: true, restartImGateway: true, throwOnImFailure: false };
  assert.deepEqual(changes, [['gateway-oauth', options]]);
  assert.deepEqual([appConfig.workerApiKeys, modelRegistry.apiKeys.get('openai')], [{ openai: 'token' }, 'token']);
  assert.equal(appConfig.brain?.profiles?.default?.apiKey, 'token');

  // As the change of the runtime writes it.
  await unifiedApiKeySync(needs, { provider: 'openai', apiKey: 'token' });
  const baseUrl = 'https://api.openai.com/v1';
  // Puts a copy of the token into the agent's model block, so that the withdrawal has something to
  // clear there.
  upsertQuorvaneConfigModelDict(home, { provider: 'custom', defaultName: 'm', baseUrl, apiKey: 'token' });
  await applyGatewayCredential(needs, 'openai', '');
  assert.equal(appConfig.brain?.profiles?.default?.apiKey, '');
  // Looks into both places: the model block counts only when the env file holds no key.
  assert.equal(readAgentEnvApiKey(home, 'openai') || readQuorvaneModelConfig(home)?.apiKey, undefined);
  const claudeSettings = join(process.env.HOME ?? '', '.claude', 'settings.json');
  assert.ok(!existsSync(claudeSettings) || !readFileSync(claudeSettings, 'utf8').includes('token'));
});

test('a gateway that is not the default one leaves the main model alone', async () => {
  const { appConfig, changes, needs } = models('deepseek');
  await applyGatewayCredential(needs, 'openai', 'token');
  assert.equal(appConfig.brain?.profiles?.default?.apiKey, undefined);
  // The runtime is still told of the new key, but the parts that follow the default provider are
  // left alone.
  assert.partialDeepStrictEqual(changes, [['gateway-oauth', { syncInboundConfig: false, restartImGateway: false }]]);
});

test('turns that run go on with the renewed token', async () => {
  const { appConfig, needs } = models('openai');
  appConfig.workerBaseUrls = { openai: 'https://own.example' };
  const renewed: unknown[] = [];
  const engineRegistry = {
    list: () => [{ engineId: 'own' }],
    get: () => ({ renewModelKey: (key: unknown) => void renewed.push(key) }),
  };
  for (const token of ['first', 'second']) await applyGatewayCredential({ ...needs, engineRegistry }, 'openai', token);
  // The first token replaces no earlier token, so running turns hear nothing. The second finds
  // "first" known as a token and passes it on as the one to replace, with the provider's own
  // server.
  assert.deepEqual(renewed, [{ replaces: 'first', apiKey: 'second', baseUrl: 'https://own.example' }]);
});

test('a key that a person entered comes back once they no longer sign in', async () => {
  const { appConfig, gateway, home, needs } = models('openai');
  const keys = () => [appConfig.workerApiKeys?.openai, appConfig.brain?.profiles?.default?.apiKey];
  appConfig.workerApiKeys = { openai: 'sk-entered' };
  appConfig.workerBaseUrls = { openai: 'https://own.example' };
  // "first" puts sk-entered aside together with its server. "renewed" finds a token in its place
  // and so doesn't overwrite the kept key. The empty token clears both settings, but the key goes
  // on waiting because the gateway is still managed.
  for (const token of ['first', 'renewed', '']) await applyGatewayCredential(needs, 'openai', token);
  assert.deepEqual(keys(), ['', '']);
  gateway.isManaged = false;
  // Nothing is stored and the gateway is no longer managed, so the waiting key returns to both
  // places.
  await applyGatewayCredential(needs, 'openai', '');
  assert.deepEqual(keys(), ['sk-entered', 'sk-entered']);
  assert.match(readFileSync(join(home, 'config.yaml'), 'utf8'), /openai:\n {4}base_url: https:\/\/own\.example\n/);

  gateway.isManaged = true;
  await applyGatewayCredential(needs, 'openai', 'third');
  // The key was put aside for own.example. With another server set, it isn't handed out, and both
  // places stay empty.
  appConfig.workerBaseUrls = { openai: 'https://elsewhere.example' };
  gateway.isManaged = false;
  await applyGatewayCredential(needs, 'openai', '');
  assert.deepEqual(keys(), ['', '']);
});

test('what is saved holds no token, and every key that a person entered', () => {
  const payload: AppConfig = {
    workerApiKeys: { OpenAI: 'token', deepseek: 'key' },
    brain: { profiles: { default: { provider: 'openai', apiKey: 'token', api_key: 'token' }, other: { apiKey: 'k' } } },
  };
  // Tokens are found by their value, whatever the field or the spelling of the provider, and
  // deleted from the payload itself. That is why both apiKey and api_key go, while the key of the
  // other profile stays.
  stripOAuthManagedCredentials(payload, (key) => key === 'token');
  assert.deepEqual(payload, {
    workerApiKeys: { deepseek: 'key' },
    brain: { profiles: { default: { provider: 'openai' }, other: { apiKey: 'k' } } },
  });
});
