/*
 * Checks where a picked language is kept and who sees it later. Each call of `start` builds the
 * scope, configuration, settings and request registry anew on the same device folder, so it stands
 * for a restart, and what one start leaves to the next has to come from that folder. The tests
 * pick through the `LOCALE_SET` request, as a page does, and then look at the locale the next
 * start arrives at.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../base/log/log.ts';
import { flushPendingUserLocale, initMainLocale } from '../base/texts/mainLocale.ts';
import { getLocale } from '../base/texts/translate.ts';
import { openRegistry } from '../bridge/testing/askAsPage.ts';
import { AccountResets } from '../core/accounts/accountReset.ts';
import { AccountScope } from '../core/accounts/accountScope.ts';
import type { AppConfig } from '../core/accounts/appConfig.ts';
import { noCompany } from '../core/accounts/companyRules.ts';
import { SealedFields } from '../core/accounts/sealedFields.ts';
import { contentOf, emptyDevice } from '../core/accounts/testing/homes.ts';
import { deriveAccountKey } from '../core/accounts/userRecord.ts';
import { SettingsStore } from '../core/settings/settingsStore.ts';
import { openUserSettings } from '../core/settings/userSettings.ts';
import type { Host } from '../host/index.ts';
import { AccountSwitch } from './accountSwitch.ts';
import { openUiLanguage, type UiLanguageNeeds } from './uiLanguage.ts';

const ann = { id: 'ann' };
const noKeychain = { available: () => false, seal: () => Buffer.alloc(0), unseal: () => '' };

/** The application starts in the home of this user, who is signed in or not. */
function start(
  deviceRoot: string,
  user: { id: string },
  authenticated: boolean,
  more: Pick<UiLanguageNeeds, 'syncAgentLocale'> = {},
) {
  const scope = new AccountScope(deviceRoot);
  // The user's home is active even when `authenticated` is false: someone signed out still starts
  // in the home of the last account.
  scope.setActiveAccountKey(deriveAccountKey(user));
  const appConfig: AppConfig = {};
  const sealedFields = new SealedFields({ folder: deviceRoot, secrets: noKeychain, log: silentLog });
  const accountResets = new AccountResets(scope);
  const options = { appConfig, scope, accountResets, sealedFields, company: noCompany, log: silentLog };
  const userSettings = openUserSettings(options);
  userSettings.mergeUserOverridesIntoAppConfig();
  // Comes after the merge so that a saved language is in `appConfig` by now. With none saved, the
  // system signal `en` leads to `en-US`.
  initMainLocale(appConfig.locale, 'en');
  const desktop = { host: {} as Host, log: silentLog };
  const accountSwitch = new AccountSwitch({ desktop, mainWindow: { current: () => undefined }, scope, userSettings });
  const { registry, ask } = openRegistry();
  const settingsStore = new SettingsStore({ scope, company: noCompany });
  const authState = { authenticated, deviceId: '' };
  openUiLanguage(registry, { appConfig, userSettings, settingsStore, scope, authState, log: silentLog, ...more });
  return {
    pick: (locale: string) => ask('LOCALE_SET', locale),
    signIn: accountSwitch.onLoginResolveAccountHome,
    // The raw content of the account's overrides, to show whether a pick was written there.
    saved: () => contentOf(scope.accountPath('app-config-overrides.json')),
  };
}

test('a language picked on the sign-in page stays with the device until somebody signs in', () => {
  const device = emptyDevice();
  start(device, ann, true).pick('vi');
  const signedOut = start(device, ann, false);
  const before = signedOut.saved();
  signedOut.pick('ar');
  // The pick on the sign-in page must not reach ann's home, where `vi` is still saved.
  assert.equal(signedOut.saved(), before);
  const later = start(device, ann, false);
  // The start is signed out again, so the device's own `ar` comes before the account's `vi`.
  assert.equal(getLocale(), 'ar');
  later.signIn(ann);
  // Signing in carried the device's pick over to ann, so her next start shows `ar` and no longer
  // `vi`.
  start(device, ann, true);
  assert.equal(getLocale(), 'ar');
});

test('a new user gets the language picked on the sign-in page', () => {
  const device = emptyDevice();
  start(device, ann, true).pick('ms');
  start(device, ann, false).pick('vi');
  // The pick goes to one new user only. Ben comes first and takes `vi`, cem finds nothing left and
  // gets the system's language, and ben's second start shows that his was saved. The order of the
  // rows is therefore part of the test.
  for (const [id, locale] of [
    ['ben', 'vi'],
    ['cem', 'en-US'],
    ['ben', 'vi'],
  ] as const) {
    start(device, { id }, true);
    assert.equal(getLocale(), locale);
  }
});

test('each account has its own language, and the sign-in page that of the last one', () => {
  const device = emptyDevice();
  start(device, ann, true).pick('ms');
  const ben = { id: 'ben' };
  // Ann's `ms` doesn't pass to ben, who has picked nothing. Each signed-out row follows a
  // signed-in start of the same user and must show the same language.
  for (const [user, authenticated, locale] of [
    [ben, true, 'en-US'],
    [ben, false, 'en-US'],
    [ann, true, 'ms'],
    [ann, false, 'ms'],
  ] as const) {
    start(device, user, authenticated);
    assert.equal(getLocale(), locale);
  }
});

test('the agent runtime is told, at once or when it is ready', async () => {
  const answer = { ok: true, requestedLocale: 'vi', requestedSource: 'user', pinned: true } as const;
  const heard = { ...answer, restartDispatched: false, systemPage: {} };
  // One answer for each pick below: the runtime takes it, isn't ready, or fails.
  const answers = [heard, null, new Error('gone')];
  const told: string[] = [];
  const { pick } = start(emptyDevice(), ann, true, {
    syncAgentLocale: async ({ locale }) => {
      told.push(locale);
      const answer = answers.shift() ?? null;
      if (answer instanceof Error) throw answer;
      return answer;
    },
  });
  // Gives back the locale still waiting to be passed on, or undefined when there is none, because
  // the callback returns what it is handed.
  const stillWaiting = () => flushPendingUserLocale(async ({ locale }) => locale);
  assert.deepEqual(await pick('vi'), { ok: true, locale: 'vi', agentLocale: heard });
  assert.equal(await stillWaiting(), undefined);
  // `ar` meets the null and `ms` the error. Both look the same to the page: the pick succeeds,
  // `agentLocale` is null, and the locale waits for the runtime.
  for (const locale of ['ar', 'ms']) {
    assert.deepEqual(await pick(locale), { ok: true, locale, agentLocale: null });
    assert.equal(await stillWaiting(), locale);
  }
  // A failed attempt isn't repeated by itself; the runtime was asked once for each pick.
  assert.deepEqual(told, ['vi', 'ar', 'ms']);
});
