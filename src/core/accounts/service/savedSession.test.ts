import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, mock, test } from 'node:test';
import { localConfigKeyPath } from '../../../base/localSeal.ts';
import { silentLog } from '../../../base/log/log.ts';
import type { Loose } from '../../../base/loose.ts';
import { SealedFields } from '../sealedFields.ts';
import type { ProviderConfig } from './providerConfigs.ts';
import { SESSION_FILENAME, savedSession } from './savedSession.ts';

const DAY_MS = 86_400_000;
const noKeychain = { available: () => false, seal: () => Buffer.alloc(0), unseal: () => '' };

/** One computer: `start` is the application starting on it. */
function computer() {
  const root = mkdtempSync(join(tmpdir(), 'session-'));
  let home = root;
  const received: (readonly ProviderConfig[])[] = [];
  const start = () =>
    savedSession(
      {
        sessionDirResolver: () => home,
        sealedFields: new SealedFields({ folder: root, secrets: noKeychain, log: silentLog }),
        onProviderConfigs: (configs) => received.push(configs),
      },
      { written: () => {}, ended: () => {}, expired: () => {} },
    );
  const path = join(root, SESSION_FILENAME);
  const moveTo = (name: string) => {
    home = join(root, name);
  };
  return { root, path, start, moveTo, received, stored: () => JSON.parse(readFileSync(path, 'utf8')) };
}

const sessionOf = (user: Loose, accessToken = `token of ${user.id}`) => ({
  accessToken,
  refreshToken: 'refresh',
  user,
});
const stay = () => {};

beforeEach(() => mock.method(console, 'warn', () => {}));

test('a session survives a restart, with its secrets sealed and for the owner only', () => {
  const { path, start } = computer();
  start().beginSession({ ...sessionOf({ id: 'a' }), defaultApiKey: 'sk-1' }, stay);
  assert.doesNotMatch(readFileSync(path, 'utf8'), /token of a|"refresh"|sk-1/);
  if (process.platform !== 'win32') assert.equal(statSync(path).mode & 0o777, 0o600);
  const session = start().readSession();
  assert.deepEqual([session?.accessToken, session?.defaultApiKey, session?.user], ['token of a', 'sk-1', { id: 'a' }]);
});

test('the session lies in the home that the sign-in chose', () => {
  const { start, moveTo, path } = computer();
  const saved = start();
  saved.beginSession(sessionOf({ id: 'a' }), stay);
  saved.beginSession(sessionOf({ id: 'b' }), () => moveTo('b'));
  assert.equal(saved.readSession()?.user.id, 'b');
  assert.equal(JSON.parse(readFileSync(path, 'utf8')).user.id, 'a');
});

test('only a sign-in brings a session back after a sign-out', () => {
  const saved = computer().start();
  assert.equal(saved.writeSession(sessionOf({ id: 'a' })), false);
  saved.beginSession(sessionOf({ id: 'a' }), stay);
  const epoch = saved.sessionEpoch();
  saved.clearSession();
  assert.equal(saved.writeSession(sessionOf({ id: 'a' })), false);
  assert.equal(saved.readSession(), null);
  saved.beginSession(sessionOf({ id: 'a' }), stay);
  assert.equal(saved.writeSessionIfSameEpoch(sessionOf({ id: 'a' }, 'late'), epoch), false);
  assert.equal(saved.readSession()?.accessToken, 'token of a');
});

for (const [what, user, written] of [
  ['another account', { id: 'b', phone: '2' }, false],
  ['another account without a phone', { id: 'b' }, false],
  ['the account that took this one over, with its phone', { id: 'b', phone: '1' }, true],
  ['a record without an id', {}, true],
] as const) {
  test(`a write-back for ${what} is ${written ? 'saved' : 'dropped'}`, () => {
    const saved = computer().start();
    saved.beginSession(sessionOf({ id: 'a', phone: '1' }), stay);
    assert.equal(saved.writeSession(sessionOf(user)), written);
  });
}

