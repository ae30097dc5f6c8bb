/*
 * Checks how changes to the application's configuration are saved for an account and laid over the
 * shipped configuration at the next start. Most tests follow one path: `start` merges what is
 * saved into `appConfig`, the test changes that object in place and saves, and another `start` on
 * the same folder shows what a restart would bring back. The keychain's lock and the cloud
 * addresses are shared by the whole module, so a test that changes them has to put them back. The
 * later tests add a company policy on top and check that it never replaces the user's own choices
 * on disk.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { listAudit, openAuditTrail } from '../../base/log/auditTrail.ts';
import { silentLog } from '../../base/log/log.ts';
import type { Loose } from '../../base/loose.ts';
import { AccountResets } from '../accounts/accountReset.ts';
import { AccountScope } from '../accounts/accountScope.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import { resolveRelayBaseUrl, settleCloudAddresses } from '../accounts/cloudAddresses.ts';
import { noCompany } from '../accounts/companyRules.ts';
import { SealedFields } from '../accounts/sealedFields.ts';
import { contentOf, emptyDevice, writeFiles } from '../accounts/testing/homes.ts';
import { companyRulesOf } from '../governance/decisions.ts';
import { Governance } from '../governance/governance.ts';
import { parseRequirements } from '../governance/requirements.ts';
import { stripOAuthManagedCredentials as stripTokens } from '../models/gatewaySignIn/credential.ts';
import { openUserSettings, type UserSettingsOptions } from './userSettings.ts';

const ann = '0123456789abcdef';
const ben = 'fedcba9876543210';
/**
 * The same name is used in an account's folder and, by older versions, directly in the device's
 * folder.
 */
const FILE = 'app-config-overrides.json';
const fileOf = (device: string, key: string) => join(device, 'accounts', key, FILE);

/**
 * A function, because tests change the configuration in place and each start needs an untouched
 * one. The address is also resolved at each call, so it follows a move of the relay.
 */
const shipped = (): AppConfig => ({
  brain: { profiles: { default: { provider: 'quorvane', model: 'quorvane-free', baseUrl: resolveRelayBaseUrl() } } },
  locale: 'zh-CN',
});

/** Turned round, which stands for sealed. */
const keychain = {
  isLocked: false,
  // Reads the flag when called, so a test can lock and unlock the store while settings are open.
  available: () => !keychain.isLocked,
  // Reversing turns `sk-deep` into `peed-ks`, so a search for `sk-` finds only keys that were
  // written unsealed.
  seal: (text: string) => Buffer.from([...text].reverse().join('')),
  unseal: (sealed: Buffer) => [...sealed.toString()].reverse().join(''),
};

/**
 * One start of the application with Ann signed in. `more` is spread last and so replaces the
 * defaults, such as `noCompany`. The platform is `linux` unless a test says otherwise, which keeps
 * the results independent of the machine that runs them.
 */
function start(device: string, more: Partial<UserSettingsOptions> & { platform?: NodeJS.Platform } = {}) {
  const scope = new AccountScope(device);
  const appConfig = shipped();
  const place = { folder: device, secrets: keychain, log: silentLog, platform: more.platform ?? 'linux' };
  const sealedFields = new SealedFields(place);
  const accountResets = new AccountResets(scope);
  scope.setActiveAccountKey(ann);
  const options = { appConfig, scope, accountResets, sealedFields, company: noCompany, log: silentLog, ...more };
  const settings = openUserSettings(options);
  settings.mergeUserOverridesIntoAppConfig();
  // The very object that was merged into, so what a test changes on it is what the next save sees.
  return { appConfig, scope, accountResets, ...settings };
}

