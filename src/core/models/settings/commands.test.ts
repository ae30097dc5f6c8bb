/*
 * Drives the commands of the model settings page as the page itself would, by asking and then
 * looking at what changed. Each test opens a page of its own, whose configuration, agent folder
 * and list of told programs show the effects of a command. Providers are played by a local cloud
 * server or by small HTTP servers that give fixed answers. Much of it guards one rule: a key goes
 * to the server it was saved for, and a refused or failed change leaves everything as it was.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startCloud } from '../../../../cloud/server.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { readAgentEnv } from '../agentHome/envFile.ts';
import { upsertQuorvaneConfigModelDict } from '../agentHome/modelBlock.ts';
import { DASHSCOPE_CODING_PLAN_BASE_URL, DASHSCOPE_DEFAULT_BASE_URL } from '../catalog/addresses.ts';
import { ModelRegistry } from '../catalog/registry.ts';
import { folder, openModelPage } from './testing/modelPage.ts';

/**
 * Port 0 lets the system pick a free one, so the address must be read from cloud.url.
 */
const cloud = await startCloud({ folder: join(folder, 'cloud'), port: 0 });
after(() => cloud.close());

test('a person enters an endpoint of their own, tests it, saves it and makes it the default', async () => {
  const { ask, agentHome, appConfig, told } = openModelPage();
  const baseUrl = `${cloud.url}/relay/v1`;
  const entered = { provider: 'custom', apiKey: cloud.apiKey, baseUrl };
  assert.equal((await ask('MODELS_TEST_PROVIDER', { ...entered, model: 'quorvane-pro' })).ok, true);
  // Testing an endpoint saves nothing, so the page isn't ready yet.
  assert.equal((await ask('MODELS_GET_PROVIDER_CONFIG')).summary.ready, false);

  await ask('MODELS_SAVE_PROVIDER_CONFIG', entered);
  await ask('MODELS_SET_DEFAULT', { provider: 'custom', model: 'quorvane-pro' });
  // The request for the default names no key or address: both come from what was saved just
  // before.
  assert.deepEqual(appConfig.brain?.profiles?.default, { ...entered, model: 'quorvane-pro', modelChosenByUser: true });
  assert.equal(readAgentEnv(agentHome).CUSTOM_API_KEY, cloud.apiKey);
  // The order counts: the key is handed on first, then the runtime hears of the save, then of the
  // new default.
  assert.deepEqual(told, [
    entered,
    ['save-provider-config', { force: true, syncInboundConfig: false, restartImGateway: false }],
    ['set-default-model', { force: true }],
  ]);
  const { providers, summary } = await ask('MODELS_GET_PROVIDER_CONFIG');
  assert.deepEqual([summary.ready, summary.activeProvider, summary.activeModel], [true, 'custom', 'quorvane-pro']);
  assert.equal(providers.custom?.apiKeyMasked, `••••${cloud.apiKey.slice(-4)}`);
  // The mask alone doesn't prove it: the key could still stand in another field of the answer.
  assert.equal(JSON.stringify(providers).includes(cloud.apiKey), false);
  // With nothing but the provider, the test falls back on the saved key, address and model.
  assert.equal((await ask('MODELS_TEST_PROVIDER', { provider: 'custom' })).ok, true);
});

