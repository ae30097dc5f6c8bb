import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startCloud } from '../cloud/server.ts';
import type { Desktop } from '../src/app/desktop.ts';
import { findInstallation } from '../src/app/installation.ts';
import { BackgroundWork } from '../src/app/mainWindow/backgroundWork.ts';
import { initRuntimes } from '../src/app/runtimes/initRuntimes.ts';
import { openAccount } from '../src/app/steps/openAccount.ts';
import { openSettings } from '../src/app/steps/openSettings.ts';
import { silentLog } from '../src/base/log/log.ts';
import { list, record } from '../src/base/loose.ts';
import { runQuitCleanups } from '../src/base/quitCleanups.ts';
import { AccountScope } from '../src/core/accounts/accountScope.ts';
import { SealedFields } from '../src/core/accounts/sealedFields.ts';
import { ResidencyPolicies } from '../src/core/company-data/residency.ts';
import { llmOnce } from '../src/core/models/calls/llmOnce.ts';
import { CloudControl } from './cloudControl.ts';
import { PATIENCE_MS } from './until.ts';

const folder = mkdtempSync(join(tmpdir(), 'quorvane-'));
const cloud = await startCloud({ folder: join(folder, 'cloud'), port: 0, control: true });
after(async () => {
  runQuitCleanups();
  await cloud.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

const noKeychain = { available: () => false, seal: () => Buffer.from(''), unseal: () => '' };

/** All that runs in the application, without its windows. */
async function startRuntimes() {
  process.env.QUORVANE_CLOUD_URL = cloud.url;
  process.env.QUORVANE_USER_DATA_DIR = join(folder, 'data');
  process.env.HOME = folder;
  const log = silentLog;
  const system = { fetch, languages: () => ['en-US'], badge: () => {} };
  const host = { system, on: () => {} };
  const desktop = { installation: findInstallation('Quorvane'), host, log } as unknown as Desktop;
  const mainWindow = { current: () => undefined, navigate: async () => {} };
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
  return initRuntimes({
    agentLanguage: { follow() {} },
    desktop,
    mainWindow,
    backgroundWork: new BackgroundWork({ log }),
    scope,
    sealedFields,
    residency: new ResidencyPolicies(scope),
    settings,
    account,
    handlers: { handle: () => () => {}, handleGated: () => () => {} },
  });
}

/** What reached the model last. */
async function lastCall() {
  const requests = list(await (await fetch(`${cloud.url}/_cloud/requests`)).json()).map(record);
  const { model, stream, tools } = requests.map(({ body }) => record(body)).findLast(({ messages }) => messages) ?? {};
  return { model, stream, hasTools: tools !== undefined };
}

test('a question to a model is answered on each of its three ways', async () => {
  const { accountModels, modelCalls, yelvoApiBridge, yelvoApiProc } = await startRuntimes();
  // It would wait until somebody signs in.
  void yelvoApiProc?.start();
  await accountModels.applyModelRuntimeChange('test');
  assert.ok(await yelvoApiBridge.waitReady(PATIENCE_MS));
  const deepseek = { plainCompletion: true, provider: 'deepseek', model: 'deepseek-chat' };
  for (const [way, request, call] of [
    ['the runtime service', { via: 'agent-api' }, { model: 'quorvane-pro', stream: true, hasTools: false }],
    ['the provider itself', deepseek, { model: 'deepseek-chat', stream: false, hasTools: false }],
    ['an agent', {}, { model: 'quorvane-pro', stream: true, hasTools: true }],
  ] as const) {
    await new CloudControl(cloud.url).prepare({ text: `Through ${way}.` });
    assert.equal(await llmOnce(modelCalls, { purpose: 'test', prompt: 'Which way?', ...request }), `Through ${way}.`);
    assert.deepEqual(await lastCall(), call);
  }
});
