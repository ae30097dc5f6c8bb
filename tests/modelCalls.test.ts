import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { layOutAgent } from '../agent/layout.ts';
import { startCloud } from '../cloud/server.ts';
import type { Desktop } from '../src/app/desktop.ts';
import { findInstallation } from '../src/app/installation.ts';
import { initRuntimes } from '../src/app/runtimes/initRuntimes.ts';
import { openAccount } from '../src/app/steps/openAccount.ts';
import { openSettings } from '../src/app/steps/openSettings.ts';
import { silentLog } from '../src/base/log/log.ts';
import { runQuitCleanups } from '../src/base/quitCleanups.ts';
import { AccountScope } from '../src/core/accounts/accountScope.ts';
import { SealedFields } from '../src/core/accounts/sealedFields.ts';
import { llmOnce } from '../src/core/models/calls/llmOnce.ts';

const folder = mkdtempSync(join(tmpdir(), 'quorvane-'));
const cloud = await startCloud({ folder: join(folder, 'cloud'), port: 0 });
after(async () => {
  runQuitCleanups();
  await cloud.close();
  rmSync(folder, { recursive: true, force: true });
});

const noKeychain = { available: () => false, seal: () => Buffer.from(''), unseal: () => '' };

/** All that runs in the application, without its windows. */
async function startRuntimes() {
  process.env.QUORVANE_CLOUD_URL = cloud.url;
  process.env.QUORVANE_USER_DATA_DIR = join(folder, 'data');
  process.env.HOME = folder;
  layOutAgent();
  const log = silentLog;
  const system = { fetch, languages: () => ['en-US'], badge: () => {} };
  const host = { system, on: () => {} };
  const desktop = { installation: findInstallation('Quorvane'), host, log } as unknown as Desktop;
  const mainWindow = { current: () => undefined };
  const scope = new AccountScope(desktop.installation.userDataDir);
  const sealedFields = new SealedFields({ folder: scope.deviceRoot(), secrets: noKeychain, log });
  const settings = openSettings(desktop, scope, sealedFields);
  const channel = { apiKey: cloud.apiKey, baseUrl: `${cloud.url}/relay/v1`, model: 'quorvane-pro' };
  Object.assign(settings.appConfig, {
    brain: { profiles: { default: { provider: 'quorvane', ...channel } } },
    workerApiKeys: { deepseek: channel.apiKey },
    workerBaseUrls: { deepseek: channel.baseUrl },
  });
  const account = openAccount({ desktop, mainWindow, scope, settings, sealedFields });
  return initRuntimes({ desktop, mainWindow, scope, settings, account, handlers: { handle: () => () => {} } });
}

test('a question to a model is answered on each of its three ways', async () => {
  const { accountModels, modelCalls, yelvoApiBridge } = await startRuntimes();
  await accountModels.applyModelRuntimeChange('test');
  assert.ok(await yelvoApiBridge.waitReady());
  for (const [way, request] of Object.entries({
    'the runtime service': { via: 'agent-api' },
    'the provider itself': { plainCompletion: true, provider: 'deepseek', model: 'deepseek-chat' },
    'an agent': {},
  } as const)) {
    await fetch(`${cloud.url}/_cloud/replies`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ replies: [{ text: `Through ${way}.` }] }),
    });
    assert.equal(await llmOnce(modelCalls, { purpose: 'test', prompt: 'Which way?', ...request }), `Through ${way}.`);
  }
});
