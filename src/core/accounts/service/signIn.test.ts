/*
 * Plays registration, sign-in, password resets and invite codes from the client's side, against
 * one cloud server shared by the whole file. The two helpers ask for a code as a user would and
 * fetch it from the cloud, so most flows run without scripted replies. `play` steps in where a
 * test needs an answer of a certain shape, and `requestsTo` shows what was really sent. Because
 * accounts stay in the shared cloud between tests, the phone numbers differ wherever a test needs
 * a fresh one.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { type Cloud, startCloud } from '../../../../cloud/server.ts';
import { codeFor, type Device, newDevice, play, requestsTo } from './testing/newDevice.ts';

let cloud: Cloud;
before(async () => {
  cloud = await startCloud({ folder: mkdtempSync(join(tmpdir(), 'cloud-')), port: 0, control: true });
});
after(() => cloud.close());

/**
 * Sends the address in capitals with spaces around it, but looks the code up under the plain one.
 * So every use also checks that the client or the service tidies the address.
 */
const emailCode = async ({ client }: Device, email: string, purpose: 'register' | 'login' | 'reset') => {
  const { ok, delivered, requestId } = await client.sendEmailCode(` ${email.toUpperCase()} `, purpose);
  assert.deepEqual([ok, delivered], [true, true]);
  return { email, code: await codeFor(cloud.url, email), requestId };
};
/**
 * The empty callback satisfies the second parameter of `sendSmsCode`; these tests don't look at
 * what it receives.
 */
const phoneCode = async ({ client }: Device, phone: string) => {
  assert.equal((await client.sendSmsCode(phone, () => {})).ttlSec, 300);
  return { phone, code: await codeFor(cloud.url, phone) };
};

// The order of `waysIn` matters: the fourth way replaces the password 'first' by 'second', so the
// ways that use 'first' must come before it and the last one proves the new password.
test('an account opened by e-mail is entered with its password, with a code and by a new password', async () => {
  const email = 'ann@example.com';
  const device = newDevice(cloud.url);
  const { client } = device;
  const { code, requestId } = await emailCode(device, email, 'register');
  const { user } = await client.register(email, 'first', { code, requestId });
  const waysIn = [
    () => client.loginByIdentifier(email, 'first'),
    () => client.login(email, 'first'),
    async () => client.loginByEmailCode(await emailCode(device, email, 'login')),
    async () => client.emailResetPassword({ ...(await emailCode(device, email, 'reset')), newPassword: 'second' }),
    () => client.loginByIdentifier(email, 'second'),
  ];
  // Signing out first makes each way produce the session itself; otherwise the one left by the way
  // before would satisfy the checks.
  for (const enter of waysIn) {
    client.logout();
    assert.equal(client.getAuthState().loggedIn, false);
    assert.deepEqual((await enter()).user.id, user.id);
    assert.equal(client.readSession()?.user.email, email);
  }
  // The old password must be refused after the reset, while the session from the last way in stays
  // as it was.
  await assert.rejects(client.loginByIdentifier(email, 'first'), { code: 'WRONG_CREDENTIALS' });
  assert.equal(client.getAuthState().loggedIn, true, 'a failed sign-in ends nothing');
});

test('the application starts where no session can be kept, and a sign-in works once one can', async () => {
  const place = join(mkdtempSync(join(tmpdir(), 'home-')), 'auth');
  // A plain file where the session folder belongs means that no session file can lie below it.
  // Asking for the state must then answer signed out instead of throwing.
  writeFileSync(place, 'a file stands here');
  const { client } = newDevice(cloud.url, { sessionDirResolver: () => place });
  assert.equal(client.getAuthState().loggedIn, false);
  // The same client goes on after the obstacle is gone, so the earlier failure must not have been
  // remembered.
  rmSync(place);
  await client.loginByIdentifier('hal@example.com', 'secret');
  assert.equal(client.getAuthState().loggedIn, true);
});

test('whose session it is, the service says before a home is chosen; else nobody is signed in', async () => {
  const { client: other } = newDevice(cloud.url);
  const { user } = await other.loginByIdentifier('gus@example.com', 'secret');
  // A real token but no user record: the client has to ask the service whose token it is. The
  // reply is played twice, once for each of the two sign-ins below.
  const reply = { accessToken: other.readSession()?.accessToken };
  const homes: unknown[] = [];
  const { client } = newDevice(cloud.url, { onResolveAccountHome: ({ id }) => homes.push(id) });
  await play(cloud.url, '/auth/login', { reply }, { reply });
  await client.loginByIdentifier('gus@example.com', 'secret');
  assert.deepEqual([homes, client.readSession()?.user.id], [[user.id], user.id]);
  client.logout();
  // Now the question about the user fails after the login itself succeeded. The sign-in must
  // reject as a whole.
  await play(cloud.url, '/auth/me', { status: 502, reply: {} });
  await assert.rejects(client.loginByIdentifier('gus@example.com', 'secret'), {
    message: '服务暂时不可用，请稍后重试',
  });
  // Still one home from the first sign-in and no session: a token whose owner is unknown is
  // neither saved nor given a home.
  assert.deepEqual([client.readSession(), homes.length], [null, 1]);
});

// The service's own words reach the user when it refuses with a reason, even under a good status.
// The text of a server error, here 'boom', is replaced by a general sentence.
for (const [what, answer, message] of [
  [
    'a refusal with a good status',
    { reply: { ok: false, msg: '密码不正确，还可以试 2 次' } },
    '密码不正确，还可以试 2 次',
  ],
  ['a broken service', { status: 500, reply: { message: 'boom' } }, '服务暂时不可用，请稍后重试'],
] as const) {
  test(`whoever signs in meets ${what} and reads "${message}"`, async () => {
    await play(cloud.url, '/auth/login', answer);
    await assert.rejects(newDevice(cloud.url).client.loginByIdentifier('hal@example.com', 'x'), { message });
  });
}