test('settings are back at the next start, their keys sealed on disk', () => {
  const device = emptyDevice();
  const first = start(device);
  Object.assign(first.appConfig, {
    activeCustomLlm: 'custom:1',
    globalApiKey: 'sk-global',
    workerApiKeys: { deepseek: 'sk-deep', odd: 7 },
  });
  // Has neither provider nor address. Both are expected back from the shipped profile, while the
  // model and the key stay the user's.
  first.appConfig.brain = { profiles: { default: { model: 'm', apiKey: 'sk-profile' } } };
  first.writeUserConfigOverrides();
  assert.doesNotMatch(readFileSync(fileOf(device, ann), 'utf8'), /sk-/);
  const { appConfig } = start(device);
  const { default: profile } = shipped().brain?.profiles ?? {};
  // The number under `odd` is no key and comes back as an empty string; the entry itself remains.
  assert.deepEqual(appConfig, {
    brain: { profiles: { default: { ...profile, model: 'm', apiKey: 'sk-profile' } } },
    locale: 'zh-CN',
    activeCustomLlm: 'custom:1',
    globalApiKey: 'sk-global',
    workerApiKeys: { deepseek: 'sk-deep', odd: '' },
  });
});

test('our models are asked where this version has them, other ones where the user said', (t) => {
  const device = emptyDevice();
  const moveTo = (relay: string) => settleCloudAddresses({ isPackaged: true, env: { QUORVANE_RELAY_BASE_URL: relay } });
  // The addresses hold for the whole process, so without this the tests that follow would run
  // against the moved relay.
  t.after(() => settleCloudAddresses({ isPackaged: false, env: process.env }));
  const addresses = ({ brain, workerBaseUrls }: AppConfig) => [
    ...Object.values(brain?.profiles ?? {}).map(({ baseUrl }) => baseUrl),
    workerBaseUrls?.quorvane,
  ];
  moveTo('https://old.example/v1');
  const { appConfig, writeUserConfigOverrides } = start(device);
  // Ends in a slash, unlike the address the relay was given, and must be recognised as ours all
  // the same.
  const [ours, own] = ['https://old.example/v1/', 'https://own.example'];
  appConfig.brain = {
    profiles: {
      default: { provider: 'quorvane', baseUrl: ours },
      spare: { provider: 'quorvane', baseUrl: own },
      other: { provider: 'deepseek', baseUrl: ours },
      older: { provider: 'quorvane', base_url: ours },
    },
  };
  appConfig.workerBaseUrls = { quorvane: ours };
  writeUserConfigOverrides();
  // Saving leaves the running configuration as it was. The fourth is `undefined` because that
  // profile uses the older spelling `base_url`.
  assert.deepEqual(addresses(appConfig), [ours, own, ours, undefined, ours]);
  moveTo('https://new.example/v1');
  const moved = 'https://new.example/v1';
  // Only profiles of our provider that pointed at our relay move, including the one with the older
  // spelling. `spare` keeps the user's server, and `other` keeps its address because its provider
  // is another one. The worker address for `quorvane` is dropped rather than moved.
  assert.deepEqual(addresses(start(device).appConfig), [moved, own, ours, moved, undefined]);
});

test('a setting that nobody lists takes effect and survives every save', () => {
  const device = emptyDevice();
  writeFiles(device, {
    [`accounts/${ann}/${FILE}`]: { schedulingStrategy: 'fast', brain: { trial: 1 }, activeCustomLlm: 'custom:1' },
  });
  const { appConfig, writeUserConfigOverrides } = start(device);
  assert.deepEqual([appConfig.schedulingStrategy, appConfig.brain?.trial], ['fast', 1]);
  // A setting taken out of the configuration must also leave the file, whereas the unlisted ones
  // must stay in it.
  delete appConfig.activeCustomLlm;
  writeUserConfigOverrides();
  const saved = JSON.parse(readFileSync(fileOf(device, ann), 'utf8'));
  assert.deepEqual([saved.schedulingStrategy, saved.brain.trial, saved.activeCustomLlm], ['fast', 1, undefined]);
});

