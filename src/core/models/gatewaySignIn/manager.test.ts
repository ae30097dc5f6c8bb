/*
 * Plays whole sign-ins against a small HTTP server that stands for the company's gateway. A
 * manager's login opens the authorize page with a plain fetch, the redirect leads to the manager's
 * own callback server, and the code is then exchanged at the token address. Tests steer this
 * through shared state: gateway.answer changes the reply, gateway.meanwhile makes something happen
 * before it, and clock.now moves time. The list named used shows which tokens reached the models,
 * with an empty string for a withdrawal. The gateway is reset before each test, so they must not
 * run side by side.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text as textOf } from 'node:stream/consumers';
import { after, beforeEach, test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { Loose } from '../../../base/loose.ts';
import { AccountScope } from '../../accounts/accountScope.ts';
import { SealedFields } from '../../accounts/sealedFields.ts';
import { emptyDevice } from '../../accounts/testing/homes.ts';
import { GatewayOAuthManager, type GatewayOAuthNeeds } from './manager.ts';

const ann = '0123456789abcdef';
const ben = 'fedcba9876543210';
const HOUR_MS = 3_600_000;

/** A company's gateway: its sign-in page agrees at once, and each token has the number of its request. */
const gateway = {
  asked: [] as Loose[],
  challenge: '',
  // What it returns replaces the defaults one by one: status 200 and a pair of numbered tokens.
  answer: (): { status?: number; body?: unknown } => ({}),
  // Runs after a token request has been noted and before it is answered.
  meanwhile: (): unknown => undefined,
};
const server = createServer(async (request, response) => {
  const { pathname, searchParams } = new URL(request.url ?? '', 'http://gateway');
  if (pathname === '/authorize') {
    // Kept so that a test can hold it against the verifier that comes later with the code.
    gateway.challenge = searchParams.get('code_challenge') ?? '';
    const back = new URL(searchParams.get('redirect_uri') ?? '');
    back.search = new URLSearchParams({ code: 'code', state: searchParams.get('state') ?? '' }).toString();
    response.writeHead(302, { location: back.href }).end();
    return;
  }
  gateway.asked.push(Object.fromEntries(new URLSearchParams(await textOf(request))));
  // Taken before the pause below, because a sign-in during that pause sends a request too. The
  // renewal then keeps number 2 and the new sign-in gets 3.
  const count = gateway.asked.length;
  await gateway.meanwhile();
  const tokens = { access_token: `access-${count}`, refresh_token: `refresh-${count}`, expires_in: 3600 };
  const { status = 200, body = tokens } = gateway.answer();
  response.writeHead(status).end(JSON.stringify(body));
});
// The port is chosen by the system, and the addresses below can be built only once it is known.
await once(server.listen(0, '127.0.0.1'), 'listening');
after(() => server.close().closeAllConnections());
// Changes the object in place, since the server's handler holds on to it. The challenge needs no
// reset: each visit to the authorize page overwrites it.
beforeEach(() => Object.assign(gateway, { asked: [], answer: () => ({}), meanwhile: () => undefined }));

const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
/**
 * Plain http is accepted here because the host is this computer.
 */
const config = { mode: 'oauth', authorizeUrl: `${address}/authorize`, tokenUrl: `${address}/token`, clientId: 'app' };
const noKeychain = { available: () => false, seal: () => Buffer.alloc(0), unseal: () => '' };

