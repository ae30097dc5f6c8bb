/*
 * Runs the account commands as a page would call them, against a real cloud server that is started
 * once for the whole file. Each test that needs a client builds its own context, but the accounts
 * live on in the shared cloud, so every test signs in under names of its own. `pageOf` turns a
 * context into a function that calls a command by name, and `events` collects what the process did
 * besides answering. Small tables at the end of their subjects check the pure functions for
 * amounts, phone numbers and team errors.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { type Cloud, startCloud } from '../../../../cloud/server.ts';
import { until } from '../../../../tests/until.ts';
import { codeFor, requestsTo } from '../service/testing/newDevice.ts';
import { sessionFile, writeFiles } from '../testing/homes.ts';
import { accountContext, pageOf } from '../testing/signedInProcess.ts';
import { deriveAccountKey } from '../userRecord.ts';
import { topupAmountError } from './billing.ts';
import { isMainlandMobile } from './credentialForms.ts';
import { registerAuthHandlers } from './index.ts';
import { normSubAcctErr, subAcctGuard } from './team.ts';

let cloud: Cloud;
before(async () => {
  // Port 0 lets the system choose a free one, so the tests have to take the address from
  // `cloud.url`. The data goes to a fresh temporary folder, so no accounts are left from an
  // earlier run.
  cloud = await startCloud({ folder: mkdtempSync(join(tmpdir(), 'cloud-')), port: 0, control: true });
});
after(() => cloud.close());

test('signing in tells who it is, brings the model keys and lasts until signing out', async () => {
  const { client, context, events } = accountContext(cloud.url);
  const page = pageOf(context);
  assert.deepEqual(await page('AUTH_STATUS'), { authenticated: false, deviceId: '', user: null });
  const entered = await page('AUTH_LOGIN', { email: ' ann@example.com ', password: 'secret' });
  const { id } = entered.user as { id: string };
  // Comparing the complete list of names shows that no token came along with the answer.
  assert.deepEqual(Object.keys(entered).sort(), ['authenticated', 'deviceId', 'user']);
  assert.deepEqual(
    [context.authState, (await page('AUTH_STATUS')).deviceId],
    [{ authenticated: true, deviceId: id }, id],
  );
  // The keys may still be on their way when the sign-in has answered, hence the wait instead of an
  // immediate check.
  await until(() => events.filter((event) => event === 'key quorvane').length === 2);

  const out = await page('AUTH_LOGOUT');
  assert.deepEqual(out, { ok: true, authenticated: false, deviceId: '', user: null });
  assert.ok(events.includes('reset'));
  assert.equal(client.readSession(), null);
});

test('pages learn that the application is about to start anew for another account', async () => {
  const { context } = accountContext(cloud.url, { isAccountSwitchPending: () => true });
  assert.equal((await pageOf(context)('AUTH_STATUS')).isSwitching, true);
});

test('the saved session signs in a new process, and its end signs out', async () => {
  const { client, context, events } = accountContext(cloud.url);
  // This signs in through the client and not through a page command, so the context doesn't know
  // of it yet. Asking for the status is what makes it take over the saved session.
  await client.loginByIdentifier('ben', 'secret');
  const page = pageOf(context);
  assert.equal((await page('AUTH_STATUS')).authenticated, true);
  await until(() => events.includes('auth-apikey-sync'));
  // Again behind the context's back: the next status has to notice that the session is gone.
  client.logout();
  assert.deepEqual(await page('AUTH_STATUS'), { authenticated: false, deviceId: '', user: null });
});

test('a process that starts signed in fetches the account key that the sign-in left to it', async () => {
  const { client, context } = accountContext(cloud.url);
  await client.loginByIdentifier('ida', 'secret');
  // Set by hand, as in a process that found itself signed in at its start.
  context.authState.authenticated = true;
  // The registrar throws the handlers away, since only the work that registration itself does
  // matters here. It must be awaited, or the key might not be in the session yet.
  await registerAuthHandlers({ handle: () => () => {} }, context);
  assert.match(client.readSession()?.defaultApiKey ?? '', /^sk-/);
});

test('an account is opened and entered with codes, and a wrong code says so', async () => {
  const { context } = accountContext(cloud.url);
  const page = pageOf(context);
  const email = 'cem@example.com';
  // Asks with an untidy address but looks the code up under the tidy one, so the test fails if the
  // address isn't trimmed and put in lower case. The spaces around the code check that it is
  // trimmed too.
  const code = async (purpose: string) => {
    const { requestId } = await page('AUTH_EMAIL_SEND_CODE', { email: ' Cem@Example.com', purpose });
    return { email, requestId, code: ` ${await codeFor(cloud.url, email)} ` };
  };
  // Kept in a constant because the last step sends the very same registration again.
  const registration = { ...(await code('register')), password: 'secret', channelCode: 'friend' };
  const registered = await page('AUTH_REGISTER', registration);
  // An unknown channel code doesn't stop the registration, it is only reported.
  assert.deepEqual([registered.ok, registered.authenticated, registered.referralCodeInvalid], [true, true, true]);
  assert.equal((await page('AUTH_EMAIL_CODE_LOGIN', await code('login'))).ok, true);
  // The first registration's code no longer counts by now. The refusal comes as an answer, not as
  // a rejection, because the form shows it.
  assert.deepEqual(await page('AUTH_REGISTER', registration), { ok: false, error: '验证码不正确或已过期，请重新获取' });
});

test('what is wrong on the page never reaches the service', async () => {
  const { context } = accountContext(cloud.url);
  const page = pageOf(context);
  // Nearly every field is wrong on purpose: the code has five digits and the phone number one.
  // Each command therefore reports the check that it makes first.
  const fields = { email: 'x@example.com', password: 'p', code: '12345', requestId: 'r', newPassword: 'n', phone: '1' };
  const wechat = { ...fields, bindToken: 'b', mode: 'switch' };
  // Counted before and after, since the other tests have left requests in the same cloud.
  const before = (await requestsTo(cloud.url, '')).length;
  await assert.rejects(page('AUTH_LOGIN', { identifier: '  ', password: 'p' }), /需要手机号或邮箱/);
  await assert.rejects(page('AUTH_LOGIN', { identifier: 'ann' }), /需要密码/);
  await assert.rejects(page('AUTH_EMAIL_SEND_CODE', { ...fields, purpose: 'other' }), { code: 'CODE_PURPOSE_INVALID' });
  await assert.rejects(page('AUTH_EMAIL_SEND_CODE', { email: 'x@y', purpose: 'login' }), {
    code: 'EMAIL_FORMAT_INVALID',
  });
  await assert.rejects(page('AUTH_EMAIL_CODE_LOGIN', fields), { code: 'CODE_FORMAT_INVALID' });
  await assert.rejects(page('AUTH_EMAIL_CODE_LOGIN', { email: 1 }), { code: 'INVALID_PAYLOAD' });
  // Nobody is signed in, and that is checked before the code, which is wrong as well.
  await assert.rejects(page('AUTH_EMAIL_BIND', fields), { code: 'AUTH_REQUIRED' });
  // From here on the commands answer with a code instead of rejecting.
  assert.equal((await page('AUTH_REGISTER', fields)).code, 'CODE_FORMAT_INVALID');
  // The code now has the right form, so the blank request id is what gets refused.
  assert.equal((await page('AUTH_REGISTER', { ...fields, code: '123456', requestId: ' ' })).code, 'CODE_NOT_FOUND');
  // Mode "switch" needs a code of six digits. In another mode this check would be passed over.
  assert.equal((await page('AUTH_WECHAT_BIND_PHONE', wechat)).code, 'CODE_REQUIRED');
  assert.equal((await page('AUTH_BIND_PHONE', fields)).code, 'PHONE_FORMAT_INVALID');
  assert.equal((await requestsTo(cloud.url, '')).length, before);
});

test('a WeChat identity signs in only with a session, and its tokens stay in the main process', async () => {
  const { client, context } = accountContext(cloud.url);
  const page = pageOf(context);
  const binding = { bindToken: 'b', email: 'dia@example.com', password: 'p', mode: 'login' };
  // Puts a copy of the client with a prepared answer into the context. This works after
  // registration because commands read `serviceAuth` anew at each call.
  const answer = (wechatBind: typeof client.wechatBind) => {
    context.serviceAuth = { ...client, wechatBind };
    return page('AUTH_WECHAT_BIND', binding);
  };
  // An answer without an access token goes to the page as it is and signs nobody in.
  assert.deepEqual(await answer(async () => ({ ok: true, waiting: 1 })), { ok: true, waiting: 1 });
  assert.equal(context.authState.authenticated, false);
  const user = { id: 'dia', providerConfigs: [{ provider: 'fal', keys: { primary: 'secret' } }] };
  const session = { ok: true, accessToken: 'a', refreshToken: 'r', user };
  // The page gets neither the tokens nor the user's provider settings, yet the process is signed
  // in under the user's id, as the next check shows.
  assert.deepEqual(await answer(async () => session), { ok: true, user: { id: 'dia' } });
  assert.equal(context.authState.deviceId, 'dia');
  const refusal = { ok: false, code: 'BIND_FAILED', msg: '密码不正确' };
  // A rejected request turns into a refusal that keeps the readable message.
  assert.deepEqual(await answer(() => Promise.reject(new Error('密码不正确'))), refusal);
});

test('a signed-in user binds a phone number', async () => {
  const { context } = accountContext(cloud.url);
  const page = pageOf(context);
  await page('AUTH_LOGIN', { identifier: 'eve@example.com', password: 'secret' });
  const phone = '13900000005';
  await page('AUTH_SMS_SEND_CODE', { phone });
  const bound = await page('AUTH_BIND_PHONE', { phone, code: await codeFor(cloud.url, phone) });
  assert.deepEqual([bound.ok, (bound.user as { phone: string }).phone], [true, phone]);
  // Asks the service for the identity again, which shows that the number was stored there and not
  // merely repeated in the answer.
  const refreshed = await page('AUTH_FORCE_REFRESH_IDENTITY');
  assert.equal((refreshed.user as { phone: string }).phone, phone);
});

test('a team member goes back to the main account while that is signed in here', async () => {
  const { context, events } = accountContext(cloud.url);
  const page = pageOf(context);
  // The key names the account's folder on this device and its entry in the registry, so the test
  // can prepare the main account without signing in to it.
  const master = deriveAccountKey({ id: 'boss' }) ?? '';
  const { scope, serviceAuth } = context;
  await page('AUTH_LOGIN', { identifier: 'fay', password: 'secret' });
  await serviceAuth?.tryRefreshAndMe();
  // Makes the signed-in account a member of the team of "boss" without any such team in the cloud.
  serviceAuth?.applyMePayload({ masterId: 'boss' });
  // Refused at first, because this device holds no session of the main account.
  await assert.rejects(page('ACCOUNT_SWITCH'), { code: 'ACCOUNT_NOT_ON_DEVICE' });
  const session = { accessToken: 'a', user: { id: 'boss' } };
  // A saved session in the main account's folder is enough to count as signed in here.
  writeFiles(scope.deviceRoot(), { [`accounts/${master}/${sessionFile}`]: session });
  assert.deepEqual(await page('ACCOUNT_SWITCH'), { ok: true });
  // The switch makes the other account the active one and then relies on a new start of the
  // application to load it.
  assert.equal(scope.registry.readRegistry().activeKey, master);
  assert.ok(events.includes('started anew'));
});

test('no model key reaches the page with the balance', async () => {
  const { client, context } = accountContext(cloud.url);
  const page = pageOf(context);
  // Signed out, the balance is null and not an error.
  assert.equal(await page('BILLING_GET_SUMMARY'), null);
  await page('AUTH_LOGIN', { identifier: 'gus', password: 'secret' });
  // The page learns only that there is a key. The key itself stays in the session, where the next
  // line finds it.
  assert.deepEqual(await page('BILLING_ENSURE_DEFAULT_KEY'), { ok: true });
  assert.match(client.readSession()?.defaultApiKey ?? '', /^sk-/);
  const summary = await page('BILLING_GET_SUMMARY');
  // The quota has to be present, or an empty summary would also pass for one without a key.
  assert.deepEqual(
    ['quota', 'defaultApiKey'].map((field) => field in (summary ?? {})),
    [true, false],
  );
  await assert.rejects(page('BILLING_CREATE_TOPUP', { amount: 0 }), { code: 'TOPUP_AMOUNT_INVALID' });
});

for (const [amount, refusal] of [
  ['10', /请输入/],
  [Number.NaN, /请输入/],
  [0.99, /1 ~ 50000/],
  [50_000.01, /1 ~ 50000/],
  [10.005, /到分/],
  [19.99, undefined],
  [50_000, undefined],
] as const) {
  test(`a top-up of ${amount} yuan is ${refusal ? 'refused' : 'fine'}`, () => {
    const said = topupAmountError(amount);
    // No expected refusal means that the function must return null.
    if (refusal) assert.match(said ?? '', refusal);
    else assert.equal(said, null);
  });
}

test('only mainland mobile numbers can be bound', () => {
  // Accepted are eleven digits, bare or after 86 or +86. Refused are a number that begins with
  // 129, one with spaces inside and one with ten digits.
  const numbers = ['13900000001', '8619900000001', '+8613900000001', '12900000001', '139 0000 0001', '1390000000'];
  assert.deepEqual(numbers.map(isMainlandMobile), [true, true, true, false, false, false]);
});

test('only main accounts manage a team', async () => {
  const { client, context } = accountContext(cloud.url);
  // Without a sign-in the guard throws at once, before it looks at the kind of account.
  assert.throws(() => subAcctGuard(context), { code: 'AUTH_REQUIRED' });
  await client.loginByIdentifier('hal', 'secret');
  await client.tryRefreshAndMe();
  context.authState.authenticated = true;
  // When the guard lets the account pass, it hands back the client, so callers need no second
  // check for it.
  assert.equal(subAcctGuard(context, true), client);
  // The same session turns into a member's, and the guard now refuses it.
  client.applyMePayload({ masterId: 'boss' });
  assert.throws(() => subAcctGuard(context), { code: 'SUB_ACCOUNT_FORBIDDEN' });
});

// A code can stand before a colon in the message or in a property of the error. "MEMBER_LIMIT:
// 成员已满" is split in two, a plain string has no code, and nothing at all gets the general message.
for (const [error, expected] of [
  [new Error('MEMBER_LIMIT: 成员已满'), { ok: false, code: 'MEMBER_LIMIT', message: '成员已满' }],
  [Object.assign(new Error('成员已满'), { code: 'FULL' }), { ok: false, code: 'FULL', message: '成员已满' }],
  ['成员已满', { ok: false, message: '成员已满' }],
  [undefined, { ok: false, message: '操作失败' }],
] as const) {
  test(`a team command that fails with "${error}" answers ${JSON.stringify(expected)}`, () => {
    assert.deepEqual(normSubAcctErr(error), expected);
  });
}

test('a main account opens accounts for its people and lets them go; they manage nobody', async () => {
  const { client, context } = accountContext(cloud.url);
  await client.loginByIdentifier('13800000070', 'secret');
  context.authState.authenticated = true;
  const page = pageOf(context);
  const added = await page('SUB_ACCOUNT_ADD', { phone: ' 13900000070 ' });
  // The answer holds members only when it is fine, so the type has to be narrowed first. After a
  // refusal `member` is undefined and the next check fails.
  const [member] = added.ok ? added.members : [];
  // Without a name of its own, the member is shown under the trimmed phone number.
  assert.partialDeepStrictEqual(member, { phone: '13900000070', displayName: '13900000070' });
  assert.partialDeepStrictEqual(await page('SUB_ACCOUNT_ADD', { phone: '13900000070' }), { code: 'ACCOUNT_EXISTS' });
  assert.deepEqual(await page('SUB_ACCOUNT_REMOVE', { id: member?.id }), { ok: true, members: [] });
  assert.partialDeepStrictEqual(await page('SUB_ACCOUNT_REMOVE', { id: member?.id }), { code: 'MEMBER_UNKNOWN' });
  // Adding a removed number again brings back the same member with the same id, and not a second
  // account.
  assert.partialDeepStrictEqual(await page('SUB_ACCOUNT_ADD', { phone: '13900000070' }), { members: [member] });
});