test('after a sign-out nothing is saved; the next sign-in brings all back but the language picked meanwhile', () => {
  const device = emptyDevice();
  const { appConfig, accountResets, ...settings } = start(device);
  Object.assign(appConfig, { activeCustomLlm: 'custom:1', locale: 'en-US', workerApiKeys: { deepseek: 'sk-deep' } });
  settings.writeUserConfigOverrides();
  const saved = readFileSync(fileOf(device, ann), 'utf8');

  accountResets.notifyAccountReset();
  // Back to the shipped state, with the language reset and the keys gone from memory.
  assert.deepEqual([appConfig.activeCustomLlm, appConfig.locale, appConfig.workerApiKeys], [undefined, 'zh-CN', {}]);
  appConfig.locale = 'ar';
  settings.writeUserConfigOverrides();
  // Compared as text: a save between sign-out and sign-in would otherwise write the emptied
  // configuration over the account's settings.
  assert.equal(readFileSync(fileOf(device, ann), 'utf8'), saved);

  settings.restoreAccountConfigAfterRelogin();
  // The file still says `en-US`, but the language picked while signed out wins over it.
  assert.deepEqual([appConfig.activeCustomLlm, appConfig.locale], ['custom:1', 'ar']);
  assert.deepEqual(appConfig.workerApiKeys, { deepseek: 'sk-deep' });
  // Nothing was saved by the test since the sign-in, so restoring must have put `ar` on disk
  // itself.
  assert.equal(start(device).appConfig.locale, 'ar');
});

test('whatever is saved after an account switch, the new home gets nothing of the previous account', () => {
  const device = emptyDevice();
  const { appConfig, scope, saveUserConfigOverrides } = start(device);
  appConfig.globalApiKey = 'sk-of-ann';
  saveUserConfigOverrides();
  // Saves in the midst of the switch, when Ben's key is already active and the configuration was
  // last filled for Ann. The call after the switch covers the moment when all listeners are done.
  scope.onAccountKeyChange(saveUserConfigOverrides);
  scope.setActiveAccountKey(ben);
  saveUserConfigOverrides();
  assert.equal(existsSync(fileOf(device, ben)), false);
  // `start` signs Ann in again, so this reads her file and shows that it was left whole.
  assert.equal(start(device).appConfig.globalApiKey, 'sk-of-ann');
});

test('the file of older versions moves into the account once, unless the account has its own', () => {
  const device = emptyDevice();
  writeFiles(device, { [FILE]: '{"activeCustomLlm":"old"}' });
  assert.equal(start(device).appConfig.activeCustomLlm, 'old');
  assert.equal(existsSync(join(device, FILE)), false);
  // Put there a second time, now that the account has a file of its own. It must neither win nor
  // be moved or removed.
  writeFiles(device, { [FILE]: '{"activeCustomLlm":"older"}' });
  assert.equal(start(device).appConfig.activeCustomLlm, 'old');
  assert.equal(contentOf(device, FILE), '{"activeCustomLlm":"older"}');
});

test('a start with a locked key store and a save in it cost no key', () => {
  const device = emptyDevice();
  const first = start(device);
  first.appConfig.workerApiKeys = { deepseek: 'sk-deep' };
  first.writeUserConfigOverrides();
  keychain.isLocked = true;
  const locked = start(device);
  keychain.isLocked = false;
  // A key that can't be unsealed shows as an empty string, its entry still present. That is how a
  // save can tell it from a key the user removed.
  assert.deepEqual(locked.appConfig.workerApiKeys, { deepseek: '' });
  locked.appConfig.activeCustomLlm = 'custom:1';
  // Saves while the configuration holds an empty key. The sealed one has to be carried over from
  // before, or unlocking the store later would bring nothing back.
  locked.writeUserConfigOverrides();
  assert.deepEqual(start(device).appConfig.workerApiKeys, { deepseek: 'sk-deep' });
});

// `change` is laid over the profile while its key is unreadable. `keysLater` holds the profile's
// key and the worker's key at the next start: with another provider or server the profile's key is
// gone, while the worker's key, still meant for `deepseek`, returns in all rows.
for (const [what, change, keysLater] of [
  ['the same provider', {}, ['sk-mine', 'sk-mine']],
  ['another provider', { provider: 'openai', baseUrl: 'https://api.openai.com/v1' }, ['', 'sk-mine']],
  ['another server', { baseUrl: 'http://192.168.1.9:8080/v1' }, ['', 'sk-mine']],
] as const) {
  test(`a key that could not be read goes to no one but its own: ${what}`, () => {
    const device = emptyDevice();
    const keys = ({ brain, workerApiKeys }: AppConfig) => [brain?.profiles?.default?.apiKey, workerApiKeys?.deepseek];
    const first = start(device);
    const profile = { provider: 'deepseek', model: 'm', baseUrl: 'https://api.deepseek.com/v1', apiKey: 'sk-mine' };
    first.appConfig.brain = { profiles: { default: profile } };
    first.appConfig.workerApiKeys = { deepseek: 'sk-mine' };
    first.writeUserConfigOverrides();
    keychain.isLocked = true;
    const locked = start(device);
    keychain.isLocked = false;
    assert.deepEqual(keys(locked.appConfig), ['', '']);
    // The list names providers whose keys could not be read, on this simulated Linux as well. Two
    // fields hold a key for `deepseek`, yet it appears once.
    assert.deepEqual(locked.getLegacyMacCredentialInfo().providers, ['deepseek']);
    locked.appConfig.brain = { profiles: { default: { ...profile, apiKey: '', ...change } } };
    locked.writeUserConfigOverrides();
    assert.deepEqual(keys(start(device).appConfig), keysLater);
  });
}

