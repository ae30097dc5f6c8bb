import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, beforeEach, mock, test } from 'node:test';
import { type Cloud, startCloud } from '../../../../cloud/server.ts';
import type { Loose } from '../../../base/loose.ts';
import { newDevice, play, requestsTo } from './testing/newDevice.ts';

const ME = '/api/auth/me';
const REFRESH = '/api/auth/refresh';
const refusal = { status: 401, reply: { message: '账号已在别处停用' } };
const outage = { status: 502, reply: {} };

let cloud: Cloud;
before(async () => {
  cloud = await startCloud({ folder: mkdtempSync(join(tmpdir(), 'cloud-')), port: 0, control: true });
});
after(() => cloud.close());
beforeEach(() => mock.method(console, 'warn', () => {}));

let phones = 13800000000;

/** Somebody new, signed in. */
async function signedIn() {
  const evictions: string[] = [];
  const refreshed: (Loose | null)[] = [];
  const device = newDevice(cloud.url, {
    onSessionEvicted: (message) => evictions.push(message),
    onIdentityRefreshed: (user) => refreshed.push(user),
  });
  const phone = String(phones++);
  await device.signIn(phone);
  refreshed.length = 0;
  return { ...device, phone, evictions, refreshed };
}

const asked = async (path: string) => (await requestsTo(cloud.url, path)).length;

test('a refused access token is renewed, and the user is read with the new one', async () => {
  const { client, phone, refreshed } = await signedIn();
  const oldToken = client.readSession()?.accessToken;
  await play(cloud.url, ME, refusal, refusal);
  const user = await client.fetchMe();
  assert.equal(user?.phone, phone);
  assert.notEqual(client.readSession()?.accessToken, oldToken);
  assert.equal(refreshed.length, 1);
});

test('a refused renewal signs out with the words of the service', async () => {
  const { client, evictions } = await signedIn();
  await play(cloud.url, ME, refusal);
  await play(cloud.url, REFRESH, refusal);
  assert.equal(await client.tryRefreshAndMe(), null);
  assert.equal(client.readSession(), null);
  assert.deepEqual(evictions, ['账号已在别处停用']);
});

test('a session past its greatest age ends, whoever notices it, and tells so once', async () => {
  const { client, evictions } = await signedIn();
  const session = client.readSession();
  const user = { ...session?.user, sessionMaxAgeDays: 7 };
  client.writeSession({ accessToken: 'a', refreshToken: '', user, loginAt: Date.now() - 8 * 86_400_000 });
  assert.equal(await client.fetchMe(), null);
  assert.equal(client.readSession(), null);
  assert.deepEqual(evictions, ['登录已过期，请重新登录']);
});

test('a refused token without a way to renew it signs out', async () => {
  const { client, evictions } = await signedIn();
  const session = client.readSession();
  assert.ok(session);
  client.writeSession({ ...session, refreshToken: '' });
  await play(cloud.url, ME, refusal);
  assert.equal(await client.tryRefreshAndMe(), null);
  assert.deepEqual(evictions, ['登录已失效，请重新登录']);
});

test('a service that is down signs nobody out', async () => {
  const { client, phone, evictions } = await signedIn();
  await play(cloud.url, ME, outage, outage, refusal);
  await play(cloud.url, REFRESH, outage);
  assert.equal((await client.fetchMe())?.phone, phone);
  assert.equal((await client.tryRefreshAndMe())?.user.phone, phone);
  assert.equal(await client.tryRefreshAndMe(), null);
  assert.equal(client.readSession()?.user.phone, phone);
  assert.deepEqual(evictions, []);
});

for (const page of ['<html>Blocked by your company</html>', '']) {
  test(`a web filter that answers "${page}" signs nobody out`, async () => {
    let isFiltered = false;
    const evictions: string[] = [];
    const { client, signIn } = newDevice(cloud.url, {
      fetch: async (...request) => (isFiltered ? new Response(page, { status: 403 }) : fetch(...request)),
      onSessionEvicted: (message) => evictions.push(message),
    });
    const phone = String(phones++);
    await signIn(phone);
    isFiltered = true;
    assert.equal((await client.fetchMe())?.phone, phone);
    assert.equal(await client.tryRefreshAndMe({ forceTokenRefresh: true }), null);
    assert.deepEqual([client.readSession()?.user.phone, evictions], [phone, []]);
  });
}

