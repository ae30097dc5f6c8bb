import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { AccountScope } from '../../core/accounts/accountScope.ts';
import { readQuorvaneModelConfig } from '../../core/models/agentHome/modelBlock.ts';
import { prepareAgentHome } from './agentHome.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

test('an agent whose settings were lost starts with the model that the user chose', () => {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'start-')));
  const chosen = { provider: 'openai', model: 'gpt-5', baseUrl: 'https://a.example/v1', apiKey: 'key' };
  const settings = { appConfig: { brain: { profiles: { default: chosen } } } };
  const home = prepareAgentHome({ desktop: { log: silentLog }, scope, settings } as unknown as RuntimeNeeds);
  assert.partialDeepStrictEqual(readQuorvaneModelConfig(home()), { default: 'gpt-5', baseUrl: chosen.baseUrl });
});
