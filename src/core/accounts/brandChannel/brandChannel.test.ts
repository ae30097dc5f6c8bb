/*
 * Runs a brand channel against a local cloud server, with a clock set by hand and chosen replies
 * put in the server's mouth. One server serves the whole run, while the device, its signed-in
 * account, the clock and the channel are new before each test. Tests queue replies for a path with
 * play, connect, and compare the status, the sentence for people and the config. Once the queued
 * replies are spent the server answers as usual, so a test should use up what it queues.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { type Cloud, startCloud } from '../../../../cloud/server.ts';
import { brandChannelErrorKind } from '../../../bridge/brandChannelErrors.ts';
import type { AppConfig } from '../appConfig.ts';
import { type Device, newDevice, play, requestsTo } from '../service/testing/newDevice.ts';
import { type BrandChannel, openBrandChannel } from './brandChannel.ts';

/**
 * Connecting asks here first and goes on to the key check only when a chat model was found, so the
 * path of a queued reply decides which step fails.
 */
const MODELS = '/brands/harbour/models';
const KEY_CHECK = '/harbour/v1/models';
const MINUTE_MS = 60_000;

let cloud: Cloud;
let device: Device;
let clock = 0;
let channel: BrandChannel;

const emptyBrain = { provider: '', model: '', baseUrl: '', apiKey: '', apiKeyRef: '', fallbackChain: [] };
/**
 * Only the channel is new: the device's client and its session stay, so a second call within a
 * test acts like a restart. The clock is read at each use, so moving it also reaches a channel
 * that is already open.
 */
const channelAt = (apiPrefix: string) =>
  openBrandChannel(
    { productName: 'Harbour', channel: { id: 'harbour', displayName: '', apiPrefix, defaultModel: 'quorvane-pro' } },
    device.client,
    () => clock,
  );
const connect = () => channel.connectBrandChannel({});

before(async () => {
  cloud = await startCloud({ folder: mkdtempSync(join(tmpdir(), 'cloud-')), port: 0, control: true });
});
beforeEach(async () => {
  device = newDevice(cloud.url);
  await device.signIn('ann');
  clock = 10 * MINUTE_MS;
  channel = channelAt('/brands/harbour');
});
after(() => cloud.close());

test("whoever is signed in talks with the brand's models, whatever was set before", async () => {
  const { reason, model, baseUrl } = await connect();
  assert.deepEqual([reason, model, baseUrl], ['ok', 'quorvane-pro', `${cloud.url}/relay/brands/harbour/v1`]);
  assert.equal((await channel.testBrandChannel()).ok, true);
  assert.equal(channel.setBrandChannelModel('quorvane-pictures'), undefined, 'it can not chat');
  assert.equal(channel.setBrandChannelModel('quorvane-lite')?.model, 'quorvane-lite');

  const apiKey = device.client.readSession()?.defaultApiKey;
  const appConfig: AppConfig = {
    brain: {
      profiles: { default: { provider: 'custom', baseUrl: 'https://own.example', temperature: 0.2, fallback: ['x'] } },
      roleOverrides: { writer: 'fast' },
    },
    workerApiKeys: { openai: 'sk-own' },
  };
  // Changes the object in place. The fallback and the role overrides have to go, as they could
  // lead to models outside the channel, while the temperature and the other worker key stay.
  channel.applyBrandChannelToConfig(appConfig);
  assert.deepEqual(appConfig, {
    brain: {
      profiles: { default: { temperature: 0.2, provider: 'quorvane', model: 'quorvane-lite', baseUrl, apiKey } },
      roleOverrides: {},
    },
    workerApiKeys: { openai: 'sk-own', quorvane: apiKey },
  });
  assert.equal(channel.savedBrandChannelModel(appConfig), 'quorvane-lite');
  // Replacing address, model and key isn't enough: a fallback or an own authorization header would
  // still lead past the channel.
  const elsewhere = { fallbackChain: ['x'], extraHeaders: { authorization: 'sk-own' } };
  const own = { ...emptyBrain, provider: 'openai', model: 'gpt', apiKey: 'sk-own', ...elsewhere };
  const locked = channel.lockBrainToBrandChannel(own);
  assert.deepEqual([locked.baseUrl, locked.model, locked.apiKey], [baseUrl, 'quorvane-lite', apiKey]);
  assert.deepEqual([locked.fallbackChain, locked.extraHeaders], [[], undefined]);

  channel.forgetAccount();
  assert.equal(channel.lockBrainToBrandChannel(own).apiKey, '');
  assert.match(String(channel.problem()), /尚未连接/);
  // A start without a network keeps what was chosen.
  channel = channelAt('/brands/harbour');
  channel.applyBrandChannelToConfig(appConfig);
  assert.equal(channel.savedBrandChannelModel(appConfig), 'quorvane-lite');
});

