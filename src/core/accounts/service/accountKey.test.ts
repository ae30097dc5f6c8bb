/*
 * Checks how the client finds, makes and remembers an account's model key, and how it reads the
 * keys of other providers. The choice among keys is tested directly, the rest through signed-in
 * devices that talk to one local cloud. Replies set with `play` stand in for the cloud's own, and
 * the requests it received show what the client really asked. As the tests share that cloud, each
 * signs in a user of its own.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { type Cloud, startCloud } from '../../../../cloud/server.ts';
import { pickAccountApiKey } from './accountKey.ts';
import { type Device, newDevice, play, requestsTo } from './testing/newDevice.ts';

let cloud: Cloud;
before(async () => {
  cloud = await startCloud({ folder: mkdtempSync(join(tmpdir(), 'cloud-')), port: 0, control: true });
});
after(() => cloud.close());

let accounts = 0;
async function signedIn(): Promise<Device> {
  const device = newDevice(cloud.url);
  await device.signIn(`user${++accounts}`);
  return device;
}
/**
 * The list also holds requests from earlier tests, so a test compares with a count taken before or
 * looks at the last entry.
 */
const keyRequests = async () => (await requestsTo(cloud.url, '/api/tokens')).map(({ method }) => method);

/**
 * A key that passes each check on its own; most rows below spoil one field of it.
 */
const may = { key: 'sk-may', unlimitedQuota: true, status: 'enabled', createdAt: '2025-05-01' };
for (const [what, keys, picked] of [
  ['the oldest', [may, { token: 'sk-march', unlimited: true, createdAt: '2025-03-01' }], 'sk-march'],
  [
    'by id without dates',
    [
      { ...may, createdAt: '', id: 2 },
      { key: 'sk-1', unlimited: true, _id: '1' },
    ],
    'sk-1',
  ],
  ['none that is switched off', [{ ...may, status: null }], null],
  ['none that is deleted', [{ ...may, deletedAt: '2025-06-01' }], null],
  ['none that has expired', [{ ...may, expiredAt: '2025-06-01' }], null],
  ['none with a limit', [{ ...may, unlimitedQuota: 'true' }], null],
  ['none of another kind', [{ ...may, key: 'pk-may' }, null], null],
] as const) {
  // The date is fixed at July 2025, so an expiry in June is over. With no readable dates the ids
  // decide, and `'1'` comes before `'2'`. A status of null counts as switched off, while a missing
  // one counts as enabled.
  test(`of an account's keys the client picks ${what}`, () => {
    assert.equal(pickAccountApiKey(keys, Date.parse('2025-07-01')), picked);
  });
}

test('the account key is asked for once and then known', async () => {
  const { client } = await signedIn();
  const before = (await keyRequests()).length;
  // The two calls start together and share one question. The third is answered from the session,
  // so there is one request in all.
  const [one, other] = await Promise.all([client.ensureDefaultApiKey(), client.ensureDefaultApiKey()]);
  assert.match(one ?? '', /^sk-local-/);
  assert.equal(other, one);
  assert.equal(await client.ensureDefaultApiKey(), one);
  assert.equal(client.readSession()?.defaultApiKey, one);
  assert.equal((await keyRequests()).length, before + 1);
  await play(cloud.url, '/api/tokens', { reply: { data: [may] } });
  // The saved key is still there, but `refresh` passes over it and takes the one now listed.
  assert.equal(await client.ensureDefaultApiKey({ refresh: true }), 'sk-may');
});

test('a key is made only when the list is known to hold none', async () => {
  const { client } = await signedIn();
  // A failed request and a reply whose `data` isn't a list both leave open whether a key exists.
  // The last request must therefore still be the GET, with no POST after it.
  const unreadable = [{ reply: {}, status: 502 }, { reply: { data: 'none' } }];
  for (const reply of unreadable) {
    await play(cloud.url, '/api/tokens', reply);
    assert.equal(await client.ensureDefaultApiKey(), null);
    assert.equal((await keyRequests()).at(-1), 'GET');
  }
  // The first reply answers the GET with an empty list, the second answers the POST that follows.
  await play(cloud.url, '/api/tokens', { reply: [] }, { reply: { data: { key: 'sk-new' } } });
  assert.equal(await client.ensureDefaultApiKey(), 'sk-new');
  const { method, body } = (await requestsTo(cloud.url, '/api/tokens')).at(-1) ?? {};
  assert.deepEqual(
    [method, body],
    ['POST', { name: 'Quorvane Desktop 默认 Key', unlimitedQuota: true, group: 'auto' }],
  );
});

test('a key never reaches the session of somebody who signed in meanwhile', async () => {
  const { client, signIn, beforeNextReply } = await signedIn();
  // The other person signs in while the key list is on its way, so the key found belongs to a
  // session that is no longer saved.
  beforeNextReply(() => signIn('somebody-else'));
  assert.equal(await client.ensureDefaultApiKey(), null);
  assert.equal(client.readSession()?.defaultApiKey, undefined);
});

test('keys of other providers are read in every spelling, and not asked for again where there are none', async () => {
  const { client } = await signedIn();
  const entries = [
    { provider: 'a', apiKey: ' k ', expires_at: 2, base_url: 'https://a.example' },
    { providerId: 'b', api_key: 'k', expiresAt: 3, model: 'm' },
    { provider: 'no key' },
    'no record',
  ];
  await play(cloud.url, '/user/api-keys', { reply: { keys: entries } }, { reply: {}, status: 404 });
  // `expires_at` counts seconds, so 2 becomes 2000, while `expiresAt` is in milliseconds already
  // and stays 3. Entries without a key or that are no record are left out.
  assert.deepEqual(await client.fetchUserApiKeys(), [
    { provider: 'a', apiKey: 'k', baseUrl: 'https://a.example', expiresAt: 2000 },
    { provider: 'b', apiKey: 'k', model: 'm', expiresAt: 3 },
  ]);
  assert.deepEqual(await client.fetchUserApiKeys(), []);
  // The 404 before was the last reply set up, so another request would reach the cloud's own
  // answer. An empty list shows that none was sent.
  assert.deepEqual(await client.fetchUserApiKeys(), [], 'the real answer would hold one');
});
