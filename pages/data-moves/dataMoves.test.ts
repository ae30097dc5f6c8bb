/*
 * Goes through the data section of the settings, first with an export and an import, then with a
 * move from other assistants, and ends at the offer shown beside the conversations. Each test
 * begins by opening the address it needs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, shows, texts } from '../../tests/previewPage.ts';

test('people save their data, keep its key, and bring it in on another computer', async () => {
  await open('locale=en-US#/settings?section=data-migration');
  await page.locator('[name=export-data]').click();
  await shows('K7QM-2WXE', '.migration-key');
  await page.locator('[name=choose-data-file]').click();
  await page.locator('[name=migration-key]').fill('wrong');
  await page.locator('[name=import-data]').click();
  // The code is filled in between two presses of the same button; the error is awaited only after
  // the second.
  await page.locator('[name=verify-code]').fill('123456');
  await page.locator('[name=import-data]').click();
  await page.waitForSelector('.import-data .error');
  // Just the key is corrected here; the code isn't typed again.
  await page.locator('[name=migration-key]').fill('right');
  await page.locator('[name=import-data]').click();
  await page.locator('[name=restart]').click();
  // `$` looks once and doesn't wait, so the field must be gone by now.
  assert.equal(await page.$('[name=migration-key]'), null);
  await shows('Takes effect after a restart', '.data-moves .entries');
});

test('people see what other assistants hold, what came of it, and what did not', async () => {
  await open('locale=en-US#/settings?section=data-migration');
  await shows('256', '.other-assistants');
  await page.locator('[name=assistant][value=hermes]').click();
  await page.locator('[name=scope][value=connectors]').click();
  // It is gone again soon: whoever looks after the click may come too late.
  const isCounted = () => /Chats \(\d+\/128\)/.test(document.querySelector('.other-assistants')?.textContent ?? '');
  // The wait starts before the click and is awaited after it. Polling on mutations looks whenever
  // the DOM changes, so a short-lived count isn't missed between two looks.
  const counted = page.waitForFunction(isCounted, { polling: 'mutation' });
  await page.locator('[name=bring-over]').click();
  await counted;
  await shows('100 new, 1 skipped', '.other-assistants .outcome');
  await shows('fast-money', '.other-assistants details');
  // The box for connectors was clicked before the run, and the outcome names the four other kinds.
  const outcomes = await texts('.other-assistants .outcome > ul b');
  assert.deepEqual(outcomes, ['Chats', 'Project folders', 'Skills', 'Memory']);
});

test('whoever has talked with other assistants is told so once', async () => {
  await open('locale=en-US#/conversations');
  await shows('Claude Code, Hermes', '.migration-offer');
  await page.locator('[name=dismiss-migration]').click();
  await page.waitForFunction(() => !document.querySelector('.migration-offer'));
});
