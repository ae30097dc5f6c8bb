/*
 * Edits the requirements of a task in the preview page while a second change arrives from
 * elsewhere. The other change is made directly through `quorvane` in the page, between opening the
 * form and saving it. After that a requirement is added and one deleted, and the ids show what
 * became of the list.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, shows, texts } from '../../tests/previewPage.ts';

test('somebody rewords, adds and deletes requirements, and no change that others make meanwhile is lost', async () => {
  await open('locale=en-US#/dynamic-workflows');
  await page.locator('[data-requirement=R002] button').click();
  await shows('totals by region and product', '.requirement-form blockquote');
  // Changes R001 while the form for R002 is open, so the list has moved on from what the form was
  // opened with.
  await page.evaluate(async () => {
    const { quorvane } = window as unknown as typeof import('../bridge.ts');
    // The defaults serve the types: a missing checklist would give version 0 and no items, and
    // then no R001 could change.
    const { version = 0, items = [] } = (await quorvane.workspaceTaskRequirementsGet('task-0')) ?? {};
    const edited = items.map((item) => (item.id === 'R001' ? { ...item, text: 'Changed elsewhere' } : item));
    await quorvane.workspaceTaskRequirementsUpdate({ taskId: 'task-0', baseVersion: version, items: edited });
  });
  await page.locator('[name=requirement]').fill('Totals by region only');
  await page.locator('[name=save-requirement]').click();
  // Both texts have to stand: the one from the form and the one that came in between.
  await shows('Totals by region only', '[data-requirement=R002] .text');
  await shows('Changed elsewhere', '[data-requirement=R001] .text');

  await page.locator('[name=add-requirement]').click();
  await page.locator('[name=requirement]').fill('In two languages');
  await page.locator('[name=save-requirement]').click();
  // The new item gets the number after the highest, R005, and no step refers to it yet.
  await shows('Not covered by any step yet', '[data-requirement=R006]');

  await page.locator('[data-requirement=R003] button').click();
  await page.locator('[name=remove-requirement]').click();
  await page.locator('.confirm .danger').click();
  await page.waitForFunction(() => !document.querySelector('[data-requirement=R003]'));
  // The gap at R003 stays. Ids aren't renumbered when an item goes.
  assert.deepEqual(await texts('.requirement-list .id'), ['R001', 'R002', 'R004', 'R005', 'R006']);
});
