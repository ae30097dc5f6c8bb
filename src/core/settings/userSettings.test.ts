import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { AccountResets } from '../accounts/accountReset.ts';
import { AccountScope } from '../accounts/accountScope.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import { resolveRelayBaseUrl, settleCloudAddresses } from '../accounts/cloudAddresses.ts';
import { SealedFields } from '../accounts/sealedFields.ts';
import { contentOf, emptyDevice, writeFiles } from '../accounts/testing/homes.ts';
import { ungoverned } from './configGovernance.ts';
import { openUserSettings, type UserSettingsOptions } from './userSettings.ts';

const ann = '0123456789abcdef';
const ben = 'fedcba9876543210';
const FILE = 'app-config-overrides.json';
const fileOf = (device: string, key: string) => join(device, 'accounts', key, FILE);

const shipped = (): AppConfig => ({
  brain: { profiles: { default: { provider: 'quorvane', model: 'quorvane-free', baseUrl: resolveRelayBaseUrl() } } },
  locale: 'zh-CN',
});

/** Turned round, which stands for sealed. */
const keychain = {
  isLocked: false,
  available: () => !keychain.isLocked,
  seal: (text: string) => Buffer.from([...text].reverse().join('')),
  unseal: (sealed: Buffer) => [...sealed.toString()].reverse().join(''),
};

function start(device: string, more: Partial<UserSettingsOptions> & { platform?: NodeJS.Platform } = {}) {
  const scope = new AccountScope(device);
  const appConfig = shipped();
  const place = { folder: device, secrets: keychain, log: silentLog, platform: more.platform ?? 'linux' };
  const sealedFields = new SealedFields(place);
  const accountResets = new AccountResets(scope);
  scope.setActiveAccountKey(ann);
  const options = { appConfig, scope, accountResets, sealedFields, governance: ungoverned, log: silentLog, ...more };
  const settings = openUserSettings(options);
  settings.mergeUserOverridesIntoAppConfig();
  return { appConfig, scope, accountResets, ...settings };
}

test('settings are back at the next start, their keys sealed on disk', () => {
  const device = emptyDevice();
  const first = start(device);
  Object.assign(first.appConfig, {
    theme: 'dark',
    globalApiKey: 'sk-global',
    workerApiKeys: { deepseek: 'sk-deep', odd: 7 },
  });
  first.appConfig.brain = { profiles: { default: { model: 'm', apiKey: 'sk-profile' } } };
  first.writeUserConfigOverrides();
  assert.doesNotMatch(readFileSync(fileOf(device, ann), 'utf8'), /sk-/);
  const { appConfig } = start(device);
  const { default: profile } = shipped().brain?.profiles ?? {};
  assert.deepEqual(appConfig, {
    brain: { profiles: { default: { ...profile, model: 'm', apiKey: 'sk-profile' } } },
    locale: 'zh-CN',
    theme: 'dark',
    globalApiKey: 'sk-global',
    workerApiKeys: { deepseek: 'sk-deep', odd: '' },
  });
});

test('our models are asked where this version has them, other ones where the user said', (t) => {
  const device = emptyDevice();
  const moveTo = (relay: string) => settleCloudAddresses({ isPackaged: true, env: { QUORVANE_RELAY_BASE_URL: relay } });
  t.after(() => settleCloudAddresses({ isPackaged: false, env: process.env }));
  const addresses = ({ brain, workerBaseUrls }: AppConfig) => [
    ...Object.values(brain?.profiles ?? {}).map(({ baseUrl }) => baseUrl),
    workerBaseUrls?.quorvane,
  ];
  moveTo('https://old.example/v1');
  const { appConfig, writeUserConfigOverrides } = start(device);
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
  assert.deepEqual(addresses(appConfig), [ours, own, ours, undefined, ours]);
  moveTo('https://new.example/v1');
  const moved = 'https://new.example/v1';
  assert.deepEqual(addresses(start(device).appConfig), [moved, own, ours, moved, undefined]);
});

test('a setting that nobody lists takes effect and survives every save', () => {
  const device = emptyDevice();
  writeFiles(device, {
    [`accounts/${ann}/${FILE}`]: { schedulingStrategy: 'fast', brain: { trial: 1 }, theme: 'dark' },
  });
  const { appConfig, writeUserConfigOverrides } = start(device);
  assert.deepEqual([appConfig.schedulingStrategy, appConfig.brain?.trial], ['fast', 1]);
  delete appConfig.theme;
  writeUserConfigOverrides();
  const saved = JSON.parse(readFileSync(fileOf(device, ann), 'utf8'));
  assert.deepEqual([saved.schedulingStrategy, saved.brain.trial, saved.theme], ['fast', 1, undefined]);
});

test('after a sign-out nothing is saved; the next sign-in brings all back but the language picked meanwhile', () => {
  const device = emptyDevice();
  const { appConfig, accountResets, ...settings } = start(device);
  Object.assign(appConfig, { theme: 'dark', locale: 'en-US', workerApiKeys: { deepseek: 'sk-deep' } });
  settings.writeUserConfigOverrides();
  const saved = readFileSync(fileOf(device, ann), 'utf8');

  accountResets.notifyAccountReset();
  assert.deepEqual([appConfig.theme, appConfig.locale, appConfig.workerApiKeys], [undefined, 'zh-CN', {}]);
  appConfig.locale = 'ar';
  settings.writeUserConfigOverrides();
  assert.equal(readFileSync(fileOf(device, ann), 'utf8'), saved);

  settings.restoreAccountConfigAfterRelogin();
  assert.deepEqual([appConfig.theme, appConfig.locale], ['dark', 'ar']);
  assert.deepEqual(appConfig.workerApiKeys, { deepseek: 'sk-deep' });
  assert.equal(start(device).appConfig.locale, 'ar');
});

