/*
 * Drives real clients against a cloud started in this process and checks what each account change
 * leaves in the saved session. Most tests sign in a fresh device, script the next replies for a
 * path with `play`, call the client, then read the session back. `beforeNextReply` runs a step
 * while a reply is still on its way, which is how renewals, sign-outs and account switches in
 * mid-request are tried. Where nothing is scripted, the cloud's own answer counts.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { type Cloud, startCloud } from '../../../../cloud/server.ts';
import type { Loose } from '../../../base/loose.ts';
import { codeFor, type Device, newDevice, play } from './testing/newDevice.ts';

let cloud: Cloud;
before(async () => {
  cloud = await startCloud({ folder: mkdtempSync(join(tmpdir(), 'cloud-')), port: 0, control: true });
});
after(() => cloud.close());

type Client = Device['client'];
/**
 * Gives each sign-in its own name, user1, user2 and so on, so that tests sharing the cloud don't
 * meet in one account.
 */
let accounts = 0;

/**
 * The extra fields are written into the saved session only; the service is not told of them.
 */
async function signedIn(user: Loose = {}): Promise<Device> {
  const device = newDevice(cloud.url);
  await device.signIn(`user${++accounts}`);
  const session = device.client.readSession();
  if (session) device.client.writeSession({ ...session, user: { ...session.user, ...user } });
  return device;
}

/**
 * Every field that a row below changes or removes has a value first, so that a lost or wrongly
 * kept one shows.
 */
const profile = { displayName: 'Old', nickname: 'old', avatar: 'old.png', openid: 'wx', email: 'a@b.c' };
const unbind = (method: 'wechat' | 'email') => (client: Client) => client.unbindLoginMethod(method);
const patch = (client: Client) => client.updateProfile({ nickname: 'x' });
const bind = (client: Client) => client.bindPhone({ phone: '1', code: '1' });

// Each row gives the title, the end of the path, the call, the scripted reply and the fields that
// should differ afterwards. The patch sends the nickname 'x', yet no row expects it: the saved
// user follows the reply, not the request. In the last row the null nickname leaves 'old' in
// place, whereas a null avatar removes the picture.
for (const [what, path, edit, reply, changed] of [
  ['a new phone', '/me/phone', bind, { ok: true, user: { phone: '139' } }, { phone: '139' }],
  ['no phone in the reply', '/me/phone', bind, { ok: true }, {}],
  ['WeChat taken away', '/login-methods/wechat', unbind('wechat'), { ok: true }, { openid: undefined }],
  ['e-mail taken away', '/login-methods/email', unbind('email'), { ok: true }, { email: undefined }],
  ['a refusal', '/login-methods/email', unbind('email'), { ok: false }, {}],
  ['a picture taken away', '/auth/me', patch, { ok: true, user: { avatar: null } }, { avatar: undefined }],
  ['a new name', '/auth/me', patch, { ok: true, user: { displayName: 'New', nickname: null } }, { displayName: 'New' }],
] as const) {
  test(`the saved user shows ${what}`, async () => {
    const { client } = await signedIn(profile);
    const before = client.readSession()?.user ?? {};
    await play(cloud.url, path, { reply });
    assert.deepEqual(await edit(client), reply);
    // The strict comparison tells a key set to undefined from a missing one. The round trip
    // through JSON drops such keys, so `openid: undefined` comes to mean that the saved user has
    // no openid.
    const expected = JSON.parse(JSON.stringify({ ...before, ...changed }));
    assert.deepEqual(client.readSession()?.user, expected);
  });
}

test('what a reply changes is laid onto tokens renewed meanwhile, and dropped after a sign-out', async () => {
  const { client, beforeNextReply } = await signedIn();
  await play(cloud.url, '/me/phone', { reply: { ok: true, user: { phone: '1' } } });
  // The token changes after the request has left with the old one. Writing back the session from
  // the start of the trip would undo the renewal, so the phone must land on what is saved now.
  beforeNextReply(() => {
    const session = client.readSession();
    if (session) client.writeSession({ ...session, accessToken: 'renewed' });
  });
  await bind(client);
  assert.deepEqual([client.readSession()?.accessToken, client.readSession()?.user.phone], ['renewed', '1']);

  await play(cloud.url, '/me/phone', { reply: { ok: true, user: { phone: '2' } } });
  // The reply is a good one, but there is no session left to lay it onto, and it must not bring
  // one back.
  beforeNextReply(() => client.logout());
  await bind(client);
  assert.equal(client.readSession(), null);
  // Without a session the edit ends before any request, so no reply is scripted for it.
  assert.deepEqual(await bind(client), { ok: false, code: 'NOT_LOGGED_IN', msg: '请先登录' });
});

test('a new password keeps this device signed in and no other', async () => {
  const { client } = await signedIn();
  // Kept to show below that the service refuses it once the password has changed.
  const earlier = client.readSession()?.accessToken;
  assert.equal((await client.changePassword({ newPassword: 'new' })).ok, true);
  assert.equal((await client.tryRefreshAndMe())?.user.id, client.readSession()?.user.id);
  await assert.rejects(client.apiRequest('GET', '/api/auth/me', { bearer: earlier }), { status: 401 });
});

test('a new password without new tokens signs out, but never somebody else', async () => {
  const { client, signIn, beforeNextReply } = await signedIn();
  // Used in order by the three calls below: a refusal, then two good replies without tokens.
  await play(cloud.url, '/me/password', { reply: { ok: false } }, { reply: { ok: 1 } }, { reply: { ok: 1 } });
  assert.deepEqual(await client.changePassword({ newPassword: 'x' }), { ok: false });
  assert.notEqual(client.readSession(), null);
  // Somebody else signs in while the second reply is on its way. The session is then no longer the
  // one that asked, so it is not cleared.
  beforeNextReply(() => signIn('somebody-else'));
  await client.changePassword({ newPassword: 'x' });
  assert.equal(client.readSession()?.user.displayName, 'somebody-else');
  // This time the asking session is still the current one, so the missing tokens end it.
  assert.deepEqual(await client.changePassword({ newPassword: 'x' }), { ok: 1, loggedOut: true });
  assert.equal(client.readSession(), null);
});