test("a new key stays with the user's own address, and no key follows to another provider", async () => {
  const profile = { provider: 'openai', model: 'gpt-5', apiKey: 'sk-old', baseUrl: 'https://proxy.example/v1' };
  const { ask, appConfig, told } = openModelPage({ brain: { profiles: { default: profile } } });
  // The request leaves out the address, which means keep it; an empty one would take it back. The
  // space and the line break around the key are trimmed.
  await ask('MODELS_SAVE_PROVIDER_CONFIG', { provider: 'openai', apiKey: ' sk-new\n' });
  assert.deepEqual(appConfig.brain?.profiles?.default, { ...profile, apiKey: 'sk-new' });
  assert.deepEqual(told[0], { provider: 'openai', apiKey: 'sk-new', baseUrl: profile.baseUrl });

  // The model loses its provider prefix, and auto marks it as not chosen by the user. The key is
  // empty since none was saved for deepseek: the old provider's key must not move along.
  await ask('MODELS_SET_DEFAULT', { provider: 'deepseek', model: 'deepseek/deepseek-chat', auto: true });
  assert.deepEqual(appConfig.brain?.profiles?.default, {
    provider: 'deepseek',
    model: 'deepseek-chat',
    apiKey: '',
    baseUrl: 'https://api.deepseek.com/v1',
    modelChosenByUser: false,
  });
  // The default profile was overwritten in between, so key and proxy address must have been kept
  // outside it to return here.
  await ask('MODELS_SET_DEFAULT', { provider: 'openai', model: 'gpt-5' });
  assert.deepEqual(appConfig.brain?.profiles?.default, { ...profile, apiKey: 'sk-new', modelChosenByUser: true });
});

test('the address that a person enters holds, unless the key belongs to another one', async () => {
  const { ask, appConfig } = openModelPage();
  // All calls share one page, so each starts from what the one before saved. Without a key only
  // the default is set.
  const addressAfter = async (provider: string, apiKey: string, baseUrl: string) => {
    if (apiKey) await ask('MODELS_SAVE_PROVIDER_CONFIG', { provider, apiKey, baseUrl });
    await ask('MODELS_SET_DEFAULT', { provider, model: 'm', baseUrl });
    return appConfig.brain?.profiles?.default?.baseUrl;
  };
  assert.equal(await addressAfter('custom', 'sk', 'https://old.example/v1'), 'https://old.example/v1');
  assert.equal(await addressAfter('qianwen', 'sk-plain', DASHSCOPE_DEFAULT_BASE_URL), DASHSCOPE_DEFAULT_BASE_URL);
  // The prefix sk-sp- marks a key of the coding plan, which has its own address: it wins over the
  // one entered. The plain key above leaves the entered address alone.
  assert.equal(await addressAfter('qianwen', 'sk-sp-1', DASHSCOPE_DEFAULT_BASE_URL), DASHSCOPE_CODING_PLAN_BASE_URL);
  assert.equal(await addressAfter('deepseek', 'sk', 'https://proxy.example'), 'https://proxy.example');
  // A blank address counts as none, so the public one is back and the saved proxy is removed.
  assert.equal(await addressAfter('deepseek', 'sk-new', ' '), 'https://api.deepseek.com/v1');
  assert.deepEqual(appConfig.workerBaseUrls?.deepseek, undefined);
});

test('a stored key goes to no other server than its own', async () => {
  const { ask, appConfig } = openModelPage();
  const ofOwn = { provider: 'custom', model: 'm', baseUrl: 'http://localhost:11434/v1' };
  await ask('MODELS_SAVE_PROVIDER_CONFIG', { ...ofOwn, apiKey: 'sk-own' });
  // Another path on the same host and port is still the same server, so the key may go along.
  await ask('MODELS_SET_DEFAULT', { ...ofOwn, baseUrl: 'http://localhost:11434/v2' });
  const elsewhere = { ...ofOwn, baseUrl: `${cloud.url}/relay/v1` };
  const { ok, message } = await ask('MODELS_TEST_PROVIDER', elsewhere);
  // A failed test answers with a message instead of rejecting. It names the server that the key
  // belongs to, and userFacingError passes it on unchanged.
  assert.deepEqual([ok, message.includes('localhost'), userFacingError(message)], [false, true, message]);
  await assert.rejects(ask('MODELS_SET_DEFAULT', elsewhere), { code: 'KEY_OF_ANOTHER_SERVER' });
  // The refused choice left the address of the last accepted one.
  assert.equal(appConfig.brain?.profiles?.default?.baseUrl, 'http://localhost:11434/v2');

  // The way out: saving the new address with an empty key drops the old key, and then the address
  // can be chosen.
  await ask('MODELS_SAVE_PROVIDER_CONFIG', { ...elsewhere, apiKey: '' });
  await ask('MODELS_SET_DEFAULT', elsewhere);
  const { baseUrl, apiKey } = appConfig.brain?.profiles?.default ?? {};
  assert.deepEqual([baseUrl, apiKey], [elsewhere.baseUrl, '']);
});