test('an account opened by phone has no e-mail address and is entered in the same ways', async () => {
  const device = newDevice(cloud.url);
  const { client } = device;
  const { user } = await client.smsRegister({ ...(await phoneCode(device, '13900000001')), password: 'first' });
  assert.equal((await client.loginByIdentifier('13900000001', 'first')).user.id, user.id);
  // Checks that the key itself is absent, which an `email` set to undefined or an empty text would
  // not pass.
  assert.equal('email' in (client.readSession()?.user ?? {}), false);
  // This number was never registered, so signing in with a code opens the account as well.
  assert.equal(
    (await client.smsLogin(...nameAndCode(await phoneCode(device, '13900000002')))).user.phone,
    '13900000002',
  );
  // A reset, unlike a sign-in by code, opens no account: the code is genuine, yet the unknown
  // number is refused.
  const reset = { ...(await phoneCode(device, '13900000003')), newPassword: 'second' };
  await assert.rejects(client.smsResetPassword(reset), { code: 'ACCOUNT_NOT_FOUND' });
});

/**
 * Turns the object from `phoneCode` into the two separate arguments of `smsLogin`. The test above
 * may use it because its body runs only after this module has been evaluated.
 */
const nameAndCode = ({ phone, code }: { phone: string; code: string }) => [phone, code] as const;

// Each row holds the options given and the fields expected in the request. Values are trimmed and
// blank ones left out; `displayName` takes the nickname first and the username otherwise. So ' Ann
// ' with 'ann1' shows as 'Ann', while a blank nickname gives 'ann1'. An invite code is put in
// capitals and marked as typed by hand.
for (const [what, options, sent] of [
  ['the nickname', { nickname: ' Ann ', username: 'ann1' }, { nickname: 'Ann', username: 'ann1', displayName: 'Ann' }],
  ['the username', { username: ' ann1 ', nickname: ' ' }, { username: 'ann1', displayName: 'ann1' }],
  ['nothing', { nickname: '', birthday: ' ', channelCode: ' ' }, {}],
  ['an invite code', { channelCode: ' ab12cd ' }, { channelCode: 'AB12CD', channelSource: 'manual' }],
] as const) {
  test(`a registration with ${what} sends just that, and the brand`, async () => {
    await play(cloud.url, '/auth/register', { reply: { accessToken: 'a', user: { id: '1', providerConfigs: [] } } });
    const { client } = newDevice(cloud.url, { brand: 'acme' });
    const result = await client.register(' Bob@Example.com', 'p', { code: '123456', requestId: 'r', ...options });
    assert.equal('providerConfigs' in result.user, false, 'keys stay in the main process');
    const { body } = (await requestsTo(cloud.url, '/auth/register')).at(-1) ?? {};
    const always = { email: 'bob@example.com', password: 'p', code: '123456', requestId: 'r', brand: 'acme' };
    // Compares the whole body, so a blank option that slipped through as an extra field would fail
    // the test.
    assert.deepEqual(body, { ...always, ...sent });
  });
}

// The bad code comes back as a flag and a warning on a successful result, so callers must look at
// these fields and not wait for an error.
test('an invite code that does not count is told, and the account is there all the same', async () => {
  const device = newDevice(cloud.url);
  const input = { ...(await phoneCode(device, '13900000004')), password: 'p', channelCode: 'ab12cd' };
  const { referralCodeInvalid, referralCodeWarning } = await device.client.smsRegister(input);
  assert.deepEqual([referralCodeInvalid, referralCodeWarning], [true, '邀请码无效，已忽略']);
  assert.equal(device.client.getAuthState().loggedIn, true);
});

test('only what can be an invite code is looked up', async () => {
  const { client } = newDevice(cloud.url);
  for (const typed of ['', 'ABCDE', 'ABC-12', '../../x']) {
    assert.deepEqual(await client.lookupInviteCode(typed), { found: false, valid: false });
  }
  // Counted before the valid lookups below, which do reach the service; the four inputs above must
  // be answered without a request.
  assert.equal((await requestsTo(cloud.url, '')).filter(({ path }) => path.includes('/lookup/')).length, 0);
  // `found` may be any truthy value and comes back as true. The second reply says valid without
  // found, and the result is false for both: a code that wasn't found can't be valid.
  await play(cloud.url, '/lookup/AB12CD', { reply: { found: 1, valid: false } }, { reply: { valid: true } });
  assert.deepEqual(await client.lookupInviteCode(' ab12cd'), { found: true, valid: false });
  assert.deepEqual(await client.lookupInviteCode('AB12CD'), { found: false, valid: false });
});

test('a text message that may have gone out is no failure, any other trouble is', async () => {
  // Replaces the client's `fetch`, so the chosen error meets the request without any network.
  const failing = (error: Error) => newDevice(cloud.url, { fetch: () => Promise.reject(error) }).client;
  const timeout = Object.assign(new Error('late'), { code: 'AUTH_REQUEST_TIMEOUT' });
  // After a timeout the message may still arrive, so the caller gets a result with
  // `deliveryUnknown` and the usual 300 seconds, and can let the user type a code. The request id
  // is empty because no reply brought one.
  const unknown = { ok: false, deliveryUnknown: true, requestId: '', ttlSec: 300 };
  assert.deepEqual(await failing(timeout).sendSmsCode('13900000005', () => {}), unknown);
  await assert.rejects(
    failing(new Error('no route')).sendSmsCode('13900000005', () => {}),
    { message: 'no route' },
  );
});