/** A start of the application; its models note which token they have. */
function start(device = emptyDevice(), more: Partial<GatewayOAuthNeeds> = {}) {
  const scope = new AccountScope(device);
  scope.setActiveAccountKey(ann);
  // An object rather than a number, so that a test can move the time that the manager reads.
  const clock = { now: Date.now() };
  const used: string[] = [];
  const manager = new GatewayOAuthManager({
    scope,
    sealedFields: new SealedFields({ folder: device, secrets: noKeychain, log: silentLog }),
    policy: () => ({}),
    // fetch follows the redirect, so the callback has been answered by the time this returns, and
    // ok tells how that went.
    openExternal: async (page) => (await fetch(page)).ok,
    fetch,
    onStatus: () => {},
    log: silentLog,
    now: () => clock.now,
    ...more,
  });
  // Subscribed after the first account is set, so that only later changes reset the manager.
  scope.onAccountKeyChange(() => manager.resetForAccount());
  manager.attachRuntime(async (_, token, isWanted) => {
    // A token that is no longer wanted when it arrives isn't noted.
    if (isWanted()) used.push(token);
  });
  return { device, scope, clock, used, manager };
}

async function signedIn(more: Partial<GatewayOAuthNeeds> = {}) {
  const started = start(emptyDevice(), more);
  await started.manager.saveConfig('openai', config);
  // Spaces and capitals are there on purpose: the status must still come back under "openai".
  await started.manager.login(' OpenAI ');
  return started;
}

test('whoever signs in with the browser has a token for the models, also after a restart, sealed on disk', async () => {
  const { device, manager, used } = await signedIn();
  // The verifier differs with each sign-in, so it is taken out of the form and checked by itself.
  const [{ code_verifier: verifier, ...form } = {}] = gateway.asked;
  // PKCE with S256: the challenge sent to the authorize page is the SHA-256 of the verifier in
  // base64url.
  assert.equal(createHash('sha256').update(String(verifier)).digest('base64url'), gateway.challenge);
  assert.partialDeepStrictEqual(form, { grant_type: 'authorization_code', code: 'code', client_id: 'app' });
  assert.deepEqual(used, ['access-1']);
  assert.partialDeepStrictEqual(manager.list(), [
    { provider: 'openai', state: 'logged_in', canRefresh: true, loginInProgress: false },
  ]);
  const tokenFile = readFileSync(`${device}/accounts/${ann}/model-gateway-auth/tokens.json`, 'utf8');
  assert.doesNotMatch(tokenFile, /access-1|refresh-1/);

  // Starts over on the same folder. The stored token reaches the models, and the count of requests
  // stays at 1.
  const restarted = start(device);
  await restarted.manager.restoreAll();
  assert.deepEqual([restarted.used, gateway.asked.length], [['access-1'], 1]);
});

test('a callback of somebody else is refused, and the sign-in goes on', async () => {
  const seen: number[] = [];
  const openExternal = async (page: string) => {
    const back = new URL(new URL(page).searchParams.get('redirect_uri') ?? '');
    // A wrong path gives 404, a wrong state 400. The refusal without a state gives 400 as well,
    // but must not end the sign-in that is still waiting.
    for (const stranger of ['/other', '/callback?code=x&state=x', '/callback?error=access_denied']) {
      seen.push((await fetch(new URL(stranger, back))).status);
    }
    return (await fetch(page)).ok;
  };
  const { manager } = await signedIn({ openExternal });
  assert.deepEqual([seen, manager.status('openai').state], [[404, 400, 400], 'logged_in']);
});

test('a second sign-in takes the place of the first, and people can give up', async () => {
  const waiting = Promise.withResolvers<void>();
  // Says that the page was opened but never visits it, so a sign-in stays open until something
  // ends it.
  const openExternal = async () => {
    waiting.resolve();
    return true;
  };
  const { manager } = start(emptyDevice(), { openExternal });
  await manager.saveConfig('openai', config);
  const first = manager.login('openai');
  const second = manager.login('openai');
  await assert.rejects(first, { kind: 'cancelled' });
  await waiting.promise;
  assert.equal(manager.status('openai').loginInProgress, true);
  manager.cancelLogin('openai');
  await assert.rejects(second, { kind: 'cancelled' });
  assert.partialDeepStrictEqual(manager.status('openai'), { loginInProgress: false, lastError: '登录已取消' });
});

