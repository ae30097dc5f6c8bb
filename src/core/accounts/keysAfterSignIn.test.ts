/*
 * Signs a user in against a cloud server started on this machine and checks what the key injection
 * does to the settings in memory. Most tests take a fresh context from `signedIn`, queue replies
 * for the key route with `play`, run the injection and compare `appConfig` with the recorded
 * `events`. The order of those events matters: a save has to come before the model runtime is told
 * of the change. The last two tests cover what surrounds a sign-in: the services that a sign-out
 * stopped, and the search for a team member's main account among the homes on disk.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { type Cloud, startCloud } from '../../../cloud/server.ts';
import { silentLog } from '../../base/log/log.ts';
import { AccountScope } from './accountScope.ts';
import { applyUserApiKeysFromService, ensureDefaultQuorvaneKey, injectKeysAfterAuth } from './keysAfterSignIn.ts';
import { AccountServices, clearAccountStateOnLogout } from './logout.ts';
import { findOwnMasterKey } from './ownMasterKey.ts';
import { play } from './service/testing/newDevice.ts';
import { emptyDevice, sessionFile, writeFiles } from './testing/homes.ts';
import { accountContext } from './testing/signedInProcess.ts';
import { deriveAccountKey } from './userRecord.ts';

let cloud: Cloud;
before(async () => {
  // Port 0 lets the system pick a free port, so the address has to be read from `cloud.url` once
  // the server is up.
  cloud = await startCloud({ folder: mkdtempSync(join(tmpdir(), 'cloud-')), port: 0, control: true });
});
after(() => cloud.close());

/**
 * The kimi entry has no `baseUrl`, so `takeAddress` leaves kimi's address alone, while the
 * deepseek address differs from the one that `signedIn` sets and has to replace it.
 */
const keys = [
  { provider: 'deepseek', apiKey: 'sk-deep', baseUrl: 'https://deep.example' },
  { provider: 'kimi', apiKey: 'sk-kimi' },
];

async function signedIn() {
  const process = accountContext(cloud.url);
  await process.client.loginByIdentifier('ann', 'secret');
  // `mayTakeKeys` reads this flag after each wait; without it every fetched key would be dropped.
  process.context.authState.authenticated = true;
  // The profile holds no key, so nothing counts as typed here and `renewDefaultModel` leaves it
  // without one; only its address can follow the service.
  process.context.appConfig.brain = { profiles: { default: { provider: 'deepseek', baseUrl: 'https://old.example' } } };
  return process;
}

test("the account's keys go wherever models are called from, and only changes are saved", async () => {
  const { context, events, synced } = await signedIn();
  await play(cloud.url, '/api/user/api-keys', { reply: keys }, { reply: keys });
  await applyUserApiKeysFromService(context);
  assert.deepEqual(context.appConfig.workerApiKeys, { deepseek: 'sk-deep', kimi: 'sk-kimi' });
  assert.equal(context.appConfig.brain?.profiles?.default?.baseUrl, 'https://deep.example');
  assert.deepEqual(events, ['key deepseek', 'key kimi', 'saved', 'auth-apikey-sync']);
  assert.deepEqual(
    synced.map(({ apiKey }) => apiKey),
    ['sk-deep', 'sk-kimi'],
  );
  // The second pass hands both keys to the registry again, but finds no new key and no new
  // address, so neither a save nor a runtime change follows the first four events.
  await applyUserApiKeysFromService(context);
  assert.deepEqual(events.slice(4), ['key deepseek', 'key kimi']);
});

test('what people typed here stays, with its address; what came from the service follows it', async () => {
  const { context, events } = await signedIn();
  const own = { provider: 'deepseek', apiKey: 'sk-company', baseUrl: 'https://proxy.example/v1' };
  // A copy, because the injection writes into the profile in place; with `own` itself in there,
  // the comparison below would hold even after a change.
  context.appConfig.brain = { profiles: { default: { ...own } } };
  const renewed = [keys[0], { provider: 'kimi', apiKey: 'sk-kimi-2' }];
  await play(cloud.url, '/api/user/api-keys', { reply: keys }, { reply: renewed }, { reply: renewed });
  await applyUserApiKeysFromService(context);
  // The first pass stored a mark of 'sk-kimi'. Now the held key matches that mark, so it counts as
  // the service's own and 'sk-kimi-2' replaces it. 'sk-company' matches neither the fetched key
  // nor a mark, so the deepseek entry is filtered out whole, address included.
  await applyUserApiKeysFromService(context);
  assert.deepEqual(context.appConfig.brain?.profiles?.default, own);
  assert.deepEqual(context.appConfig.workerApiKeys, { kimi: 'sk-kimi-2' });
  // This key matches neither the mark of 'sk-kimi-2' nor the fetched key, which makes it a typed
  // one that the next pass must keep.
  context.appConfig.workerApiKeys = { kimi: 'sk-typed' };
  await applyUserApiKeysFromService(context);
  assert.deepEqual(context.appConfig.workerApiKeys, { kimi: 'sk-typed' });
  assert.ok(!events.includes('key deepseek'));
});

test('a server of their own that people chose gets no key of the service; the public one gives way', async () => {
  const { context } = await signedIn();
  // Both addresses differ from what the service names. `isPublicAddress` decides: deepseek's may
  // be replaced, while kimi's counts as people's own server and keeps the kimi key away.
  context.appConfig.workerBaseUrls = { deepseek: 'https://deepseek.example', kimi: 'https://proxy.example/v1' };
  await play(cloud.url, '/api/user/api-keys', { reply: keys });
  await applyUserApiKeysFromService(context);
  assert.deepEqual(context.appConfig.workerApiKeys, { deepseek: 'sk-deep' });
  assert.deepEqual(context.appConfig.workerBaseUrls, {
    deepseek: 'https://deep.example',
    kimi: 'https://proxy.example/v1',
  });
});

