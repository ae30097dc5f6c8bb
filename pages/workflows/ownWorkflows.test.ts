/*
 * Checks in the preview page that two runs of own workflows wait for a person's answer and then
 * reach their end.
 */
import { test } from 'node:test';
import { open, page, shows } from '../../tests/previewPage.ts';

test('a run goes on once somebody has seen what became of a write that broke off', async () => {
  await open('locale=en-US#/workflows?workflow=invoices');
  // Going on stays barred until somebody says what became of the write.
  await page.waitForSelector('[name=retry-run]:disabled');
  await page.locator('[name=was-not-written]').click();
  await page.locator('[name=retry-run]:enabled').click();
  await shows('Done', '.workflow-run .facts');
});

test('a result is approved where the run asks', async () => {
  await open('locale=en-US#/workflows?workflow=minutes');
  await page.locator('.human-card [name=approve][aria-disabled=false]').click();
  await page.waitForFunction(() => !document.querySelector('.human-card'));
  await shows('Done', '.workflow-run .facts');
});
