/*
 * Runs openLoginItem with a settings store in a temporary folder and a fake system whose answer
 * each test supplies, then reads startAtLogin back from the store. Setting a value only queues the
 * call to the system, so the tests wait one turn of the event loop before they look.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate as afterAnswer } from 'node:timers/promises';
import { silentLog } from '../base/log/log.ts';
import { AccountScope } from '../core/accounts/accountScope.ts';
import { noCompany } from '../core/accounts/companyRules.ts';
import { SettingsStore } from '../core/settings/settingsStore.ts';
import { openLoginItem } from './loginItem.ts';

async function openOn(loginItem: (on?: boolean) => boolean) {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'login-item-')));
  const settingsStore = new SettingsStore({ scope, company: noCompany });
  const system = { loginItem: async (_item: unknown, on?: boolean) => loginItem(on) };
  await openLoginItem({ system, scope, settingsStore, log: silentLog });
  const state = () => settingsStore.all().find(({ name }) => name === 'startAtLogin');
  return { settingsStore, state };
}

test('the setting follows the system, also where people changed it there', async () => {
  let isOn = true;
  // Without a value the default repeats the current isOn, so the fake merely reports. That is how
  // true reaches the setting at the opening, before anybody has set it.
  const { settingsStore, state } = await openOn((on = isOn) => {
    isOn = on;
    return isOn;
  });
  assert.equal(state()?.value, true);
  settingsStore.set('startAtLogin', false);
  await afterAnswer();
  assert.deepEqual([isOn, state()?.value], [false, false]);
});

for (const [what, answer] of [
  ['keeps it as it is', () => false],
  [
    'fails',
    () => {
      // Fails the question at the opening too, but only a failed change leaves a remark.
      throw new Error('no rights');
    },
  ],
] as const) {
  test(`a system that ${what} leaves it off, and people read why`, async () => {
    const { settingsStore, state } = await openOn(answer);
    settingsStore.set('startAtLogin', true);
    await afterAnswer();
    assert.deepEqual([state()?.value, state()?.remark], [false, '系统没有接受这个设置']);
  });
}
