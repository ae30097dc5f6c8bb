import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { sendJson, startLoopbackServer } from '../../base/loopbackServer.ts';
import type { Loose } from '../../base/loose.ts';
import { openRegistry } from '../../bridge/testing/askAsPage.ts';
import type { AppConfig } from '../../core/accounts/appConfig.ts';
import { readAgentEnv } from '../../core/models/agentHome/envFile.ts';
import { saveCustomLlm } from '../../core/models/settings/customChannels.ts';
import { modelNeeds } from '../../core/models/settings/testing/modelPage.ts';
import { readCredentials, writeCredentials } from '../../core/runtime/credentialsFile.ts';
import { CommandDoor } from './commandDoor.ts';
import { registerCredentials } from './credentials.ts';
import type { PlatformGateway } from './platformGateway.ts';
import { registerPlatforms } from './platforms.ts';
import { registerWhatsapp, WhatsappPairing } from './whatsapp.ts';

const workingGateway: Partial<PlatformGateway> = {
  getStatus: () => 'ready',
  unbindPlatform: async (platform) => ({ ok: platform === 'telegram', restarted: true }),
  reloadOrRestartPlatform: async () => ({ via: 'control', state: 'connected' }),
  waitForPlatformConnection: async () => ({ via: 'restart' }),
};

/** A service that answers this, and a gateway that notes what it is told. */
async function open(context: TestContext, answers: Loose, gateway?: Partial<PlatformGateway>) {
  const home = mkdtempSync(join(tmpdir(), 'platforms-'));
  const heard: string[] = [];
  const service = await startLoopbackServer({
    answer: async ({ method, url = '' }, response) => {
      heard.push(`${method} ${url}`);
      const answer = answers[url.split('?')[0] ?? ''];
      sendJson(response, answer ? 200 : 404, answer ?? { detail: 'Not Found' });
    },
    isAuthorized: () => true,
  });
  context.after(() => service.stop());
  const noted: PlatformGateway | undefined =
    gateway &&
    new Proxy({ ...workingGateway, ...gateway } as PlatformGateway, {
      get:
        (target, name: keyof PlatformGateway) =>
        (...args: unknown[]) => {
          if (name !== 'getStatus') heard.push([name, ...args.filter((arg) => typeof arg === 'string')].join(' '));
          return (target[name] as ((...args: unknown[]) => unknown) | undefined)?.(...args);
        },
    });
  const base = {
    ...{ agentHome: () => home, isSignedIn: () => true, log: silentLog },
    scope: { accountPath: (...parts: readonly string[]) => join(home, ...parts) },
    quorvaneGatewayProc: noted,
    yelvoApiProc: {
      getStatus: () => 'ready' as const,
      getBaseUrl: () => `http://127.0.0.1:${service.port}`,
      getBearerToken: () => service.token,
      restart: async () => void heard.push('service restarts'),
    },
  };
  const needs = { ...base, door: new CommandDoor(base) };
  const { appConfig, needs: mainModel } = modelNeeds({
    brain: { profiles: { default: { provider: 'deepseek', model: 'm', apiKey: 'sk-deepseek' } } },
    workerApiKeys: { deepseek: 'sk-deepseek' },
  });
  const { registry, ask } = openRegistry();
  registerPlatforms(registry, needs);
  registerWhatsapp(registry, needs);
  registerCredentials(registry, { ...needs, mainModel });
  return { appConfig, ask, heard, home, mainModel, needs };
}

const wecom = '/v1/platform/wecom/configure';
const bot = { botId: 'bot', secret: 's', selfUserId: ' ann ' };

test('a WeCom account is saved, then service and gateway take it', async (context) => {
  const { ask, heard, home } = await open(context, { [wecom]: { configured: true } }, {});
  assert.equal((await ask('YELVO_API_WECOM_CONFIGURE', bot)).restartedAutomatically, true);
  assert.deepEqual(heard, [`POST ${wecom}`, 'service restarts', 'reloadOrRestartPlatform wecom']);
  assert.deepEqual(readAgentEnv(home), { QUORVANE_SOLO_WECOM_USER_ID: 'ann' });
});

for (const [what, answer, gateway, restarts] of [
  ['a trial changes nothing', { configured: true, dry_run: true }, {}, 0],
  ['without a gateway the account is saved all the same', { configured: true }, undefined, 1],
  [
    'a platform that stays down is told',
    { configured: true },
    { reloadOrRestartPlatform: async () => ({ via: 'none' }) },
    1,
  ],
] as const satisfies readonly (readonly [string, Loose, Partial<PlatformGateway> | undefined, number])[]) {
  test(what, async (context) => {
    const { ask, heard } = await open(context, { [wecom]: answer }, gateway);
    assert.equal((await ask('YELVO_API_WECOM_CONFIGURE', bot)).restartedAutomatically, false);
    assert.equal(heard.filter((one) => one === 'service restarts').length, restarts);
  });
}

test('a confirmed sign-in takes effect once, however often it is asked about', async (context) => {
  const status: Loose = { state: 'waiting' };
  const answers = { '/v1/platform/qqbot/qr_login/status': status };
  const { ask, heard } = await open(context, answers, {});
  const look = () => ask('YELVO_API_QQBOT_QR_STATUS', { sessionId: 'a b' });
  assert.deepEqual(await look(), { state: 'waiting' });
  Object.assign(status, { state: 'confirmed' });
  const seen = await Promise.all([look(), look()]);
  seen.push(await look());
  assert.ok(seen.every(({ restartedAutomatically }) => restartedAutomatically));
  assert.equal(heard.filter((one) => one === 'service restarts').length, 1);
});

