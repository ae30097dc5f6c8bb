import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { type Cloud, startCloud } from '../../../../cloud/server.ts';
import { billingErrorMessage } from './billingErrors.ts';
import { type Device, newDevice, play, requestsTo } from './testing/newDevice.ts';

let cloud: Cloud;
let client: Device['client'];
before(async () => {
  cloud = await startCloud({ folder: mkdtempSync(join(tmpdir(), 'cloud-')), port: 0, control: true });
});
beforeEach(async () => {
  const device = newDevice(cloud.url);
  await device.signIn('ann');
  client = device.client;
});
after(() => cloud.close());

const outage = { reply: {}, status: 502 };
const refusal = (code: string, message: string) => ({ reply: { code, message }, status: 400 });

for (const [what, reply, summary] of [
  ['texts', { quota: '120', bonusQuota: '30' }, { balance: '0', quota: '120', bonusQuota: '30' }],
  ['an unknown bonus', { balance: 1.2, quota: 120, bonusQuota: '' }, { balance: '1.2', quota: '120' }],
  ['a debt', { quota: '-1' }, null],
  ['a broken number', { quota: 12.5 }, null],
  ['nothing', {}, null],
] as const) {
  test(`the balance is read from ${what}`, async () => {
    await play(cloud.url, '/relay/api/auth/me', { reply });
    const found = await client.getBillingSummary();
    assert.deepEqual(found && JSON.parse(JSON.stringify(found)), summary);
  });
}

test('an outage leaves everything about money unknown, an expired sign-in is told', async () => {
  for (const path of ['/relay/api/auth/me', '/dashboard/me', '/api/topup', '/api/topup', '/topup/1']) {
    await play(cloud.url, path, outage);
  }
  const [summary, dashboard, order] = [
    client.getBillingSummary(),
    client.fetchUsageDashboard(),
    client.createTopup({}),
  ];
  assert.deepEqual(await Promise.all([summary, dashboard, order]), [null, null, null]);
  assert.deepEqual([await client.listTopups(), await client.pollTopup('1')], [null, null]);

  const { accessToken } = client.readSession() ?? {};
  const session = client.readSession();
  assert.ok(session && accessToken);
  client.writeSession({ ...session, accessToken: 'expired', refreshToken: '' });
  await assert.rejects(client.getBillingSummary(), { code: 'AUTH_TOKEN_INVALID', message: '登录已过期，请重新登录' });
  assert.equal(await client.getBillingSummary(), null, 'signed out by now');
  await assert.rejects(client.fetchTokenWebMe(), { code: 'AUTH_TOKEN_INVALID', message: '请先登录' });
});

test('callers share one request for the balance, and its reply as long as they allow', async () => {
  const asked = async () => (await requestsTo(cloud.url, '/relay/api/auth/me')).length;
  const before = await asked();
  await Promise.all([client.getBillingSummary(), client.fetchTokenWebMe()]);
  await client.fetchTokenWebMe(60_000);
  assert.equal(await asked(), before + 1);
  await client.fetchTokenWebMe();
  assert.equal(await asked(), before + 2);
});

test('a clock that is set back makes no balance old or new', async (t) => {
  const now = Date.now();
  t.mock.method(Date, 'now', () => now + 8 * 3_600_000);
  await client.fetchTokenWebMe();
  t.mock.restoreAll();
  const before = (await requestsTo(cloud.url, '/relay/api/auth/me')).length;
  await client.fetchTokenWebMe();
  assert.equal((await requestsTo(cloud.url, '/relay/api/auth/me')).length - before, 1);
});

test('credits that the service does not mention are unknown, not used up', async () => {
  await play(cloud.url, '/dashboard/me', { reply: { quota: -5, thisMonthConsumed: 3, settlementRounding: 'floor' } });
  const found = await client.fetchUsageDashboard();
  assert.deepEqual(
    [found?.quota, found?.coins, found?.bonusCoins, found?.monthConsumed, found?.settlementRounding],
    ['-5', '0', '', '3', undefined],
  );
  assert.equal((await client.fetchUsageDashboard())?.bonusCoins, '1000');
});

test('models to choose from have a price and are open to the account', async () => {
  await assert.rejects(client.fetchAvailableModels(), { code: 'ACCOUNT_KEY_MISSING' });
  await client.ensureDefaultApiKey();
  const offered = (await client.fetchAvailableModels()).map(({ modelName }) => modelName);
  assert.ok(offered.includes('quorvane-pro'));
  assert.ok(!offered.includes('auto') && !offered.includes('quorvane-free'));

  const before = (await requestsTo(cloud.url, '')).length;
  await client.fetchAvailableModels();
  assert.equal((await requestsTo(cloud.url, '')).length, before, 'asked again within minutes');
});

