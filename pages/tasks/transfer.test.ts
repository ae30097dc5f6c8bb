/*
 * Takes tasks out to a file and in from one, through the preview page. The export needs a password
 * once connectors go along, and the import opens the file with the same one and shows its contents
 * before anything is added.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, shows, texts } from '../../tests/previewPage.ts';

test('a task is saved as a file, with a password once connectors go along', async () => {
  await open('locale=en-US#/dynamic-workflows?task=task-1');
  await page.locator('.task-heading [popovertarget]').click();
  await page.locator(':popover-open [name=export-task]').click();
  await page.locator('[name=with-connectors]').click();
  await page.locator('[name=save-task-file]').click();
  // The click above must not have saved: with connectors ticked, the empty password makes the
  // field invalid.
  assert.equal(
    await page.$eval('[name=export-password]', (field) => (field as HTMLInputElement).validity.valid),
    false,
  );
  await page.locator('[name=export-password]').fill('fair2027');
  await page.locator('[name=save-task-file]').click();
  await shows('Exported', '.notice');
});

test('people see what a file with tasks holds before they import it', async () => {
  await open('locale=en-US#/dynamic-workflows?new=goal');
  await page.locator('[name=from-file]').click();
  await page.locator('[name=choose-file]').click();
  // The wrong password comes first, to show that the form can be tried again after an error.
  for (const password of ['wrong one', 'fair2027']) {
    await page.locator('[name=file-password]').fill(password);
    await page.locator('[name=open-file]').click();
    // Waits for the refusal before the next password is written, so that the two attempts don't
    // overlap.
    if (password === 'wrong one') await page.waitForSelector('.import-tasks .error');
  }
  await shows('Invitations', '.import-tasks');
  // The file holds two connectors and neither is ticked: people have to choose them.
  assert.deepEqual(
    await page.$$eval('[name=connector]', (ticks) => ticks.map((tick) => (tick as HTMLInputElement).checked)),
    [false, false],
  );
  // The command is shown with six asterisks in place of the key's value, and "Event planner" has
  // to follow somewhere after it, on any line.
  assert.match((await texts('.import-tasks')).join(), /npx -y crm-mcp --api-key=\*{6}[\s\S]*Event planner/);
  await page.locator('[name=import-tasks]').click();
  await shows('Invitations', '.task-view h2');
});
