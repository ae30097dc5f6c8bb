/*
 * Runs ConnectorSignIn against a small made-up world whose clock moves only when the code under
 * test waits, so minutes of polling pass at once. The table gives each world a moment when the
 * page closes and one when the credentials come, and checks the answer, its message and how late
 * it came. The last test asks for the page again, with and without one open.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { OauthStatus } from '../../bridge/requests/connectors.ts';
import { ConnectorSignIn, OAUTH_POLL_MS, OAUTH_TOKEN_GRACE_MS } from './signIn.ts';

/**
 * The five minutes that the message about an expired page speaks of.
 */
const PAGE_FOR_MS = 300_000;

/** The page opens with the agent's turn, closes at `closesAt`, and the credentials come at `signedInAt`. */
function open({ closesAt = 0, signedInAt = Number.POSITIVE_INFINITY, turnFails = false }) {
  // Shared by the functions below, so that page, credentials and clock agree on the time.
  let now = 0;
  const opened: string[] = [];
  const state = (): OauthStatus['state'] => (now >= signedInAt ? 'logged_in' : 'logged_out');
  const signIn = new ConnectorSignIn({
    connectors: {
      clearAgentPark: () => {},
      oauthStatus: () => ({ state: state(), canRefresh: false }),
      // With `closesAt` 0 there is never a page. The expiry stays at 300,000 even if the page
      // closes sooner, which is how a closed page differs from an expired one.
      oauthLoginPage: () =>
        now < closesAt ? { url: 'https://crm.example/', expiresAt: PAGE_FOR_MS, pid: 1 } : undefined,
    },
    askAgent: async () => {
      if (turnFails) throw new Error('no model');
    },
    openPage: (url) => opened.push(url),
    now: () => now,
    // Without this step forward the polling loop would never end.
    wait: async (milliseconds) => {
      now += milliseconds;
    },
  });
  return { signIn, opened, time: () => now };
}

// A page that closes at 9000 is last seen at 8000, so polling goes on until 13,000, and
// credentials at 11,000 are still in time. The page that nobody uses is last seen at 299,000 with
// 1000 left, which is within two polls of its expiry and so counts as expired. Without any page,
// polling stops at once.
for (const [what, world, ok, message, latest] of [
  ['a token that is there already', { signedInAt: 0 }, true, undefined, 0],
  ['credentials that come after the page has closed', { closesAt: 9000, signedInAt: 11_000 }, true, undefined, 11_000],
  ['a page that people close', { closesAt: 9000 }, false, /在浏览器里完成/, 9000 + OAUTH_TOKEN_GRACE_MS],
  ['a page that nobody uses', { closesAt: PAGE_FOR_MS }, false, /已过期/, PAGE_FOR_MS + OAUTH_TOKEN_GRACE_MS],
  ['an agent that has no model', { turnFails: true }, false, /no model/, 0],
  ['a service without a page', {}, false, /在浏览器里完成/, 0],
] as const) {
  test(`signing in with ${what}`, async () => {
    const { signIn, time } = open(world);
    const answer = await signIn.signIn('crm');
    assert.equal(answer.ok, ok);
    if (message) assert.match(answer.message ?? '', message);
    // One poll of slack, since the clock moves in whole polls.
    assert.ok(time() <= latest + OAUTH_POLL_MS, `${time()}`);
  });
}

// Nothing waits here, so the clock stays at 0 and a page that closes at 1 is open. In the second
// world no sign-in is running, hence the message to start anew.
test('the page can be opened again as long as it waits', async () => {
  const waiting = open({ closesAt: 1 });
  assert.deepEqual((await waiting.signIn.reopenPage('crm')).pending, true);
  assert.deepEqual(waiting.opened, ['https://crm.example/']);
  const { message, pending } = await open({}).signIn.reopenPage('crm');
  assert.deepEqual([pending, message], [false, '现在没有等待中的登录页，请点登录重新发起']);
});