test('a clock that is set back keeps no old list of models', async (t) => {
  await client.ensureDefaultApiKey();
  const [time, sinceStart] = [Date.now(), performance.now()];
  t.mock.method(Date, 'now', () => time + 8 * 3_600_000);
  await client.fetchAvailableModels();
  t.mock.restoreAll();
  const before = (await requestsTo(cloud.url, '')).length;
  t.mock.method(performance, 'now', () => sinceStart + 3_600_000);
  await client.fetchAvailableModels();
  assert.equal((await requestsTo(cloud.url, '')).length - before, 2);
});

test('an empty or missing model list proves nothing, unless it is asked for strictly', async () => {
  const key = (await client.ensureDefaultApiKey()) ?? '';
  assert.equal(await client.fetchUsableModelIds(' '), null);
  await play(cloud.url, '/v1/models', { reply: { data: [] } }, { reply: {} }, { reply: { data: [] } }, { reply: {} });
  assert.equal(await client.fetchUsableModelIds(key), null);
  assert.equal(await client.fetchUsableModelIds(key), null);
  assert.deepEqual(await client.fetchUsableModelIds(key, true), []);
  await assert.rejects(client.fetchUsableModelIds(key, true));
  await play(cloud.url, '/pricing/public', outage, outage, {
    reply: [{ modelName: 'm', inputPriceCnyPer1M: '1.5', outputPriceCnyPer1M: 'free' }, {}],
  });
  assert.deepEqual(await client.fetchPublicModels(), []);
  await assert.rejects(client.fetchPublicModels(true), { status: 502 });
  const [model, ...others] = await client.fetchPublicModels();
  assert.deepEqual([model?.inputPriceCnyPer1M, model?.outputPriceCnyPer1M, others], [1.5, undefined, []]);
});

test('an order is placed, or refused with a reason', async () => {
  assert.deepEqual(await client.fetchPaymentMethods(), { enabled: [] });
  await play(cloud.url, '/api/topup', { reply: { topupId: 7, externalOrderId: 'o', codeUrl: 'weixin://' } });
  const order = await client.createTopup({ amount: 10, method: 'wechat' });
  assert.deepEqual([order?.topupId, order?.externalOrderId, order?.codeUrl], ['7', 'o', 'weixin://']);
  const reason = refusal('PAY_AMOUNT', 'Amount out of range [ 1, 500.5 ]');
  await play(cloud.url, '/api/topup', reason);
  await assert.rejects(client.createTopup({}), { code: 'PAY_AMOUNT', message: '充值金额需在 1 ~ 500.5 元之间' });
});

test('payment methods are asked for again after a failure', async () => {
  await play(cloud.url, '/payment/methods', outage, { reply: { data: { enabled: ['alipay', 1] } } });
  assert.deepEqual(await client.fetchPaymentMethods(), { enabled: ['alipay'] });
});

test('the history holds credits that were bought and given, and nothing else', async () => {
  const items = [
    { externalOrderId: 'o', amount: '1.50', quotaToCredit: 1500, method: 'alipay', status: 'paid' },
    { type: 'credit', kind: 'admin_gift', orvel: 200, reason: '补偿' },
    { type: 'usage' },
    { kind: 'refund' },
    null,
  ];
  await play(cloud.url, '/api/topup', { reply: { items, total: 5 } });
  const history = await client.listTopups(0, 500);
  assert.equal((await requestsTo(cloud.url, '/api/topup')).at(-1)?.path, '/relay/api/topup?page=1&size=50&withGifts=1');
  assert.deepEqual([history?.total, history?.page, history?.size], [5, 1, 50]);
  assert.deepEqual(
    history?.items.map(({ kind, amount, coins, status }) => [kind, amount, coins, status]),
    [
      ['topup', 1.5, 2, 'paid'],
      ['admin_gift', 0, 200, 'paid'],
    ],
  );
});

for (const [code, raw, status, message] of [
  ['PAY_METHOD_DISABLED', 'off', 400, '该支付方式未启用，请换一种支付方式'],
  ['HTTP_429', 'HTTP 429', 429, '请求太快，稍等一下再试'],
  ['PAY_CREATE_FAILED', '创建支付订单失败', 500, '创建支付订单失败'],
  ['PAY_CREATE_FAILED', '商户号无效', 500, '创建支付订单失败：商户号无效'],
  ['HTTP_400', 'HTTP 400', 400, '支付服务拒绝了这次请求，请检查金额和支付方式后重试'],
  ['HTTP_400', '金额不对', 400, '支付服务拒绝了这次请求：金额不对'],
] as const) {
  test(`people read "${message}"`, () => {
    assert.equal(billingErrorMessage(code, raw, status), message);
  });
}
