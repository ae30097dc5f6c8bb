/*
 * Checks the two enterprise profile commands from the page's side, against a local cloud server
 * that can be told what to reply, and then the form's validation on its own. Before each test a
 * branded edition that asks for the profile is applied, so a test that switches to another edition
 * does not affect the next one. The tests share the server and what it has stored, which is why
 * each signs in as somebody else.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, beforeEach, mock, test } from 'node:test';
import { type Cloud, startCloud } from '../../../../cloud/server.ts';
import { applyBrandEarly } from '../../../base/brand/current.ts';
import { play, requestsTo } from '../service/testing/newDevice.ts';
import { accountContext, pageOf } from '../testing/signedInProcess.ts';
import { validateEnterpriseLead } from './enterpriseProfileForm.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'enterprise-'));

let cloud: Cloud;
before(async () => {
  cloud = await startCloud({ folder: emptyFolder(), port: 0, control: true });
});
after(() => cloud.close());
beforeEach(() => {
  mock.method(console, 'warn', () => {});
  startAs({ id: 'acme', renameOnly: true, features: { enterpriseLead: true } });
});

/**
 * Writes the brand into a fresh folder laid out as a repository and applies it from there. A later
 * call replaces the brand of an earlier one, and commands that are already registered follow,
 * since they look it up at each request.
 */
function startAs(brand: object): void {
  const repoRoot = emptyFolder();
  mkdirSync(join(repoRoot, 'brands', 'acme'), { recursive: true });
  writeFileSync(join(repoRoot, 'brands', 'acme', 'brand.json'), JSON.stringify(brand));
  const env = { QUORVANE_BRAND: 'acme' };
  applyBrandEarly({ isPackaged: false, resourcesPath: '', env, repoRoot, addressOf: String });
}

/**
 * Untidy on purpose: spaces around the company name and a small-lettered credit code of 18
 * characters. `saved` below shows what validation makes of them; the phone number keeps its signs
 * and spaces.
 */
const profile = {
  companyName: ' 云帆贸易 ',
  creditCode: '91310000ma1fl0000x',
  region: '上海',
  industry: '批发零售',
  scale: '20-99',
  contactName: '安娜',
  contactPhone: '+86 21-5555 0000',
  contactEmail: '',
};
const saved = { ...profile, companyName: '云帆贸易', creditCode: '91310000MA1FL0000X' };

async function signedIn(identifier: string) {
  const { client, context } = accountContext(cloud.url);
  await client.loginByIdentifier(identifier, 'secret');
  return { client, context, page: pageOf(context) };
}

test('a company leaves its profile and finds it again', async () => {
  const { page } = await signedIn('ann');
  // Nothing is saved yet and no credits are configured, so the lead is null and the bonus falls
  // back to 0.
  assert.deepEqual(await page('ENTERPRISE_LEAD_MINE'), { ok: true, lead: null, bonusConfiguredOrvel: 0 });
  const lead = { ...saved, brand: 'acme', source: 'register' };
  // `role` is no field of the form. Validation copies known fields only, so it must not turn up in
  // the saved lead.
  const answer = await page('ENTERPRISE_LEAD_SAVE', { ...profile, source: 'register', role: 'admin' });
  assert.deepEqual(answer, { ok: true, lead: { ...lead, bonusGranted: 0 }, bonusGranted: 0 });
  assert.deepEqual(await page('ENTERPRISE_LEAD_MINE'), { ok: true, lead, bonusConfiguredOrvel: 0 });
  const { page: pageOfBen } = await signedIn('ben');
  assert.equal((await pageOfBen('ENTERPRISE_LEAD_MINE')).lead, null);
});

test('other editions have no profile, however often a page asks', async () => {
  startAs({ id: 'acme' });
  const { page } = await signedIn('cem');
  const unavailable = { ok: false, code: 'UNAVAILABLE', msg: '暂不可用' };
  // Forty requests exceed the 30 a minute that this command allows. They still get the same
  // answer, because the edition is checked before the rate limit counts.
  for (let count = 0; count < 40; count++) assert.deepEqual(await page('ENTERPRISE_LEAD_MINE'), unavailable);
  assert.deepEqual(await page('ENTERPRISE_LEAD_SAVE', profile), unavailable);
});

