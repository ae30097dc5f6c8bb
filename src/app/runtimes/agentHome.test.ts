import assert from 'node:assert/strict';
import { appendFileSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { openRegistry } from '../../bridge/testing/askAsPage.ts';
import { AccountScope } from '../../core/accounts/accountScope.ts';
import { readQuorvaneModelConfig } from '../../core/models/agentHome/modelBlock.ts';
import { prepareAgentHome } from './agentHome.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

const chosen = { provider: 'openai', model: 'gpt-5', baseUrl: 'https://a.example/v1', apiKey: 'key' };

function start(scope: AccountScope, handlers = openRegistry().registry): () => string {
  const settings = { appConfig: { brain: { profiles: { default: chosen } } } };
  const needs = { desktop: { log: silentLog }, handlers, scope, settings };
  return prepareAgentHome(needs as unknown as RuntimeNeeds);
}
const newDevice = () => new AccountScope(mkdtempSync(join(tmpdir(), 'start-')));

test('settings that were damaged between two starts are repaired, and keep what can still be read', () => {
  const scope = newDevice();
  const path = join(start(scope)(), 'config.yaml');
  appendFileSync(path, 'mcp_servers:\n  mine: {}\nbroken: [\n');
  start(scope);
  const repaired = readFileSync(path, 'utf8');
  assert.match(repaired, /mine:/);
  assert.doesNotMatch(repaired, /broken/);
});

test('an agent whose settings were lost starts with the model that the user chose', () => {
  const home = start(newDevice());
  assert.partialDeepStrictEqual(readQuorvaneModelConfig(home()), { default: 'gpt-5', baseUrl: chosen.baseUrl });
});

test('people hear what a repair has taken out of the agent’s settings', async () => {
  const scope = newDevice();
  appendFileSync(join(start(scope)(), 'config.yaml'), 'hooks: [\n');
  const { registry, ask } = openRegistry();
  start(scope, registry);
  assert.match(await ask('MODELS_REPAIR_NOTICE'), /hooks/);
});