test('a key that was removed while it could not be read stays away', () => {
  const device = emptyDevice();
  const first = start(device);
  first.appConfig.workerApiKeys = { deepseek: 'sk-deep', openai: 'sk-open' };
  first.writeUserConfigOverrides();
  keychain.isLocked = true;
  const { appConfig, writeUserConfigOverrides } = start(device);
  keychain.isLocked = false;
  // Removes the entry itself, while `openai` stays behind as an empty string. Only the latter gets
  // its sealed key back.
  delete appConfig.workerApiKeys?.deepseek;
  writeUserConfigOverrides();
  assert.deepEqual(start(device).appConfig.workerApiKeys, { openai: 'sk-open' });
});

test('a profile without an address asks its own provider, never ours', () => {
  const device = emptyDevice();
  const profile = { provider: 'deepseek', model: 'deepseek-chat', apiKey: 'sk-x' };
  writeFiles(device, { [`accounts/${ann}/${FILE}`]: { brain: { profiles: { default: profile } } } });
  const { appConfig } = start(device);
  // The shipped default profile has our relay's address, which must not slip in beneath a profile
  // of another provider: its key would then be sent there. The address expected is DeepSeek's own.
  assert.deepEqual(appConfig.brain?.profiles?.default, { ...profile, baseUrl: 'https://api.deepseek.com/v1' });
});

test('an empty profile in the file keeps no setting from being saved', () => {
  const device = emptyDevice();
  writeFiles(device, { [`accounts/${ann}/${FILE}`]: { brain: { profiles: { x: null } } } });
  // The real function runs here, since it too has to cope with a profile that is `null`. If it
  // threw, no setting of this account could be saved.
  const stripOAuthManagedCredentials = (payload: AppConfig) => stripTokens(payload, () => false);
  const { appConfig, accountResets, writeUserConfigOverrides } = start(device, {
    models: { stripOAuthManagedCredentials },
  });
  appConfig.activeCustomLlm = 'custom:1';
  writeUserConfigOverrides();
  assert.equal(start(device).appConfig.activeCustomLlm, 'custom:1');
  // The reset has to get past the empty profile as well.
  accountResets.notifyAccountReset();
  assert.equal(appConfig.activeCustomLlm, undefined);
});

test('the audit trail names what a save changed', () => {
  const device = emptyDevice();
  const close = openAuditTrail(join(device, 'audit'));
  const { appConfig, writeUserConfigOverrides } = start(device);
  // Nothing has changed yet, so this save must leave no entry: three saves give two subjects
  // below.
  writeUserConfigOverrides();
  Object.assign(appConfig, { activeCustomLlm: 'custom:1', workerApiKeys: { openai: 'sk-1' } });
  writeUserConfigOverrides();
  delete appConfig.activeCustomLlm;
  writeUserConfigOverrides();
  const subjects = listAudit().map(({ subject }) => subject);
  // Paths alone are recorded. The subject says `workerApiKeys.openai` but not the key, and a
  // removal is named like any other change.
  assert.deepEqual(subjects.sort(), ['activeCustomLlm', 'activeCustomLlm, workerApiKeys.openai']);
  close();
});