test('the promised credits are those that the service names last', async () => {
  const { page } = await signedIn('dia');
  const promised = async (bonusOrvel: unknown, reply: object) => {
    await play(cloud.url, '/bonus-config', { reply: { bonusOrvel } });
    await play(cloud.url, '/mine', { reply });
    return (await page('ENTERPRISE_LEAD_MINE')).bonusConfiguredOrvel;
  };
  const older = { bonusConfiguredOrvel: 300 };
  // With 500 configured, that wins over the 300 in the profile. -1 is no credit count, so the 300
  // is taken. '5' is a string and the empty profile names nothing, which leaves 0. The awaits run
  // one after another, so each call sees the replies it has set up itself.
  assert.deepEqual([await promised(500, older), await promised(-1, older), await promised('5', {})], [500, 300, 0]);
  await play(cloud.url, '/enterprise-leads', { reply: { companyName: 'x', bonusGranted: 500 } });
  assert.equal((await page('ENTERPRISE_LEAD_SAVE', profile)).bonusGranted, 500);
});

test('each failure tells what people can do about it', async () => {
  const { client, page } = await signedIn('eve');
  await play(cloud.url, '/mine', { status: 503, reply: {} });
  assert.equal((await page('ENTERPRISE_LEAD_MINE')).code, 'FETCH_FAILED');
  const save = async () => (await page('ENTERPRISE_LEAD_SAVE', profile)).msg;
  await play(cloud.url, '/enterprise-leads', { status: 409, reply: { message: '该企业已登记' } });
  assert.equal(await save(), '该企业已登记');
  // Counted after the conflict above, to show at the end that neither the incomplete profile nor
  // the save without a session reached the service.
  const { length } = await requestsTo(cloud.url, '/enterprise-leads');
  const { msg } = await page('ENTERPRISE_LEAD_SAVE', { ...profile, region: '' });
  assert.equal(msg, '请填写所在地区');
  client.logout();
  // Both commands report the missing sign-in, but by different ways: saving turns the client's
  // error into a message, while reading checks the session before it asks.
  assert.deepEqual([await save(), (await page('ENTERPRISE_LEAD_MINE')).code], ['未登录', 'NO_SESSION']);
  assert.equal((await requestsTo(cloud.url, '/enterprise-leads')).length, length);
});

test('a service that is out of reach is a matter of the network', async () => {
  // A server of its own, since it is closed halfway and the shared one must go on. Signing in
  // comes first: without a session the save would fail for that reason and not for the network.
  const passing = await startCloud({ folder: emptyFolder(), port: 0 });
  const { client, context } = accountContext(passing.url);
  await client.loginByIdentifier('fay', 'secret');
  await passing.close();
  const { msg } = await pageOf(context)('ENTERPRISE_LEAD_SAVE', profile);
  assert.equal(msg, '提交失败，请检查网络后重试');
});

// Each change is laid over the valid profile, and undefined means that it passes. '--- ---' has 7
// permitted characters, so only the missing digit makes it fail. The name of 101 characters comes
// with an empty region to show that length is judged before the other faults. The number 7 is read
// as an empty text, hence the missing company name.
for (const [what, change, error] of [
  ['everything as it should be', {}, undefined],
  ['no credit code', { creditCode: ' ' }, undefined],
  ['a credit code of 17 characters', { creditCode: '1'.repeat(17) }, '统一社会信用代码应为 18 位数字或字母'],
  ['an unknown industry', { industry: '' }, '请选择所属行业'],
  ['an unknown size', { scale: '7' }, '请选择企业规模'],
  ['a phone number without a digit', { contactPhone: '--- ---' }, '请填写正确的联系电话'],
  ['half an e-mail address', { contactEmail: 'ann@example' }, '邮箱格式不正确'],
  ['a novel for a name', { companyName: 'x'.repeat(101), region: '' }, '填写的内容过长'],
  ['numbers for texts', { companyName: 7 }, '请填写企业名称'],
] as const) {
  test(`a profile with ${what} is ${error ? `refused: ${error}` : 'fine'}`, () => {
    const checked = validateEnterpriseLead({ ...profile, ...change });
    assert.equal(checked.ok ? undefined : checked.error, error);
  });
}