test("a key of DashScope's coding plan goes to no other server either", async () => {
  const { ask } = openModelPage();
  // Saved without an address: the key's prefix alone ties it to its server.
  await ask('MODELS_SAVE_PROVIDER_CONFIG', { provider: 'qianwen', apiKey: 'sk-sp-1' });
  const elsewhere = { provider: 'qianwen', model: 'm', baseUrl: `${cloud.url}/relay/v1` };
  assert.match((await ask('MODELS_TEST_PROVIDER', elsewhere)).message, /dashscope/);
  await assert.rejects(ask('MODELS_SET_DEFAULT', elsewhere), { code: 'KEY_OF_ANOTHER_SERVER' });
});

// Run for both since they take different paths: for anthropic an address variable is written
// beside the key, for custom it isn't.
for (const provider of ['anthropic', 'custom']) {
  test(`once a person takes an address of ${provider} back, no program sends a new key there`, async () => {
    const { ask, agentHome } = openModelPage();
    const claudeHome = join(folder, '.claude');
    // The settings for that program are written only where its folder exists, so it has to be
    // there before the first save.
    mkdirSync(claudeHome, { recursive: true });
    await ask('MODELS_SAVE_PROVIDER_CONFIG', { provider, apiKey: 'sk-old', baseUrl: 'https://relay.example' });
    await ask('MODELS_SAVE_PROVIDER_CONFIG', { provider, apiKey: 'sk-new', baseUrl: '' });
    const files = [join(claudeHome, 'settings.json'), join(agentHome, 'config.yaml')];
    // Reading fails if either file is missing, so this also shows that both were written.
    assert.doesNotMatch(files.map((file) => readFileSync(file, 'utf8')).join(), /relay\.example/);
    // The folder is shared by the tests of this file: left in place, it would make later saves
    // write there too.
    rmSync(claudeHome, { recursive: true });
  });
}

test('a cleared key is gone from the settings and from all files of the agent', async () => {
  const { ask, agentHome, appConfig, told } = openModelPage();
  const baseUrl = 'https://own.example/v1';
  await ask('MODELS_SAVE_PROVIDER_CONFIG', { provider: 'custom', apiKey: 'sk-secret', baseUrl });
  await ask('MODELS_SET_DEFAULT', { provider: 'custom', model: 'm' });
  const block = { defaultName: 'm', provider: 'custom', baseUrl, apiKey: 'sk-secret' };
  // Puts the key into the agent's config.yaml as well, so that clearing has more than one place to
  // reach.
  upsertQuorvaneConfigModelDict(agentHome, block);
  // Forgets what the preparation told, so that the count at the end covers the clearing alone.
  told.length = 0;

  // An empty key is a command to delete, while a missing one is refused as an invalid payload.
  assert.deepEqual(await ask('MODELS_SAVE_PROVIDER_CONFIG', { provider: 'custom', apiKey: '' }), { ok: true });
  const files = ['.env', 'config.yaml'].map((name) => readFileSync(join(agentHome, name), 'utf8')).join();
  assert.equal(`${JSON.stringify(appConfig)}${files}`.includes('sk-secret'), false);
  // Empty ones would stand for keys that couldn't be read.
  assert.deepEqual([appConfig.workerApiKeys, 'apiKey' in (appConfig.brain?.profiles?.default ?? {})], [{}, false]);
  // One entry, where saving a key in the first test left two.
  assert.equal(told.length, 1);
});

