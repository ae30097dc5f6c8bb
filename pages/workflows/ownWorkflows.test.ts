import { test } from 'node:test';
import { open, page, shows } from '../../tests/previewPage.ts';

test('a goal becomes a workflow that is kept, run, and found again', async () => {
  await open('locale=en-US#/workflows');
  await page.locator('[name=new-workflow]').click();
  await page.locator('[name=goal]').fill('Minutes of each meeting');
  await page.locator('[name=write-steps]').click();
  await page.locator('[name=keep-workflow]').click();
  await page.locator('[name=workflow-input]').fill('The one of Monday');
  await page.locator('[name=start-workflow]').click();
  await shows('The one of Monday', '.workflow-run');
  await shows('Done', '.workflow-run .facts');
  await page.locator('[name=sum-up]').click();
  await shows('All points are in the list', '.result-summary');
  await shows('Weekly report', '.list [aria-current=true]');
});

test('a run goes on once somebody has seen what became of a write that broke off', async () => {
  await open('locale=en-US#/workflows?workflow=invoices');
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