test('keys in the macOS keychain stay unread and are named until they are entered again', () => {
  const device = emptyDevice();
  const sealed = { __enc: 'c2stb2xk' };
  writeFiles(device, { [`accounts/${ann}/${FILE}`]: { workerApiKeys: { DeepSeek: sealed }, globalApiKey: sealed } });
  const { appConfig, ...settings } = start(device, { platform: 'darwin' });
  // Providers are named in lower case, although the file says `DeepSeek`. The global key is
  // counted for the default provider, which makes two fields and two providers.
  const info = { providers: ['deepseek', 'quorvane'], defaultProvider: 'quorvane', fieldCount: 2 };
  assert.deepEqual(settings.getLegacyMacCredentialInfo(), info);
  const backup = join(device, 'accounts', ann, 'app-config-overrides.pre-local-crypto-backup.json');
  // `mode` also holds the file's type, so it is masked down to the permissions: the copy can be
  // read and written by its owner alone.
  assert.equal(statSync(backup).mode & 0o777, 0o600);

  settings.writeUserConfigOverrides();
  // The unread key is written back exactly as it was found, not replaced by an empty string.
  assert.deepEqual(JSON.parse(readFileSync(fileOf(device, ann), 'utf8')).globalApiKey, sealed);
  appConfig.workerApiKeys = { DeepSeek: 'sk-new' };
  settings.writeUserConfigOverrides();
  // Entering one key again takes only its provider off the list; the global key is still unread.
  assert.deepEqual(settings.getLegacyMacCredentialInfo().providers, ['quorvane']);
  assert.deepEqual(start(device, { platform: 'darwin' }).appConfig.workerApiKeys, { DeepSeek: 'sk-new' });
});

test('settings count even when the copy of their keychain keys can not be written', () => {
  const device = emptyDevice();
  // The second path makes a folder where the copy's temporary file would go, so writing the copy
  // fails.
  writeFiles(device, {
    [`accounts/${ann}/${FILE}`]: { activeCustomLlm: 'custom:1', globalApiKey: { __enc: 'c2stb2xk' } },
    [`accounts/${ann}/app-config-overrides.pre-local-crypto-backup.json.tmp/in-the-way`]: '',
  });
  assert.equal(start(device, { platform: 'darwin' }).appConfig.activeCustomLlm, 'custom:1');
});

test('a save that fails is told, and a file that could not be read is not written over', () => {
  const device = emptyDevice();
  const { appConfig, ...settings } = start(device);
  appConfig.activeCustomLlm = 'custom:1';
  mkdirSync(`${fileOf(device, ann)}.tmp`, { recursive: true }); // where the new file would be written
  assert.throws(settings.writeUserConfigOverrides);
  // Meets the same obstacle as the line above but must not throw, which is the difference between
  // the two functions.
  settings.saveUserConfigOverrides();

  // A folder in the file's place makes reading fail, so this start knows nothing of what the
  // account has saved.
  mkdirSync(fileOf(device, ann));
  const unread = start(device);
  rmSync(fileOf(device, ann), { recursive: true });
  writeFiles(device, { [`accounts/${ann}/${FILE}`]: '{"activeCustomLlm":"custom:2"}' });
  // The good file has arrived after the failed reading. Writing now would replace `custom:2` with
  // a configuration that never contained it, so the save is refused until another start has read
  // the file.
  assert.throws(unread.writeUserConfigOverrides, { code: 'STATE_FILE_UNREADABLE' });
  assert.equal(start(device).appConfig.activeCustomLlm, 'custom:2');
});

test('a damaged file costs no start and is set aside by the next save', () => {
  const device = emptyDevice();
  writeFiles(device, { [`accounts/${ann}/${FILE}`]: '{"activeCustomLlm":' });
  const { appConfig, writeUserConfigOverrides } = start(device);
  assert.deepEqual(appConfig, shipped());
  // Unlike a file that could not be read, one whose content is broken does not block saving.
  writeUserConfigOverrides();
  assert.deepEqual(start(device).appConfig, shipped());
});

/** A policy as an administrator writes it. */
function governedBy(policy: Loose) {
  const { requirements } = parseRequirements(policy, 'policy.json');
  const governance = new Governance({ requirements, baselineConfig: shipped() });
  // The governance is returned beside the rules, so that a test can bring in or lift a policy
  // after the start.
  return { governance, company: companyRulesOf(governance) };
}