test('an account that is unbound leaves the credentials, others stay', async (context) => {
  const { ask, needs } = await open(context, {}, {});
  for (const platform of ['telegram', 'slack']) writeCredentials(needs.scope, platform, { TOKEN: platform });
  assert.equal((await ask('YELVO_API_PLATFORM_UNBIND', { platform: ' telegram ' })).message, '已解绑');
  assert.equal((await ask('YELVO_API_PLATFORM_UNBIND', { platform: 'slack' })).ok, false);
  assert.equal((await ask('YELVO_API_PLATFORM_UNBIND', { platform: ' ' })).message, '缺 platform');
  assert.deepEqual(
    ['telegram', 'slack'].map((platform) => readCredentials(needs.scope, platform)),
    [{}, { TOKEN: 'slack' }],
  );
});

for (const [what, gateway, expected] of [
  ['no gateway', undefined, /网关未托管/],
  ['a gateway that stays down', { restart: () => Promise.reject(new Error('no')) }, /重启失败/],
  ['a phone that is not connected', { waitForPlatformConnection: async () => ({ via: 'none' }) }, /尚未连接/],
  ['everything in place', {}, /已启用,网关已重启/],
] as const satisfies readonly (readonly [string, Partial<PlatformGateway> | undefined, RegExp])[]) {
  test(`a WhatsApp pairing ends with ${what}`, async (context) => {
    const { ask } = await open(context, {}, gateway);
    const { message, ok } = await ask('YELVO_API_WHATSAPP_PAIR_FINISH');
    assert.match(message, expected);
    assert.equal(ok, what === 'everything in place');
  });
}

test('pairings that wait for a phone are given up first, and a session goes only after its adapter', async (context) => {
  const { heard, needs } = await open(context, {}, {});
  const pairing = new WhatsappPairing(needs);
  pairing.livePairSessions.add('p1');
  await Promise.all([pairing.finish(), pairing.finish()]);
  const steps = ['ensureEnvVar WHATSAPP_ENABLED true', 'restart', 'waitForPlatformConnection whatsapp'];
  assert.deepEqual(heard, ['POST /v1/platform/whatsapp/pair/p1/cancel', ...steps, ...steps]);
  heard.length = 0;
  const gateway = needs.quorvaneGatewayProc ?? assert.fail();
  await pairing.applyWhatsappEnabled(gateway, false, { clearSession: true });
  assert.deepEqual(heard, ['ensureEnvVar WHATSAPP_ENABLED false', 'restart', 'clearWhatsappSession']);
});

test('keys and models set through the service reach the application’s settings, each with its own provider', async (context) => {
  const credentials = '/v1/models/providers/openai/credentials';
  const answers: Loose = { [credentials]: { id: 'openai', api_key_set: true }, '/v1/models/active': { name: 'gpt' } };
  const { appConfig, ask } = await open(context, answers);
  const set = { provider: 'OpenAI', apiKey: 'sk-openai' };
  assert.equal((await ask('YELVO_API_MODEL_CREDENTIALS_SET', set)).apiKeySet, true);
  assert.deepEqual(appConfig.workerApiKeys, { deepseek: 'sk-deepseek', openai: 'sk-openai' });
  await ask('YELVO_API_MODEL_ACTIVE_SET', { name: 'gpt-6.2-sol', provider: 'openai' });
  const { apiKey, model } = appConfig.brain?.profiles?.default ?? {};
  assert.deepEqual([apiKey, model], ['sk-openai', 'gpt-6.2-sol']);

  const elsewhere = { provider: 'openai', baseUrl: 'https://elsewhere.example/v1' };
  await assert.rejects(ask('YELVO_API_MODEL_CREDENTIALS_SET', elsewhere), { code: 'ENTRY_UNUSABLE' });
  await ask('YELVO_API_MODEL_CREDENTIALS_DELETE', { provider: 'openai' });
  assert.deepEqual(appConfig.workerApiKeys, { deepseek: 'sk-deepseek' });
  await assert.rejects(ask('YELVO_API_MODEL_CREDENTIALS_SET', { provider: 'xai', apiKey: 'x' }));
  assert.deepEqual(appConfig.workerApiKeys, { deepseek: 'sk-deepseek' });
});

test('the user’s own channel in use takes its new key at once', async (context) => {
  const { appConfig, ask, mainModel } = await open(context, {});
  const [provider, own] = ['custom:0123abcd', { baseUrl: 'http://127.0.0.1:1/v1', model: 'm' }];
  await assert.rejects(ask('YELVO_API_MODEL_CREDENTIALS_SET', { provider, apiKey: 'k' }), { code: 'CHANNEL_UNKNOWN' });
  await saveCustomLlm(mainModel, { id: provider, name: 'Office', apiKey: 'first', ...own, setDefault: true });
  await ask('YELVO_API_MODEL_CREDENTIALS_SET', { provider, apiKey: 'second' });
  assert.equal(appConfig.brain?.profiles?.default?.apiKey, 'second');
});

test('what the company forbids doesn’t reach the service either', async (context) => {
  const { ask, heard, mainModel } = await open(context, {});
  const assertChangeAllowed = ({ workerBaseUrls }: AppConfig) => assert.equal(workerBaseUrls?.openai, undefined);
  Object.assign(mainModel, { assertChangeAllowed });
  const own = { provider: 'openai', apiKey: 'sk', baseUrl: 'https://elsewhere.example/v1' };
  await assert.rejects(ask('YELVO_API_MODEL_CREDENTIALS_SET', own));
  assert.deepEqual(heard, []);
});