test('the page never calls a provider ready that has no key, whatever the agent still has', async () => {
  const { ask, agentHome } = openModelPage();
  const isReady = async () => (await ask('MODELS_GET_PROVIDER_CONFIG')).summary.ready;
  await ask('MODELS_SAVE_PROVIDER_CONFIG', { provider: 'deepseek', apiKey: 'sk-1' });
  await ask('MODELS_SET_DEFAULT', { provider: 'deepseek', model: 'deepseek-chat' });
  const baseUrl = 'https://api.deepseek.com/v1';
  // The agent's own file now holds a working key and address. Neither may make the page call
  // another provider ready.
  upsertQuorvaneConfigModelDict(agentHome, { defaultName: 'm', provider: 'custom', baseUrl, apiKey: 'sk-1' });
  assert.equal(await isReady(), true);
  await ask('MODELS_SET_DEFAULT', { provider: 'xai', model: 'grok-4' });
  // The default has no key of its own now, though the agent's file still has one.
  assert.equal(await isReady(), false);
  await ask('MODELS_SET_DEFAULT', { provider: 'deepseek', model: 'deepseek-chat' });
  await ask('MODELS_SAVE_PROVIDER_CONFIG', { provider: 'deepseek', apiKey: '' });
  // The same provider as at first, but its saved key is cleared.
  assert.equal(await isReady(), false);
});

test('a key that cannot be saved changes nothing, and the person hears of it', async () => {
  const appConfig = { workerApiKeys: { openai: 'sk-old' } };
  // Built here and handed in, so that the test can look at the registry's keys afterwards.
  const modelRegistry = new ModelRegistry(appConfig);
  const writeUserConfigOverrides = () => {
    throw new Error('disk full');
  };
  const { ask, told } = openModelPage(appConfig, { modelRegistry, writeUserConfigOverrides });
  await assert.rejects(ask('MODELS_SAVE_PROVIDER_CONFIG', { provider: 'openai', apiKey: 'sk-new' }), /disk full/);
  await assert.rejects(ask('MODELS_SET_DEFAULT', { provider: 'openai', model: 'gpt-5' }), /disk full/);
  // The configuration in memory must not run ahead of the file: after a failed write it still
  // holds the old key.
  assert.deepEqual(appConfig, { workerApiKeys: { openai: 'sk-old' } });
  assert.equal(modelRegistry.apiKeys.get('openai'), 'sk-old');
  // Programs are told only after the write has succeeded, so here they hear nothing.
  assert.deepEqual(told, []);
});

test('a change waits until the one before it has reached everything, also when that one failed', async () => {
  const steps: string[] = [];
  const { ask } = openModelPage(
    {},
    {
      applyModelRuntimeChange: async (reason) => {
        steps.push(`${reason} begins`);
        // Gives way to the event loop once, so a second change that didn't wait would begin
        // between these two steps.
        await new Promise(setImmediate);
        steps.push(`${reason} ends`);
        throw new Error('gateway');
      },
    },
  );
  // Both are asked before either is awaited; otherwise they would run one after the other anyway.
  const changes = [ask('MODELS_SET_DEFAULT', { provider: 'ollama', model: 'm' }), ask('MODELS_ALIGN_RUNTIME')];
  const outcomes = await Promise.allSettled(changes);
  // The second begins although the first has thrown: a failure is given to whoever asked and
  // doesn't block the queue.
  assert.deepEqual(steps, [
    'set-default-model begins',
    'set-default-model ends',
    'align-runtime begins',
    'align-runtime ends',
  ]);
  assert.deepEqual(
    outcomes.map(({ status }) => status),
    ['rejected', 'rejected'],
  );
});

/**
 * Only the lower-case id is managed, while the request says OpenAI: the refusal shows that case
 * doesn't matter.
 */