test('all who need a token that is about to expire wait for one renewal', async () => {
  const { clock, manager, used } = await signedIn();
  // The token was given for 3600 seconds, so one hour brings it exactly to its end.
  clock.now += HOUR_MS;
  gateway.answer = () => ({ body: { access_token: 'renewed' } });
  assert.deepEqual(await Promise.all([manager.ensureFresh('openai'), manager.ensureFresh('openai')]), [
    'renewed',
    'renewed',
  ]);
  // One request for the sign-in and one for the renewal that both callers share.
  assert.deepEqual([gateway.asked.length, used.at(-1)], [2, 'renewed']);
  // Without a new refresh token the old one stays; without an end the token stays good.
  clock.now += 1000 * HOUR_MS;
  assert.equal(await manager.ensureFresh('openai'), 'renewed');
  assert.partialDeepStrictEqual(manager.status('openai'), { state: 'logged_in', canRefresh: true });
});

test('a turn after a night begins with a renewed token, or with what people can do', async () => {
  const { clock, manager, used } = await signedIn();
  // A provider with no gateway set up must let the turn begin without an error.
  await manager.readyForTurn('deepseek');
  clock.now += 12 * HOUR_MS;
  await manager.readyForTurn('OpenAI');
  assert.equal(used.at(-1), 'access-2');
  clock.now += 12 * HOUR_MS;
  // Two different hints are expected: while a sign-in exists the message speaks of renewing, and
  // after signing out it speaks of signing in.
  gateway.answer = () => ({ status: 503, body: 'down' });
  await assert.rejects(manager.readyForTurn('openai'), { kind: 'auth', message: /续期/ });
  await manager.logout('openai');
  await assert.rejects(manager.readyForTurn('openai'), { kind: 'auth', message: /登录/ });
});

// The last column parts two kinds of failure: "reauth_required" when only a new sign-in helps,
// "expired" when a later attempt may still succeed. The status code alone doesn't decide, since
// 400 appears with both.
for (const [what, answer, state] of [
  ['no reason', { status: 400, body: {} }, 'reauth_required'],
  ['a sign-in that it no longer knows', { status: 401, body: { error: 'invalid_grant' } }, 'reauth_required'],
  ['tokens of another type', { body: { access_token: 'a', token_type: 'mac' } }, 'reauth_required'],
  ['a passing trouble', { status: 400, body: { error: 'temporarily_unavailable' } }, 'expired'],
  ['its own failure', { status: 503, body: 'down' }, 'expired'],
  ['no usable token', { body: { access_token: 'a b' } }, 'expired'],
] as const) {
  test(`after a renewal that was answered with ${what}, the gateway is "${state}"`, async () => {
    const { clock, manager, used } = await signedIn();
    clock.now += HOUR_MS;
    gateway.answer = () => answer;
    // Awaited without a catch: a failed renewal has to show in the status, not as an error of the
    // restore.
    await manager.restoreAll();
    const status = manager.status('openai');
    assert.equal(status.state, state);
    assert.ok(status.lastError);
    // A sign-in that is lost withdraws the token with an empty string. After a passing failure the
    // models keep what they have.
    assert.deepEqual(used, state === 'expired' ? ['access-1'] : ['access-1', '']);

    gateway.answer = () => ({});
    await manager.login('openai');
    assert.partialDeepStrictEqual(manager.status('openai'), { state: 'logged_in' });
    assert.equal(manager.status('openai').lastError, undefined);
  });
}