const refusal = (status: number, code = '', message = '') => ({ status, reply: { code, message } });
// The fourth case is a 401 that must not count as a stale key: a retry with a fresh key would meet
// the usual answer and report ok. In the fifth, "per_request" isn't "per_token", so no model can
// chat and the key is never checked.
for (const [what, path, reply, sentence] of [
  ['an ended contract', KEY_CHECK, refusal(403, 'CONTRACT_ENDED'), '账号暂不可用，请联系客服'],
  ['an empty balance', KEY_CHECK, refusal(402, 'BILLING_INSUFFICIENT_BALANCE'), 'Orvel不足，请先充值'],
  ['a service that is out of order', KEY_CHECK, refusal(503), 'Harbour暂时不可用，请稍后再试。'],
  ['a service that takes no keys yet', KEY_CHECK, refusal(401, '', 'Use Bearer qv-…'), '服务端尚未支持账号密钥'],
  ['no model for chats', MODELS, { reply: [{ modelName: 'a', quotaType: 'per_request' }] }, '通道暂无可用对话模型'],
  ['a service elsewhere', MODELS, refusal(302), '网络异常，暂时连不上通道，请稍后重试'],
] as const) {
  test(`people read why nobody can chat: ${what}`, async () => {
    await play(cloud.url, path, reply);
    const { reason, detail, ready } = await connect();
    assert.deepEqual([reason, detail, ready], ['pending', sentence, false]);
    assert.equal(channel.problem(), `Harbour待开通（${sentence}），暂时无法对话。`);
    assert.equal((await connect()).reason, 'ok', 'it is over');
  });
}

test('a wrong address and a missing one are told apart', async () => {
  channel = channelAt('/nowhere');
  assert.equal((await connect()).detail, '通道接口尚未上线');
  // Without an address, connecting returns before it sends any request.
  channel = channelAt('');
  assert.equal((await connect()).reason, 'not_configured');
  assert.match(String(channel.problem()), /^Harbour待开通，/);
});

// One refusal makes keyThatWorks call itself with a fresh key, which passes. Two refusals also use
// up that second try, and the error gets out. With refreshKey the first key is fresh already, so a
// single refusal ends it.
test('a stale key is replaced once, on its own', async () => {
  const stale = refusal(401, 'invalid_api_key', 'Incorrect API key provided');
  await play(cloud.url, KEY_CHECK, stale);
  assert.equal((await connect()).reason, 'ok');
  await play(cloud.url, KEY_CHECK, stale, stale);
  assert.equal((await connect()).detail, '通道凭据失效，请点「重新连接」');
  await play(cloud.url, KEY_CHECK, stale);
  assert.equal((await channel.connectBrandChannel({ refreshKey: true })).reason, 'pending');
});

