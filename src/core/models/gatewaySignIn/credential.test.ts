import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { readAgentEnvApiKey } from '../agentHome/envFile.ts';
import { readQuorvaneModelConfig, upsertQuorvaneConfigModelDict } from '../agentHome/modelBlock.ts';
import { ModelRegistry } from '../catalog/registry.ts';
import { unifiedApiKeySync } from '../settings/providerSave.ts';
import { applyGatewayCredential, stripOAuthManagedCredentials } from './credential.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'gateway-'));
// Claude Code's settings lie in the user's home.
process.env.HOME = process.env.USERPROFILE = emptyFolder();

function models(provider: string) {
  const appConfig: AppConfig = { brain: { profiles: { default: { provider, model: 'm' } } } };
  const home = emptyFolder();
  const changes: unknown[] = [];
  const modelRegistry = new ModelRegistry(appConfig);
  const needs = {
    appConfig,
    modelRegistry,
    agentHome: () => home,
    saveUserConfigOverrides: () => {},
    applyModelRuntimeChange: async (...change: unknown[]) => changes.push(change),
    log: silentLog,
  };
  return { appConfig, changes, home, modelRegistry, needs };
}

test('a token takes the place of the key, and once withdrawn the agent has no copy left', async () => {
  const { appConfig, changes, home, modelRegistry, needs } = models('OpenAI');
  await applyGatewayCredential(needs, 'openai', 'token');
  await applyGatewayCredential(needs, 'openai', 'token');
  const options = { force: true, syncInboundConfig: true, restartImGateway: true, throwOnImFailure: false };
  assert.deepEqual(changes, [['gateway-oauth', options]]);
  assert.deepEqual([appConfig.workerApiKeys, modelRegistry.apiKeys.get('openai')], [{ openai: 'token' }, 'token']);
  assert.equal(appConfig.brain?.profiles?.default?.apiKey, 'token');

  // As the change of the runtime writes it.
  await unifiedApiKeySync(needs, { provider: 'openai', apiKey: 'token' });
  const baseUrl = 'https://api.openai.com/v1';
  upsertQuorvaneConfigModelDict(home, { provider: 'custom', defaultName: 'm', baseUrl, apiKey: 'token' });
  await applyGatewayCredential(needs, 'openai', '');
  assert.equal(appConfig.brain?.profiles?.default?.apiKey, '');
  assert.equal(readAgentEnvApiKey(home, 'openai') || readQuorvaneModelConfig(home)?.apiKey, undefined);
  const claudeSettings = join(process.env.HOME ?? '', '.claude', 'settings.json');
  assert.ok(!existsSync(claudeSettings) || !readFileSync(claudeSettings, 'utf8').includes('token'));
});

test('a gateway that is not the default one leaves the main model alone', async () => {
  const { appConfig, changes, needs } = models('deepseek');
  await applyGatewayCredential(needs, 'openai', 'token');
  assert.equal(appConfig.brain?.profiles?.default?.apiKey, undefined);
  assert.partialDeepStrictEqual(changes, [['gateway-oauth', { syncInboundConfig: false, restartImGateway: false }]]);
});

test('what is saved holds no token', () => {
  const payload: AppConfig = {
    workerApiKeys: { OpenAI: 'token', deepseek: 'key' },
    brain: { profiles: { default: { provider: 'openai', apiKey: 'token', api_key: 'token' }, other: { apiKey: 'k' } } },
  };
  stripOAuthManagedCredentials(payload, (provider) => provider.toLowerCase() === 'openai');
  assert.deepEqual(payload, {
    workerApiKeys: { deepseek: 'key' },
    brain: { profiles: { default: { provider: 'openai' }, other: { apiKey: 'k' } } },
  });
});