test('an e-mail address is bound with its code, and only when the service agrees', async () => {
  const { client } = await signedIn();
  const email = 'new@example.com';
  const { requestId } = await client.sendEmailCode(email, 'bind');
  // The space and the capital letter are deliberate: the code went to the lower-case address, so
  // binding works only if the typed one is normalized first.
  const input = { email: ' New@example.com', password: 'p', code: await codeFor(cloud.url, email), requestId };
  // Only the first call meets this refusal. The second, with the same input, gets the cloud's own
  // answer.
  await play(cloud.url, '/email/bind', { reply: { ok: false, msg: '这个邮箱不能绑定' } });
  await assert.rejects(client.bindEmail(input), { message: '这个邮箱不能绑定' });
  // The refusal is thrown before the reply is merged, so the address is not saved.
  assert.equal(client.readSession()?.user.email, undefined);
  assert.equal((await client.bindEmail(input)).user.email, email);
  assert.equal(client.readSession()?.user.email, email);
  client.logout();
  await assert.rejects(client.bindEmail(input), { code: 'AUTH_REQUIRED' });
});

test('when the service merges two accounts under one phone, the new id is told', async () => {
  const merged: unknown[] = [];
  const { client, signIn } = newDevice(cloud.url, { onUserIdChanged: ({ id }) => merged.push(id) });
  const user = await signIn('13700000099');
  await play(cloud.url, '/email/bind', { reply: { ok: true, user: { ...user, id: 'merged' } } });
  // The code and request id are made up, which is fine because the scripted reply answers in place
  // of a real check.
  await client.bindEmail({ email: 'other@example.com', password: 'p', code: '123456', requestId: 'r' });
  assert.deepEqual([client.readSession()?.user.id, merged], ['merged', ['merged']]);
});

test('the signed-in account confirms something sensitive with a code', async () => {
  const { client } = await signedIn();
  const sent = await client.sendSelfVerifyCode();
  assert.ok(sent.ok && sent.channel === 'sms');
  const phone = String(client.readSession()?.user.phone);
  // A wrong try doesn't use up the code: the right one is still accepted on the next line.
  assert.equal((await client.checkSelfVerifyCode('wrong')).ok, false);
  assert.deepEqual(await client.checkSelfVerifyCode(await codeFor(cloud.url, phone)), { ok: true });
});

// A 404 counts as an unsupported check whether it is the HTTP status or a `statusCode` inside a
// good reply. Digits in the words don't count: "4040" contains 404, but the message is passed on
// as an ordinary failure.
for (const [what, answer, outcome] of [
  ['unknown path', { status: 404, reply: {} }, { message: '服务端暂未启用验证码校验', unsupported: true }],
  ['wrapped 404', { reply: { statusCode: 404 } }, { message: '服务端暂未启用验证码校验', unsupported: true }],
  ['refusal without words', { reply: { ok: false } }, { message: '验证码不正确' }],
  ['failure that speaks of 404', { status: 400, reply: { message: '端口 4040 不通' } }, { message: '端口 4040 不通' }],
] as const) {
  test(`a check that ends in ${/^[aeiou]/.test(what) ? 'an' : 'a'} ${what} says so`, async () => {
    const { client } = await signedIn();
    await play(cloud.url, '/verify/check', answer);
    assert.deepEqual(await client.checkSelfVerifyCode('123456'), { ok: false, ...outcome });
  });
}

test('members are searched by e-mail address or phone', async () => {
  const asked: string[] = [];
  const { client } = await signedIn();
  const { accessToken, user } = client.readSession() ?? {};
  // This device never reaches the cloud. Its fetch notes the path and answers each request with
  // the tokens and user of the real sign-in, which is enough for `login` to succeed.
  const other = newDevice(cloud.url, {
    fetch: async (address) => {
      asked.push(String(address).slice(cloud.url.length));
      return Response.json({ accessToken, user });
    },
  }).client;
  await other.login('a', 'b');
  await other.searchSubAccount(' a+b@c.de ');
  await other.searchSubAccount('13900000000');
  // The login is noted as well, so only searches are compared. The typed spaces are gone, and the
  // plus is sent as %2B because a bare one in a query can be read as a space.
  assert.deepEqual(
    asked.filter((path) => path.includes('search')),
    ['/api/auth/sub-accounts/search?email=a%2Bb%40c.de', '/api/auth/sub-accounts/search?phone=13900000000'],
  );
});

test('a WeChat code is read in either spelling', () => {
  const { normalizeQrResult } = newDevice(cloud.url).client;
  // The service's snake_case spelling, with a numeric id that comes out as text. A missing `ok`
  // counts as true and a missing `render` as 'qrcode'.
  const { ok, loginId, qrImage, render, expiresIn } = normalizeQrResult({
    qr_image: 'data:',
    login_id: 7,
    expires_in: 120,
  });
  assert.deepEqual([ok, loginId, qrImage, render, expiresIn], [true, '7', 'data:', 'qrcode', 120]);
  // The camelCase spelling; without a lifetime the code gets 300 seconds.
  const page = normalizeQrResult({ ok: false, qrImage: 'data:', render: 'page' });
  assert.deepEqual([page.ok, page.render, page.expiresIn], [false, 'page', 300]);
});