test('a key that the cluster hands out is left alone; one that reaches no agent still counts', async () => {
  const { context, events } = await signedIn();
  // The same key as the fetched one, so it doesn't count as typed although no mark is stored yet.
  context.appConfig.workerApiKeys = { deepseek: 'sk-deep' };
  // No file was written, but an entry in `errors` is enough for `syncKey` to report a change.
  const syncApiKey = async () => ({ claudeSettingsWritten: false, quorvaneConfigWritten: false, errors: [{}] });
  const managedKeyProviderForAccountInjection = () => 'kimi';
  if (context.models) context.models = { ...context.models, syncApiKey, managedKeyProviderForAccountInjection };
  await play(cloud.url, '/api/user/api-keys', { reply: keys });
  await applyUserApiKeysFromService(context);
  assert.deepEqual(context.appConfig.workerApiKeys, { deepseek: 'sk-deep' });
  assert.deepEqual(events, ['key deepseek', 'saved', 'auth-apikey-sync']);
});

test('the default key is fetched once and leads to the platform relay', async () => {
  const { context, events, synced } = await signedIn();
  await ensureDefaultQuorvaneKey(context);
  await ensureDefaultQuorvaneKey(context);
  // The second call gets the same key and stops after registering it: no save and no runtime
  // change.
  assert.deepEqual(events, ['key quorvane', 'saved', 'quorvane-default-key', 'key quorvane']);
  assert.match(synced[0]?.baseUrl ?? '', /\/relay\/v1$/);
});

test('a new key of the account also replaces the old one of the default model', async () => {
  const { context } = await signedIn();
  // `ensureDefaultQuorvaneKey` doesn't ask `isTypedHere`, so this key gives way even though no
  // mark says that it came from the service.
  const platform = { provider: 'quorvane', model: 'quorvane-pro', apiKey: 'sk-revoked' };
  context.appConfig.brain = { profiles: { default: platform } };
  await ensureDefaultQuorvaneKey(context);
  const { brain, workerApiKeys } = context.appConfig;
  assert.ok(workerApiKeys?.quorvane);
  assert.equal(brain?.profiles?.default?.apiKey, workerApiKeys.quorvane);
});

for (const [what, happen] of [
  ['a sign-out', (context) => (context.authState.authenticated = false)],
  ['a change of account', (context) => (context.isAccountSwitchPending = () => true)],
] satisfies [string, (context: Awaited<ReturnType<typeof signedIn>>['context']) => unknown][]) {
  test(`keys that arrive after ${what} are dropped`, async () => {
    const { context, beforeNextReply, events } = await signedIn();
    // The state changes while a reply is still awaited, and stays changed, so the default key that
    // is asked for next must not be kept either.
    beforeNextReply(() => happen(context));
    await applyUserApiKeysFromService(context);
    await ensureDefaultQuorvaneKey(context);
    assert.deepEqual([events, context.appConfig.workerApiKeys], [[], undefined]);
  });
}

test('services that a sign-out stopped come back for the same account only', async () => {
  const { context } = accountContext(cloud.url);
  const running = new Set(['yelvo', 'pairing']);
  const services = new AccountServices(silentLog);
  for (const name of ['yelvo', 'gateway', 'pairing'] as const) {
    services.add(name, {
      isRunning: () => running.has(name),
      start: () => running.add(name),
      // Stops first and throws then: a failing `stop` must not keep the remaining services from
      // being stopped, nor reach the sign-out.
      stop: () => {
        running.delete(name);
        throw new Error('fails');
      },
    });
  }
  context.services = services;
  clearAccountStateOnLogout(context);
  // Nothing runs any more at this second sign-out. If it recorded that, the sign-in below would
  // start nothing.
  clearAccountStateOnLogout(context);
  assert.deepEqual([...running], []);
  injectKeysAfterAuth(context, 'AUTH_LOGIN');
  // No wait is needed, since `start` is called before `injectKeysAfterAuth` returns. The gateway
  // was idle at the sign-out and stays so.
  assert.deepEqual([...running], ['yelvo', 'pairing']);

  clearAccountStateOnLogout(context);
  context.isAccountSwitchPending = () => true;
  // With a switch pending, the list of stopped services is forgotten, so the ordinary sign-in
  // after it has nothing to bring back.
  injectKeysAfterAuth(context, 'AUTH_LOGIN');
  context.isAccountSwitchPending = () => false;
  injectKeysAfterAuth(context, 'AUTH_LOGIN');
  assert.deepEqual([...running], []);
});

test("a team member's main account is found by its own saved session alone", () => {
  const device = emptyDevice();
  const home = deriveAccountKey({ id: 'boss' }) ?? '';
  const other = '0123456789abcdef';
  writeFiles(device, {
    [`accounts/${home}/${sessionFile}`]: { user: { id: 'boss', phone: '13900000001' } },
    [`accounts/${other}/${sessionFile}`]: { user: { id: 'else', phone: '13900000002' } },
  });
  const { registry } = new AccountScope(device);
  assert.equal(findOwnMasterKey(registry, { masterId: 'boss' }), home);
  assert.equal(findOwnMasterKey(registry, { masterPhone: '13900000001' }), home);
  // The phone number is that of the other home, whose user has a different id than the one asked
  // for, so that home must not be taken.
  assert.equal(findOwnMasterKey(registry, { masterId: 'gone', masterPhone: '13900000002' }), undefined);
  assert.equal(findOwnMasterKey(registry, {}), undefined);
});
