import assert from 'node:assert/strict';
import { appendFileSync, existsSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { sessionFile } from '../../../agent/memory/lines.ts';
import { Session } from '../../../agent/memory/session.ts';
import { silentLog } from '../../base/log/log.ts';
import { openRegistry } from '../../bridge/testing/askAsPage.ts';
import { AccountScope } from '../../core/accounts/accountScope.ts';
import {
  ensureQuorvaneToolMaxOutputChars,
  readQuorvaneToolMaxOutputChars,
} from '../../core/models/agentHome/desktopDefaults.ts';
import { readQuorvaneModelConfig } from '../../core/models/agentHome/modelBlock.ts';
import { prepareAgentHome } from './agentHome.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

const chosen = { provider: 'openai', model: 'gpt-5', baseUrl: 'https://a.example/v1', apiKey: 'key' };

function start(scope: AccountScope, handlers = openRegistry().registry, cap?: number): () => string {
  const governance = { getGovernanceOverride: () => ({ locked: false, hasValue: cap !== undefined, value: cap }) };
  const settings = { appConfig: { brain: { profiles: { default: chosen } } }, governance };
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

test('a company’s limit for the output of tools replaces that of the user', () => {
  const scope = newDevice();
  const limit = (home: string) => readQuorvaneToolMaxOutputChars(home);
  ensureQuorvaneToolMaxOutputChars(start(scope)(), 9000);
  assert.equal(limit(start(scope)()), 9000);
  assert.equal(limit(start(scope, undefined, 2000)()), 2000);
});

test('people hear what a repair has taken out of the agent’s settings', async () => {
  const scope = newDevice();
  appendFileSync(join(start(scope)(), 'config.yaml'), 'hooks: [\n');
  const { registry, ask } = openRegistry();
  start(scope, registry);
  assert.match(await ask('MODELS_REPAIR_NOTICE'), /hooks/);
});

test('what a killed agent left of a single question goes at the next start, and chats stay', () => {
  const scope = newDevice();
  const home = start(scope)();
  for (const id of ['oneshot-1', 'conv-1']) new Session(home, id).add({ role: 'user', content: 'About our prices' });
  assert.ok(existsSync(sessionFile(home, 'oneshot-1')));
  start(scope);
  assert.deepEqual(
    ['oneshot-1', 'conv-1'].map((id) => existsSync(sessionFile(home, id))),
    [false, true],
  );
});
