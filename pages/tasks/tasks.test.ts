/*
 * Checks the list of tasks and the view of their runs. The first test asks for 500 tasks in the
 * address, to see that rows are drawn in portions and that the search covers the rest; the second
 * compares two runs of one task.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, shows, texts } from '../../tests/previewPage.ts';

test('a long list grows while somebody scrolls, and the search finds what isn’t drawn yet', async () => {
  await open('locale=en-US&tasks=500#/dynamic-workflows');
  await page.waitForSelector('[data-task]');
  const rows = () => page.$$eval('[data-task]', ({ length }) => length);
  // Rows come 60 at a time: 60 at first, 120 after one scroll to the end.
  assert.equal(await rows(), 60);
  await page.$eval('.tasks-place > .list', (list) => list.scrollTo(0, list.scrollHeight));
  await page.waitForFunction(() => document.querySelectorAll('[data-task]').length === 120);
  // Only 120 of the 500 rows are drawn at this point, so the search can't rely on what is in the
  // document.
  await page.locator('[name=search]').fill('task 499');
  await page.waitForFunction(() => document.querySelectorAll('[data-task]').length === 1);
  await page.locator('[name=search]').fill('nothing like it');
  await shows('No matching tasks', '.list');
});

test('each run shows how far its steps came, and why one failed', async () => {
  await open('locale=en-US#/dynamic-workflows');
  await page.locator('[data-task=task-1]').click();
  await shows('has no sheet', '[data-step=s1]');
  const states = () => texts('.run-steps .run-state');
  assert.deepEqual(await states(), ['Done', 'Failed', 'Not started', 'Not started']);
  await page.locator('[data-run=run-1-1]').click();
  // The states are read at once and without waiting, so the chosen run has to be current first.
  await page.waitForSelector('[data-run=run-1-1][aria-current=true]');
  assert.deepEqual(await states(), ['Done', 'Done', 'Done', 'Done']);
});