test('what the company decides holds, also for an account without settings, and the user’s own choices come back', () => {
  const device = emptyDevice();
  const chosen = start(device);
  chosen.appConfig.activeCustomLlm = 'custom:1';
  chosen.writeUserConfigOverrides();

  const policy = { rules: { activeCustomLlm: { set: 'custom:acme' }, globalModel: { set: 'acme' } } };
  const governed = start(device, governedBy(policy));
  assert.deepEqual([governed.appConfig.activeCustomLlm, governed.appConfig.globalModel], ['custom:acme', 'acme']);
  // An account that never saved anything has no file to lay over the shipped configuration, and
  // the policy must apply there too.
  assert.equal(start(emptyDevice(), governedBy(policy)).appConfig.activeCustomLlm, 'custom:acme');

  // Somebody tries all the same, and something else is saved with it.
  Object.assign(governed.appConfig, { activeCustomLlm: 'custom:2', globalApiKey: 'sk-own' });
  governed.writeUserConfigOverrides();
  // The attempt is undone in the running configuration as soon as it is saved.
  assert.equal(governed.appConfig.activeCustomLlm, 'custom:acme');
  assert.throws(() => governed.assertChangeAllowed({ globalModel: 'own' }), {
    code: 'GOVERNANCE_LOCKED',
    message: /globalModel/,
  });
  // Asking for the value that the company set is no violation, and no rule concerns the language.
  governed.assertChangeAllowed({ globalModel: 'acme', locale: 'ar' });

  const { appConfig } = start(device);
  const { activeCustomLlm, globalModel, globalApiKey } = appConfig;
  // Started without the policy, the user's file shows `custom:1`: neither the company's value nor
  // the attempt with `custom:2` was saved in its place. The key changed in the same save was kept.
  assert.deepEqual([activeCustomLlm, globalModel, globalApiKey], ['custom:1', undefined, 'sk-own']);
});

test('a provider that the company replaced gets no more requests, and no key goes to a stranger', () => {
  const device = emptyDevice();
  const own = { provider: 'deepseek', model: 'deepseek-chat', apiKey: 'sk-deep', baseUrl: 'https://own.example' };
  const first = start(device);
  first.appConfig.brain = { profiles: { default: own } };
  first.writeUserConfigOverrides();

  const rules = { 'brain.profiles.*.provider': { allow: ['quorvane'] } };
  const { appConfig, writeUserConfigOverrides } = start(device, governedBy({ rules }));
  const profile = appConfig.brain?.profiles?.default ?? {};
  // The profile is replaced as a whole. Were only the provider exchanged, the user's key and
  // server would be combined with a provider they don't belong to.
  assert.deepEqual(profile, shipped().brain?.profiles?.default);
  profile.apiKey = 'sk-of-the-platform';
  writeUserConfigOverrides();
  // A key entered for the replacement works for as long as the policy holds.
  assert.equal(appConfig.brain?.profiles?.default?.apiKey, 'sk-of-the-platform');
  // Without the policy the user's profile is back with its own key; the one entered meanwhile has
  // not got into it.
  assert.deepEqual(start(device).appConfig.brain?.profiles?.default, own);
});

test('a policy that comes and goes while people work takes effect at once, after a sign-out as well', () => {
  const { company, governance } = governedBy({});
  const { appConfig, accountResets } = start(emptyDevice(), { company });
  appConfig.activeCustomLlm = 'custom:1';
  const cloud = { rules: { activeCustomLlm: { allow: ['custom:acme'] } } };
  governance.applyCloudRequirements(parseRequirements(cloud, 'cloud').requirements);
  // The user's `custom:1` is not among the allowed values, so the one that is allowed takes its
  // place without a restart.
  assert.equal(appConfig.activeCustomLlm, 'custom:acme');
  governance.applyCloudRequirements(undefined);
  // The choice was never saved, so it must have been remembered in memory beneath the policy.
  assert.equal(appConfig.activeCustomLlm, 'custom:1');
  governance.applyCloudRequirements(parseRequirements(cloud, 'cloud').requirements);
  accountResets.notifyAccountReset();
  assert.equal(appConfig.activeCustomLlm, 'custom:acme');
  governance.applyCloudRequirements(undefined);
  // The sign-out dropped the remembered choice. Lifting the policy now must not bring back
  // `custom:1` from the account that has left.
  assert.equal(appConfig.activeCustomLlm, undefined);
});