// Each event happens while the gateway still holds back its answer to a renewal. After the account
// signs out, its stored token remains readable as access-1. The new sign-in ends with access-3,
// because the renewal had already taken number 2.
for (const [what, happens, tokenAfterwards] of [
  ['another account came in', ({ scope }) => scope.setActiveAccountKey(ben), undefined],
  ['the account signed out', ({ manager }) => manager.resetForAccount(), 'access-1'],
  ['the person signed out of the gateway', ({ manager }) => manager.logout('openai'), undefined],
  ['the person signed in anew', ({ manager }) => manager.login('openai'), 'access-3'],
] as const satisfies readonly (readonly [
  string,
  (started: ReturnType<typeof start>) => unknown,
  string | undefined,
])[]) {
  test(`a renewal that ends after ${what} changes nothing any more`, async () => {
    const started = await signedIn();
    const { clock, manager, used } = started;
    clock.now += HOUR_MS;
    gateway.meanwhile = async () => {
      // Clears itself first, otherwise the token request of a new sign-in would set off the same
      // event again.
      gateway.meanwhile = () => undefined;
      await happens(started);
    };
    await assert.rejects(manager.ensureFresh('openai'), { kind: 'cancelled' });
    assert.equal(manager.readTokens('openai')?.accessToken, tokenAfterwards);
    assert.ok(!used.includes('access-2'));
  });
}

test('a token that lives for weeks is renewed once, shortly before its end', async (t) => {
  // Timers and the date are mocked together, so that a tick moves both the schedule and the time
  // the manager compares.
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const dayMs = 24 * HOUR_MS;
  // Forty days are 3,456,000,000 ms, more than the 2,147,483,647 that a single setTimeout can
  // hold, so one timer can't span the wait.
  const answers = [{ access_token: 'first', refresh_token: 'r', expires_in: 40 * 86_400 }, { access_token: 'second' }];
  // There are just two answers, one for the sign-in and one for the renewal. Any further request
  // would fail.
  const request = async () => Response.json(answers.shift());
  const { manager, used } = await signedIn({ fetch: request, now: () => Date.now() });
  const pass = async (ms: number) => {
    t.mock.timers.tick(ms);
    // setImmediate isn't mocked, so this waits a real turn of the event loop in which the work
    // begun by a timer can go on.
    await new Promise(setImmediate);
  };
  // Passes 39 of the 40 days, after which the first token must still be in use.
  for (let day = 1; day < 40; day++) await pass(dayMs);
  assert.deepEqual(used.at(-1), 'first');
  // Stops 30 seconds before the end, by which time the renewal must have happened.
  await pass(dayMs - 30_000);
  assert.deepEqual([used.at(-1), manager.status('openai').state], ['second', 'logged_in']);
});

// Another scope keeps the sign-in. Another client or another mode ends it, and the models get an
// empty token.
for (const [change, state] of [
  [{ scope: 'models' }, 'logged_in'],
  [{ clientId: 'other' }, 'logged_out'],
  [{ mode: 'api_key' }, 'logged_out'],
] as const) {
  test(`after a change of ${Object.keys(change)} people are "${state}"`, async () => {
    const { manager, used } = await signedIn();
    assert.equal((await manager.saveConfig('openai', change)).state, state);
    assert.equal(used.at(-1), state === 'logged_in' ? 'access-1' : '');
  });
}

test('what the company decides is in force, and only that value can be saved', async () => {
  const policy = (provider: string) => (provider === 'openai' ? { mode: 'oauth', clientId: 'company' } : {});
  const { manager } = start(emptyDevice(), { policy });
  // The value differs from the company's, so the save is refused.
  await assert.rejects(manager.saveConfig('openai', { clientId: 'mine' }), { kind: 'policy_locked' });
  // Listed although nothing is stored for it, because the company decides fields of it.
  assert.partialDeepStrictEqual(manager.list(), [{ provider: 'openai', policyForced: true }]);
  // Repeating the company's own value is allowed, and the scope, which it leaves open, is saved
  // along with it.
  const status = await manager.saveConfig('openai', { clientId: 'company', scope: 'models' });
  assert.partialDeepStrictEqual(status, {
    config: { mode: 'oauth', clientId: 'company', scope: 'models' },
    policyForced: true,
  });
  await assert.rejects(manager.saveConfig('a\nb', {}), { code: 'PROVIDER_UNKNOWN' });
});