for (const [days, forComputer, age, isSignedIn] of [
  [undefined, undefined, 6, true],
  [undefined, undefined, 8, false],
  [undefined, '30', 29, true],
  [undefined, ' ', 99, true],
  [3, '30', 4, false],
  [0, undefined, 999, true],
] as const) {
  test(`after ${age} days, with ${days} from the service and ${forComputer} here: signed in ${isSignedIn}`, (t) => {
    const saved = computer().start();
    const before = process.env.QUORVANE_SESSION_MAX_DAYS;
    t.after(() => {
      if (before === undefined) delete process.env.QUORVANE_SESSION_MAX_DAYS;
      else process.env.QUORVANE_SESSION_MAX_DAYS = before;
    });
    if (forComputer === undefined) delete process.env.QUORVANE_SESSION_MAX_DAYS;
    else process.env.QUORVANE_SESSION_MAX_DAYS = forComputer;
    const loginAt = Date.now() - age * DAY_MS;
    saved.beginSession({ ...sessionOf({ id: 'a', sessionMaxAgeDays: days }), loginAt }, stay);
    assert.equal(saved.readSession() !== null, isSignedIn);
  });
}

test('tokens that can not be opened now are never written over by a read', () => {
  const { root, path, start } = computer();
  start().beginSession(sessionOf({ id: 'a' }), stay);
  const [key, content] = [localConfigKeyPath(root), readFileSync(path, 'utf8')];
  const keyBytes = readFileSync(key);
  writeFileSync(key, 'damaged');
  const saved = start();
  assert.equal(saved.readSession(), null);
  assert.equal(readFileSync(path, 'utf8'), content);
  writeFileSync(key, keyBytes);
  assert.equal(saved.readSession()?.accessToken, 'token of a');
});

test('an unsealed session of an older version counts and is sealed', () => {
  const { path, start, stored } = computer();
  writeFileSync(path, JSON.stringify({ accessToken: 'plain', refreshToken: 'r', user: { id: 'a' } }));
  assert.equal(start().readSession()?.accessToken, 'plain');
  assert.equal(typeof stored().accessToken, 'object');
});

for (const content of ['{}', 'damaged', '[]', '{"user":{"id":"a"}}']) {
  test(`a file with ${content} reads as signed out and stays`, () => {
    const { path, start } = computer();
    writeFileSync(path, content);
    assert.equal(start().readSession(), null);
    assert.equal(readFileSync(path, 'utf8'), content);
  });
}

test('a session that comes back by itself after a sign-out is not taken', () => {
  const { path, start } = computer();
  const saved = start();
  saved.beginSession(sessionOf({ id: 'a' }), stay);
  const content = readFileSync(path, 'utf8');
  saved.clearSession();
  writeFileSync(path, content);
  assert.equal(saved.readSession(), null);
  rmSync(path, { force: true });
  start().beginSession(sessionOf({ id: 'b' }), stay);
  assert.equal(saved.readSession()?.user.id, 'b');
});

test('provider keys leave the user record before it is saved', () => {
  const { start, stored, received } = computer();
  const providerConfigs = [
    { provider: ' Alpha ', keys: { primary: 'k' }, defaults: { model: 'm' }, quota: { dailyLimit: 2.7 } },
    { provider: 'be ta', keys: { primary: 'k' } },
    { provider: 'gamma', keys: { primary: ' ', backup: '' } },
    { provider: 'delta', keys: { backup: 'k' }, quota: { dailyLimit: -1 }, solutionId: 's' },
  ];
  start().beginSession(sessionOf({ id: 'a', providerConfigs }), stay);
  assert.deepEqual(stored().user, { id: 'a' });
  assert.deepEqual(received, [
    [
      { provider: 'alpha', keys: { primary: 'k', backup: '' }, defaults: { model: 'm' }, quota: { dailyLimit: 2 } },
      {
        provider: 'delta',
        solutionId: 's',
        keys: { primary: '', backup: 'k' },
        defaults: {},
        quota: { dailyLimit: null },
      },
    ],
  ]);
});
