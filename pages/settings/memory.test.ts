/*
 * Drives the memory section of settings through the life of one entry, which is added, reworded
 * and removed. Every row action takes the first row, so the test relies on the new entry standing
 * at the top.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, shows, texts } from '../../tests/previewPage.ts';

test('people see what is remembered, add to it, correct it and delete it', async () => {
  await open('locale=en-US#/settings?section=memory');
  await page.locator('[name=new-memory]').fill('Invoices go to Ms Li');
  await page.locator('[name=add-memory]').click();
  await shows('Invoices go to Ms Li', '.memory-list li');
  await page.locator('.memory-list li:first-child [name=edit-memory]').click();
  await page.locator('[name=memory]').fill('Invoices go to Mr Chen');
  await page.locator('[name=save-memory]').click();
  await shows('Invoices go to Mr Chen', '.memory-list li');
  await page.locator('.memory-list li:first-child [name=remove-memory]').click();
  await page.waitForFunction(() => !document.body.textContent?.includes('Mr Chen'));
  // The exact count comes from the preview's own entries, since the one made above is gone by now.
  await page.locator('[name=all-memories]').click();
  assert.equal((await texts('.memory-list li')).length, 12);
});
