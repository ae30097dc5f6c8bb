import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, shows } from '../../tests/previewPage.ts';

test('people save their data, keep its key, and bring it in on another computer', async () => {
  await open('locale=en-US#/settings?section=data-migration');
  await page.locator('[name=export-data]').click();
  await shows('K7QM-2WXE', '.migration-key');
  await page.locator('[name=choose-data-file]').click();
  await page.locator('[name=migration-key]').fill('wrong');
  await page.locator('[name=import-data]').click();
  await page.locator('[name=verify-code]').fill('123456');
  await page.locator('[name=import-data]').click();
  await page.waitForSelector('.import-data .error');
  await page.locator('[name=migration-key]').fill('right');
  await page.locator('[name=import-data]').click();
  await page.locator('[name=restart]').click();
  assert.equal(await page.$('[name=migration-key]'), null);
  await shows('Takes effect after a restart', '.data-moves .entries');
});
