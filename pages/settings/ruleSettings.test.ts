/*
 * Checks the rules for commands and the audit trail in the preview page. The first test edits the
 * list of rules, the second opens the page with `strict` in its address and expects nothing to be
 * editable, and the third searches the trail.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, shows, texts } from '../../tests/previewPage.ts';

/**
 * The commands in the order of the list, read afresh at each call.
 */
const rules = () => texts('.rule-settings li code');

test('people add, change and remove rules, and read why one is refused', async () => {
  await open('locale=en-US#/settings?section=rules');
  await shows('npm test|ci', '.rule-settings');
  // The spaces are part of the test: ' git  push ' has to arrive in the list as 'git push',
  // trimmed and with one space inside.
  await page.locator('[name=command]').fill(' git  push ');
  await page.select('[name=decision]', 'forbidden');
  await page.keyboard.press('Enter');
  await shows('git push', '.rule-settings ul');
  assert.deepEqual(await rules(), ['npm test|ci', 'bash build.sh', 'git push']);
  await page.locator('[aria-label="Delete the rule for npm test|ci"]').click();
  await page.waitForFunction(() => document.querySelectorAll('.rule-settings li').length === 2);
  await page.select('[aria-label="What happens to bash build.sh"]', 'prompt');
  // The paragraph in a rule's row has to go once the decision is 'prompt'.
  await page.waitForFunction(() => !document.querySelector('.rule-settings li p'));
  await page.locator('[name=command]').fill('wrong');
  await page.keyboard.press('Enter');
  await shows('wrong', '.rule-settings [role=alert]');
  // The refused command has left no row behind, and the earlier changes still stand.
  assert.deepEqual(await rules(), ['bash build.sh', 'git push']);
});

test('where a company decides, people see its rules and change none', async () => {
  await open('locale=en-US&strict#/settings?section=rules');
  await shows('Releases go out on Mondays', '.rule-settings');
  // `:enabled` skips controls that are shown but switched off, so null means that none of them can
  // be used.
  assert.equal(await page.$('.rule-settings :is(input, select, button):enabled'), null);
});

test('the trail is searched by what people read', async () => {
  await open('locale=en-US#/settings?section=audit');
  await shows('rm -rf drafts', '.audit-settings');
  // The word is in small letters and isn't part of the command, yet it must find the row for 'git
  // push'.
  await page.locator('.audit-settings [name=search]').fill('mondays');
  await page.waitForFunction(() => document.querySelectorAll('.audit-settings li').length === 1);
  assert.deepEqual(await texts('.audit-settings li code'), ['git push']);
});
