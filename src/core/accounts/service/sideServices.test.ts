/*
 * Runs the side services of a client against a cloud server started for this file in a temporary
 * folder. A test makes a device, signs in where an account is needed, sets the service's next
 * reply with `play`, and then checks what the client returns or which request arrived. All tests
 * share the one cloud, so each uses an address of its own and looks only at the latest request to
 * a path.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { type Cloud, startCloud } from '../../../../cloud/server.ts';
import { newDevice, play, requestsTo } from './testing/newDevice.ts';

let cloud: Cloud;
before(async () => {
  cloud = await startCloud({ folder: mkdtempSync(join(tmpdir(), 'cloud-')), port: 0, control: true });
});
after(() => cloud.close());

const mail = { to: ['a@b.c'], subject: 's', text: 't' };

// The feedback reply carries no `ok`, and the result still says true, because `submitFeedback`
// takes only an explicit false as a refusal.
test('without an account only feedback is sent', async () => {
  const { client } = newDevice(cloud.url);
  assert.match((await client.relaySendMail(mail)).message ?? '', /^AUTH_REQUIRED/);
  assert.deepEqual(
    [await client.relayMailQuota(), await client.fetchSolutionEvents(), await client.growthListNotifications()],
    [null, null, null],
  );
  await assert.rejects(client.growthSubmitSurvey({}), /未登录/);
  await play(cloud.url, '/api/feedback', { reply: { ticketId: 'f1' } });
  assert.deepEqual(await client.submitFeedback({ text: '好' }), { ok: true, ticketId: 'f1' });
});

// The second reply has no `ok` either, but here that means not sent.
test('a mail counts as sent only when the service says so', async () => {
  const { client, signIn } = newDevice(cloud.url);
  await signIn('ann@example.com');
  await play(cloud.url, '/api/mail/send', { reply: { ok: true, accepted: ['a@b.c'] } });
  assert.deepEqual(await client.relaySendMail(mail), { ok: true, accepted: ['a@b.c'] });
  await play(cloud.url, '/api/mail/send', { reply: { message: '今天的额度用完了' } });
  assert.deepEqual(await client.relaySendMail(mail), { ok: false, message: '今天的额度用完了' });
});

// The reply names no cursor, so the 'e5' that was asked with comes back and the place is not lost.
// The 50 in the query is the default limit.
test('news of solutions go on where the last ones ended', async () => {
  const { client, signIn } = newDevice(cloud.url);
  await signIn('ben@example.com');
  await play(cloud.url, '/api/solutions/events', { reply: { events: [{ id: 1 }], hasMore: true } });
  const page = await client.fetchSolutionEvents('e5');
  assert.partialDeepStrictEqual(page, { events: [{ id: 1 }], cursor: 'e5', hasMore: true, enabledSolutionIds: [] });
  assert.equal((await requestsTo(cloud.url, '/api/solutions/events')).at(-1)?.path.endsWith('limit=50&since=e5'), true);
  await play(cloud.url, '/api/solutions/events', { status: 500, reply: {} });
  assert.equal(await client.fetchSolutionEvents(), null);
});

// Each pair is the limit asked for and the one sent: 0 is raised to 1, 12.7 is cut to 12, 500 is
// held at 100.
for (const [asked, sent] of [
  [0, 1],
  [12.7, 12],
  [500, 100],
] as const) {
  test(`${asked} notes are asked for as ${sent}`, async () => {
    const { client, signIn } = newDevice(cloud.url);
    await signIn('cleo@example.com');
    await play(cloud.url, '/api/notifications', { reply: { items: [] } });
    await client.growthListNotifications(asked);
    assert.match((await requestsTo(cloud.url, '/api/notifications')).at(-1)?.path ?? '', new RegExp(`limit=${sent}$`));
  });
}
