/*
 * Checks who decides a setting's value, in which file a choice ends up and who is told of a
 * change. Stores work on account files below an empty folder, while the company's decision and the
 * environment are passed in as plain objects. Calling `open` again with the same folder acts as a
 * restart: a new scope and a new store find the files that the first one left.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { listAudit, openAuditTrail } from '../../base/log/auditTrail.ts';
import { AccountScope } from '../accounts/accountScope.ts';
import { type CompanyDecision, noCompany } from '../accounts/companyRules.ts';
import { emptyDevice, writeFiles } from '../accounts/testing/homes.ts';
import { SettingsStore } from './settingsStore.ts';

const SANDBOX = 'experimental.exec_sandbox';

function open(device = emptyDevice(), company: CompanyDecision = {}, environment: NodeJS.ProcessEnv = {}) {
  const scope = new AccountScope(device);
  scope.setActiveAccountKey('ann');
  const store = new SettingsStore({ scope, company: { ...noCompany, decisionOn: () => company }, environment });
  return { device, scope, store, home: join(device, 'accounts', 'ann') };
}

// Each row gives the situation, the value expected and the values still open to the user. With
// `allowed: []` nothing is left over, so the store falls back to the first of the setting's
// values, which is `true` here.
for (const [what, { company, variable, user }, value, allowed] of [
  ['nobody', {}, false, [true, false]],
  ['the user', { user: true }, true, [true, false]],
  ['the environment before the user', { variable: '0', user: true }, false, [false]],
  ['the company before all', { company: { value: true }, variable: '0', user: false }, true, [true]],
  ['the company until the user chooses', { company: { usual: true } }, true, [true, false]],
  ['the user before what is usual in the company', { company: { usual: true }, user: false }, false, [true, false]],
  ['the user, whose choice the company then locked', { company: { locked: true }, user: true }, true, [true]],
  ['the company, by leaving one value', { company: { allowed: [false, 'x'] }, user: true }, false, [false]],
  ['the strictest value where the company allows none', { company: { allowed: [] } }, true, [true]],
] as const satisfies readonly (readonly [string, Record<string, unknown>, boolean, readonly boolean[]])[]) {
  test(`${what} decides`, () => {
    const { device, store } = open();
    // The choice is made in a store without company or environment, because the store under test
    // would refuse it wherever something is fixed. A `user` of `false` is a choice too, hence the
    // comparison with `undefined`.
    if (user !== undefined) store.set(SANDBOX, user);
    const state = open(device, company, { QUORVANE_EXEC_SANDBOX: variable }).store.state(SANDBOX);
    assert.deepEqual([state.value, state.allowed], [value, allowed]);
  });
}

test('a choice is kept in the file that always held it, beside what else is in there', () => {
  const { device, home, store } = open();
  writeFiles(home, {
    'experimental-features.json': { version: 1, enabled: { lifecycle_hooks: true, exec_sandbox: 'yes' }, updatedAt: 1 },
    'project-instructions.json': { fallbackNames: ['RULES.md'] },
  });
  // `'yes'` is neither `true` nor `false`, so the stored value is passed over and what is usual
  // applies.
  assert.equal(store.get(SANDBOX), false);
  store.set(SANDBOX, true);
  store.set('projectInstructions.requireTrust', true);
  const read = (name: string) => JSON.parse(readFileSync(join(home, name), 'utf8'));
  assert.deepEqual(read('experimental-features.json').enabled, { lifecycle_hooks: true, exec_sandbox: true });
  // The choices of this group lie at the top level of their file, so no `version` or `updatedAt`
  // is added.
  assert.deepEqual(read('project-instructions.json'), { fallbackNames: ['RULES.md'], requireTrust: true });
  assert.equal(open(device).store.get(SANDBOX), true);
});

test('refuses what is no choice or not the user’s, and records each attempt and change', () => {
  const { device, home, store } = open();
  const close = openAuditTrail(join(home, 'audit'));
  const managed = open(device, { locked: true, policy: 'ACME' }).store;
  assert.deepEqual(managed.state(SANDBOX).fixedBy, { who: 'company', name: 'ACME' });
  assert.throws(() => managed.set(SANDBOX, true), { code: 'GOVERNANCE_LOCKED' });
  assert.throws(() => open(device, {}, { QUORVANE_EXEC_SANDBOX: '1' }).store.set(SANDBOX, false), {
    code: 'SET_BY_ENVIRONMENT',
    message: /QUORVANE_EXEC_SANDBOX/,
  });
  assert.throws(() => store.set('time.travel', true), { code: 'UNKNOWN_SETTING' });
  // A name that a plain object answers to by inheritance must not pass as a setting.
  assert.throws(() => store.set('__proto__', true), { code: 'UNKNOWN_SETTING' });
  assert.throws(() => store.set(SANDBOX, 'on'), { code: 'UNKNOWN_CHOICE' });
  store.set(SANDBOX, true);
  // Two of the attempts leave an entry: the one against the company's lock and the one that
  // succeeded. The refusals for the environment, an unknown name and an unknown value are thrown
  // before anything is recorded.
  const entries = listAudit().map(({ action, result, subject }) => `${action} ${result} ${subject}`);
  assert.deepEqual(entries.sort(), [
    'experimental.change deny exec_sandbox=true',
    'experimental.change ok exec_sandbox=true',
  ]);
  close();
});

test('tells of every change, whoever made it: a person, the company, another account', () => {
  let tellOfCompany = () => {};
  const { scope } = open();
  const onChange = (listener: () => void) => {
    tellOfCompany = listener;
    return () => {};
  };
  const store = new SettingsStore({ scope, company: { ...noCompany, onChange }, environment: {} });
  const told: boolean[] = [];
  const stop = store.onChange(() => told.push(store.get(SANDBOX)));
  store.set(SANDBOX, true);
  tellOfCompany();
  scope.setActiveAccountKey('ben');
  stop();
  store.set(SANDBOX, true);
  // Ann's `true` is told twice, after her choice and after the company's signal. Ben has chosen
  // nothing, so the switch to him tells `false`, and the choice made after `stop` adds no fourth
  // entry.
  assert.deepEqual(told, [true, true, false]);
});

test('a setting may be kept by whoever makes it work', () => {
  const { store } = open();
  let language: unknown = 'ar';
  store.keepElsewhere('locale', {
    read: () => language,
    write: (value) => {
      language = value;
    },
  });
  assert.equal(store.get('locale'), 'ar');
  assert.equal(store.set('locale', 'vi').value, 'vi');
});
