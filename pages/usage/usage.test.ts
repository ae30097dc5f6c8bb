/*
 * Walks the data board in the preview page: first what it shows of use, prices and quotas, then
 * whether a daily limit outlives a change of place.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failures, open, page, shows, texts } from '../../tests/previewPage.ts';

test('people see what was used by whom, and a budget that they set is kept', async () => {
  await open('locale=en-US#/data-board');
  await shows('18.72', '.sums');
  await shows('General assistant', '.usage-table');
  await shows('Price unknown', '.usage-table');
  await shows('950.5 Orvel of 1,000 Orvel used', '.quota-list');
  assert.equal((await texts('.daily-bars li')).length, 30);

  await page.locator('[name=budget-enabled]').click();
  await page.locator('[name=dailyLimitUSD]').fill('2.5');
  await page.locator('[name=save-budget]').click();
  await shows('Saved', '.budget-form');
  // The form has to go and come back: waiting for the other view makes sure of that, or the field
  // could still hold the typed text.
  await page.evaluate(() => {
    location.hash = '/approvals';
  });
  await page.waitForSelector('.waiting-view');
  await page.evaluate(() => {
    location.hash = '/data-board';
  });
  await page.waitForSelector('[name=dailyLimitUSD]');
  assert.equal(await page.$eval('[name=dailyLimitUSD]', (field) => (field as HTMLInputElement).value), '2.5');
  assert.deepEqual(failures, []);
});