const managed = { isOAuthManaged: (id: string) => id === 'openai', isPolicyForced: () => true };
const offline = { isOfflineEdition: () => true };
// Each row gives the request, the replaced neighbours and the expected code. The first id contains
// a colon and a line break. The last row has an empty key, and its public address is refused all
// the same.
for (const [what, payload, neighbours, code] of [
  ['a provider id that is none', { provider: 'a:\nhooks', apiKey: 'k' }, {}, 'PROVIDER_UNKNOWN'],
  ['no key at all', { provider: 'openai' }, {}, 'INVALID_PAYLOAD'],
  [
    'a key for a gateway with sign-in',
    { provider: 'OpenAI', apiKey: 'k' },
    { gatewaySignIn: managed },
    'GATEWAY_OAUTH_MANAGED',
  ],
  ['a public provider offline', { provider: 'OpenAI', apiKey: 'k' }, offline, 'OFFLINE_PROVIDER'],
  ['a public address offline', { provider: 'lan', apiKey: '', baseUrl: 'http://8.8.8.8' }, offline, 'OFFLINE_ADDRESS'],
] as const) {
  test(`refuses ${what}`, async () => {
    const { ask, appConfig } = openModelPage({}, neighbours);
    await assert.rejects(ask('MODELS_SAVE_PROVIDER_CONFIG', payload), { code });
    // The refusal comes before any change: not even an empty section is left in the configuration.
    assert.deepEqual(appConfig, {});
  });
}

/**
 * Expected for 402, 403 and 429 alike, because the body's wording decides there.
 */
const EMPTY_ACCOUNT =
  '你自己配置的模型服务商账户余额不足或额度已用完。请到该服务商处充值，或到「设置 → AI 模型」更换模型或密钥。';
// The status alone isn't enough: 429 with an empty object is a rate limit, but with an exceeded
// quota it is an empty account, and a 400 that speaks of an invalid key counts as failed sign-in.
// A body may be an array, plain text or nothing. A key repeated in the answer is masked down to
// its last four characters.
for (const [status, body, message] of [
  [401, '{"error":{"message":"bad key sk-secret-1234"}}', '认证失败(401)：API Key 无效或无权限，bad key ••••1234'],
  [404, 'not here', '端点不存在(404)：接口地址或模型名可能不对'],
  [400, '[{"error":{"message":"API key not valid"}}]', '认证失败(400)：API Key 无效或无权限，API key not valid'],
  [402, '{"error":{"message":"Insufficient Balance"}}', EMPTY_ACCOUNT],
  [403, '{"error":{"message":"your account has an overdue balance"}}', EMPTY_ACCOUNT],
  [429, '{"error":{"message":"You exceeded your current quota"}}', EMPTY_ACCOUNT],
  [429, '{}', '被限流(429)：稍后再试或检查额度'],
  [503, '{"message":"asleep"}', '服务端错误(503)，asleep'],
  [418, '{"error":"teapot"}', '418：teapot'],
  [418, '', '验证失败(HTTP 418)：'],
  [200, '<html>', '这个地址有回应，但不是模型接口。请检查接口地址，它常以 /v1 结尾'],
] as const) {
  test(`a test answered ${status} ${body} fails with: ${message}`, async () => {
    // Answers the same to any path, so the address needs no /v1.
    const server = createServer((_, response) => response.writeHead(status).end(body));
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const { ask } = openModelPage();
    const request = { provider: 'custom', apiKey: 'sk-secret-1234', baseUrl, model: 'm' };
    assert.deepEqual(await ask('MODELS_TEST_PROVIDER', request), { ok: false, message });
    server.close();
  });
}