test('a lost connection comes back with the next message, a refused key at most every five minutes', async () => {
  let attempts = 0;
  channel.setBrandChannelReconnector(async () => {
    attempts++;
    await connect();
  });
  await play(cloud.url, MODELS, refusal(502));
  // Both turns find no connection and share one recovery, hence one attempt, which the 502 fails.
  // The next turn makes the second attempt and succeeds; the one after it finds the channel ready
  // and makes none.
  await Promise.all([channel.readyForTurn(), channel.readyForTurn()]);
  assert.deepEqual([attempts, channel.brandChannelStatus().ready], [1, false]);
  await channel.readyForTurn();
  await channel.readyForTurn();
  assert.deepEqual([attempts, channel.problem()], [2, undefined]);

  // Minutes passed, then attempts in total. The first refusal reconnects at minute 10; at 14 only
  // four minutes have gone by, so nothing happens; at 15 the gap of five is reached and attempt 4
  // runs.
  for (const [passed, total] of [
    [0, 3],
    [4, 3],
    [1, 4],
  ] as const) {
    clock += passed * MINUTE_MS;
    assert.equal(channel.classifyBrandChannelError('HTTP 401')?.kind, 'reconnect');
    // The classification doesn't wait for the reconnection it starts, but that has already
    // registered itself as under way, so this call waits for it before the count is compared.
    await channel.readyForTurn();
    assert.equal(attempts, total);
  }
  assert.equal(channel.classifyBrandChannelError('The file does not exist'), undefined);
});

test('whoever signs out while it connects leaves no key behind', async () => {
  // The sign-out falls between request and reply, so the round trip is no longer current when the
  // attempt ends, and its key is dropped instead of stored.
  device.beforeNextReply(() => device.client.logout());
  assert.equal((await connect()).reason, 'not_logged_in');
  assert.equal(channel.lockBrainToBrandChannel(emptyBrain).apiKey, '');
  assert.equal((await connect()).reason, 'not_logged_in');
});

test('models that are gone give way to others, and the list outlasts an outage', async () => {
  await connect();
  // Names are trimmed and empty ones dropped, which leaves "new". A quotaType of null counts as
  // per token, so it can chat and takes the place of the chosen model, which is no longer listed.
  await play(cloud.url, MODELS, { reply: { items: [{ modelName: ' new ', quotaType: null }, { modelName: ' ' }] } });
  const { models } = await channel.listBrandChannelModels();
  assert.deepEqual([models.map(({ name }) => name), channel.brandChannelStatus().model], [['new'], 'new']);
  await play(cloud.url, MODELS, refusal(502));
  const { ok, models: kept, error } = await channel.listBrandChannelModels();
  assert.deepEqual([ok, kept, error], [false, models, 'Harbour暂时不可用，请稍后再试。']);
});

test('the channel keeps the balance and sells credits', async () => {
  const { credits } = channel;
  assert.deepEqual(await credits.getBillingSummary(), { balance: '100', quota: '10000000', bonusQuota: '1000000' });
  const row = { externalOrderId: 'o', amount: { $numberDecimal: '2.5' }, quotaToCredit: 250_000, createdAt: 'then' };
  await play(cloud.url, '/harbour/orders', { reply: { items: [row, { ...row, type: 'debit' }, null], total: 1 } });
  // Page 0 and size 500 are out of range and go out as page 1 and size 50. Of the three rows, the
  // debit and the null are left out.
  const [order, ...others] = (await credits.listTopups(0, 500))?.items ?? [];
  assert.deepEqual([order?.amount, order?.coins, order?.status, others], [2.5, 250, 'pending', []]);
  assert.match(String((await requestsTo(cloud.url, '/harbour/orders'))[0]?.path), /page=1&size=50&withGifts=1$/);
  await assert.rejects(credits.createTopup({ method: 'x', amount: 1 }), { code: 'PAY_METHOD_DISABLED' });
});

// The status alone doesn't decide: two of these carry HTTP 401, yet the text makes one "pending"
// and the other "reconnect". A bare 402 in a sentence means nothing.
for (const [failure, kind] of [
  ['充值Orvel不足', 'recharge'],
  ['HTTP 402 Payment Required', 'recharge'],
  ['insufficient_quota', 'recharge'],
  ['BILLING_TOKEN_EXPIRED', 'recharge'],
  ['HTTP 401: use Bearer qv-1', 'pending'],
  ['model_not_priced', 'model'],
  ['HTTP 401 upstream_error', 'reconnect'],
  ['上游暂不可用', 'unavailable'],
  ['at most 402 files', undefined],
  ['', undefined],
] as const) {
  test(`"${failure}" is about ${kind ?? 'something else'}`, () => assert.equal(brandChannelErrorKind(failure), kind));
}