test('whatever is saved after an account switch, the new home gets nothing of the previous account', () => {
  const device = emptyDevice();
  const { appConfig, scope, saveUserConfigOverrides } = start(device);
  appConfig.globalApiKey = 'sk-of-ann';
  saveUserConfigOverrides();
  scope.onAccountKeyChange(saveUserConfigOverrides);
  scope.setActiveAccountKey(ben);
  saveUserConfigOverrides();
  assert.equal(existsSync(fileOf(device, ben)), false);
  assert.equal(start(device).appConfig.globalApiKey, 'sk-of-ann');
});

test('the file of older versions moves into the account once, unless the account has its own', () => {
  const device = emptyDevice();
  writeFiles(device, { [FILE]: '{"theme":"old"}' });
  assert.equal(start(device).appConfig.theme, 'old');
  assert.equal(existsSync(join(device, FILE)), false);
  writeFiles(device, { [FILE]: '{"theme":"older"}' });
  assert.equal(start(device).appConfig.theme, 'old');
  assert.equal(contentOf(device, FILE), '{"theme":"older"}');
});

test('a start with a locked key store and a save in it cost no key', () => {
  const device = emptyDevice();
  const first = start(device);
  first.appConfig.workerApiKeys = { deepseek: 'sk-deep' };
  first.writeUserConfigOverrides();
  keychain.isLocked = true;
  const locked = start(device);
  keychain.isLocked = false;
  assert.deepEqual(locked.appConfig.workerApiKeys, { deepseek: '' });
  locked.appConfig.theme = 'dark';
  locked.writeUserConfigOverrides();
  assert.deepEqual(start(device).appConfig.workerApiKeys, { deepseek: 'sk-deep' });
});

test('keys in the macOS keychain stay unread and are named until they are entered again', () => {
  const device = emptyDevice();
  const sealed = { __enc: 'c2stb2xk' };
  writeFiles(device, { [`accounts/${ann}/${FILE}`]: { workerApiKeys: { DeepSeek: sealed }, globalApiKey: sealed } });
  const { appConfig, ...settings } = start(device, { platform: 'darwin' });
  const info = { providers: ['deepseek', 'quorvane'], defaultProvider: 'quorvane', fieldCount: 2 };
  assert.deepEqual(settings.getLegacyMacCredentialInfo(), info);
  const backup = join(device, 'accounts', ann, 'app-config-overrides.pre-local-crypto-backup.json');
  assert.equal(statSync(backup).mode & 0o777, 0o600);

  settings.writeUserConfigOverrides();
  assert.deepEqual(JSON.parse(readFileSync(fileOf(device, ann), 'utf8')).globalApiKey, sealed);
  appConfig.workerApiKeys = { DeepSeek: 'sk-new' };
  settings.writeUserConfigOverrides();
  assert.deepEqual(settings.getLegacyMacCredentialInfo().providers, ['quorvane']);
  assert.deepEqual(start(device, { platform: 'darwin' }).appConfig.workerApiKeys, { DeepSeek: 'sk-new' });
});

test('settings count even when the copy of their keychain keys can not be written', () => {
  const device = emptyDevice();
  writeFiles(device, {
    [`accounts/${ann}/${FILE}`]: { theme: 'dark', globalApiKey: { __enc: 'c2stb2xk' } },
    [`accounts/${ann}/app-config-overrides.pre-local-crypto-backup.json.tmp/in-the-way`]: '',
  });
  assert.equal(start(device, { platform: 'darwin' }).appConfig.theme, 'dark');
});

test('a save that fails is told, and a file that could not be read is not written over', () => {
  const device = emptyDevice();
  const { appConfig, ...settings } = start(device);
  appConfig.theme = 'dark';
  mkdirSync(`${fileOf(device, ann)}.tmp`, { recursive: true }); // where the new file would be written
  assert.throws(settings.writeUserConfigOverrides);
  settings.saveUserConfigOverrides();

  mkdirSync(fileOf(device, ann));
  const unread = start(device);
  rmSync(fileOf(device, ann), { recursive: true });
  writeFiles(device, { [`accounts/${ann}/${FILE}`]: '{"theme":"light"}' });
  assert.throws(unread.writeUserConfigOverrides, { code: 'STATE_FILE_UNREADABLE' });
  assert.equal(start(device).appConfig.theme, 'light');
});

test('a damaged file costs no start and is set aside by the next save', () => {
  const device = emptyDevice();
  writeFiles(device, { [`accounts/${ann}/${FILE}`]: '{"theme":' });
  const { appConfig, writeUserConfigOverrides } = start(device);
  assert.deepEqual(appConfig, shipped());
  writeUserConfigOverrides();
  assert.deepEqual(start(device).appConfig, shipped());
});

test('what the company decides is put back before a save', () => {
  const device = emptyDevice();
  const enforceRequirements = (appConfig: AppConfig) => {
    if (appConfig.theme !== 'dark') return [];
    appConfig.theme = 'light';
    return ['theme'];
  };
  const { appConfig, writeUserConfigOverrides } = start(device, { governance: { ...ungoverned, enforceRequirements } });
  appConfig.theme = 'dark';
  writeUserConfigOverrides();
  assert.equal(start(device).appConfig.theme, 'light');
});