test('the models that an endpoint lists can be chosen from', async () => {
  // Two shapes of list: ids under data, where a repeated one counts once, and names under models,
  // which lose their models/ prefix. The third answer is no list at all.
  const answers: Record<string, string> = {
    '/v1/models': '{"object":"list","data":[{"id":"big"},{"id":"small"},{"id":"big"}]}',
    '/gemini/models': '{"models":[{"name":"models/flash"}]}',
    '/none/models': '<html>',
  };
  const asked: unknown[] = [];
  const server = createServer(({ url = '', headers }, response) => {
    // Notes the key that came with each request, to be compared at the end.
    asked.push(headers.authorization);
    response.end(answers[url]);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { ask } = openModelPage({ workerApiKeys: { custom: 'sk' }, workerBaseUrls: { custom: address } });
  // An empty key means the saved one. That is allowed here since every path lies on the saved
  // server.
  const listed = (path: string, apiKey = '') =>
    ask('MODELS_FETCH_REMOTE', { provider: 'custom', apiKey, baseUrl: address + path });
  assert.deepEqual(await listed('/v1'), ['big', 'small']);
  assert.deepEqual(await listed('/gemini', 'sk-new'), ['flash']);
  await assert.rejects(listed('/none'), { code: 'MODELS_NOT_LISTED' });
  const elsewhere = { provider: 'custom', apiKey: '', baseUrl: 'https://elsewhere.example' };
  // The saved key belongs to the local server, so another address gets no list.
  await assert.rejects(ask('MODELS_FETCH_REMOTE', elsewhere), { code: 'MODELS_NOT_LISTED' });
  // Saved key, entered key, saved key again: an entered key serves its own request and doesn't
  // replace the saved one.
  assert.deepEqual(asked, ['Bearer sk', 'Bearer sk-new', 'Bearer sk']);
  server.close();
});

test('a key follows no server that sends it elsewhere', async () => {
  const reached: unknown[] = [];
  const server = createServer(({ url = '' }, response) => {
    reached.push(url);
    // A 307 asks the client to repeat the request, body included, at the new place, which fetch
    // would do by default.
    response.writeHead(307, { location: '/elsewhere' }).end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { ask } = openModelPage();
  const request = { provider: 'custom', apiKey: 'sk', baseUrl, model: 'm' };
  assert.equal((await ask('MODELS_TEST_PROVIDER', request)).ok, false);
  await assert.rejects(ask('MODELS_FETCH_REMOTE', request), { code: 'MODELS_NOT_LISTED' });
  // One request for each command, and none for /elsewhere.
  assert.deepEqual(reached, ['/chat/completions', '/models']);
  server.close();
});

test('a copied key loses its invisible characters; one that no request can carry is refused by name', async () => {
  const { ask, appConfig } = openModelPage();
  const entered = { provider: 'custom', baseUrl: 'https://own.example/v1' };
  // Zero-width spaces and a byte-order mark, at the edges and inside: a plain trim would leave
  // those in the middle.
  await ask('MODELS_SAVE_PROVIDER_CONFIG', { ...entered, apiKey: '\u200Bsk-\u200Ba\uFEFF\n' });
  assert.equal(appConfig.workerApiKeys?.custom, 'sk-a');
  const quoted = { ...entered, apiKey: '“sk-b”' };
  // Curly quotes are visible, so they aren't dropped silently: the message names the field and the
  // character. A request header can't carry them.
  await assert.rejects(ask('MODELS_SAVE_PROVIDER_CONFIG', quoted), { message: /API Key.*“/ });
  assert.match((await ask('MODELS_TEST_PROVIDER', { ...quoted, model: 'm' })).message, /API Key.*“/);
  // The refused key didn't replace the earlier one.
  assert.equal(appConfig.workerApiKeys?.custom, 'sk-a');
});

test('an address is refused by the name of its field', async () => {
  const { ask, appConfig } = openModelPage();
  const chosen = { provider: 'custom', model: 'm' };
  // An empty address is no better than one without a scheme: a custom provider has no public
  // address to fall back on.
  for (const baseUrl of ['', 'llm.corp.example/v1']) {
    await assert.rejects(ask('MODELS_SET_DEFAULT', { ...chosen, baseUrl }), { message: /接口地址/ });
  }
  assert.deepEqual(appConfig, {});
});

// Each row lacks one thing that a test needs. The last one is complete, but relies on nothing
// listening at that port.
for (const [what, request] of [
  ['no address', { provider: 'custom', model: 'm' }],
  ['an address that is none', { provider: 'custom', model: 'm', baseUrl: 'file:///etc/passwd' }],
  ['no model', { provider: 'custom', baseUrl: 'http://127.0.0.1:9' }],
  ['nobody at the address', { provider: 'custom', baseUrl: 'http://127.0.0.1:54321', model: 'm' }],
] as const) {
  test(`a test with ${what} says so`, async () => {
    const { ok, message } = await openModelPage().ask('MODELS_TEST_PROVIDER', request);
    assert.equal(ok, false);
    // Asks for at least one Chinese character, not for a wording: a bare English system error
    // would fail here.
    assert.match(message, /\p{Script=Han}/u);
  });
}