test('callers share one request, but not with the account before', async () => {
  const { client, signIn } = await signedIn();
  const before = await asked(ME);
  const [one, other] = [client.fetchMe(), client.fetchMe()];
  assert.equal(await one, await other);
  assert.equal((await asked(ME)) - before, 1);
  const late = client.fetchMe();
  const phone = String(phones++);
  await signIn(phone);
  await late;
  assert.equal((await client.fetchMe())?.phone, phone);
});

test('a renewal that ends after a sign-out brings nobody back', async () => {
  const { client, beforeNextReply, refreshed } = await signedIn();
  beforeNextReply(() => client.logout());
  assert.equal(await client.tryRefreshAndMe({ forceTokenRefresh: true }), null);
  assert.equal(client.readSession(), null);
  assert.deepEqual(refreshed, []);
});

test('a renewal that is refused because the password changed meanwhile leaves the new session', async () => {
  const { client, beforeNextReply, evictions } = await signedIn();
  await play(cloud.url, REFRESH, refusal);
  beforeNextReply(() => client.changePassword({ newPassword: 'another secret' }));
  const session = await client.tryRefreshAndMe({ forceTokenRefresh: true });
  assert.ok(session);
  assert.equal(session.accessToken, client.readSession()?.accessToken);
  assert.deepEqual(evictions, []);
});

test('a user record keeps tokens that were renewed while it was on its way', async () => {
  const { client, beforeNextReply } = await signedIn();
  let renewed: string | undefined;
  beforeNextReply(async () => {
    renewed = (await client.tryRefreshAndMe({ forceTokenRefresh: true }))?.accessToken;
  });
  await client.fetchMe();
  assert.equal(client.readSession()?.accessToken, renewed);
});

for (const reply of [{}, { error: 'busy' }, [], { id: 'somebody else', displayName: 'X' }]) {
  test(`${JSON.stringify(reply)} changes nothing about the user`, async () => {
    const { client } = await signedIn();
    const user = client.readSession()?.user;
    assert.equal(client.applyMePayload(reply), false);
    assert.deepEqual(client.readSession()?.user, user);
  });
}

test('an account that the service merged elsewhere takes its new id along', async () => {
  const owners: unknown[] = [];
  const { client, signIn } = newDevice(cloud.url, { onUserIdChanged: ({ id }) => owners.push(id) });
  const phone = String(phones++);
  await signIn(phone);
  assert.equal(client.applyMePayload({ id: 'merged', phone }), true);
  assert.deepEqual([client.readSession()?.user.id, owners], ['merged', ['merged']]);
});

test('an operation that was begun for one account never runs for the next', async () => {
  const { client, beforeNextReply } = await signedIn();
  await play(cloud.url, '/email/bind', refusal);
  const before = await asked('/email/bind');
  beforeNextReply(() => client.loginByIdentifier(String(phones++), 'secret'));
  const binding = { email: 'ann@example.com', password: 'hers', code: '123456', requestId: 'r' };
  await assert.rejects(client.bindEmail(binding), { code: 'AUTH_ACCOUNT_CHANGED' });
  assert.equal((await asked('/email/bind')) - before, 1);
});

test('an operation that meets an expired token runs again, once', async () => {
  const { client } = await signedIn();
  const path = '/api/user/api-keys';
  const operation = () => client.apiRequest('GET', path, { bearer: client.readSession()?.accessToken ?? '' });
  await play(cloud.url, path, refusal);
  assert.ok(Array.isArray(await client.withRetryOn401(operation)));
  await play(cloud.url, path, refusal, refusal);
  await assert.rejects(client.withRetryOn401(operation), { code: 'AUTH_TOKEN_INVALID' });
  await play(cloud.url, path, { ...refusal, status: 403 });
  await assert.rejects(client.withRetryOn401(operation), { status: 403 });
});
