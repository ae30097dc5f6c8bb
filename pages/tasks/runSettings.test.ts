/*
 * Checks two settings of a task's runs: the folder for results and the limit on spending. Both
 * tests look at what the field shows after something else has changed, either the list of folders
 * or the open task.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, shows } from '../../tests/previewPage.ts';

/**
 * The text that people see in the closed list, not the value of the option.
 */
const chosenFolder = () =>
  page.$eval('[name=output-folder]', (field) => (field as HTMLSelectElement).selectedOptions[0]?.textContent?.trim());

test("a task's results go to the folder that somebody chooses, and it is said when that leaves the list", async () => {
  await open('locale=en-US#/dynamic-workflows');
  await page.locator('.task-view > details > summary').click();
  await page.locator('[name=other-output-folder]').click();
  await shows('Offers 1', '.run-settings option');
  assert.equal(await chosenFolder(), 'Offers 1');

  await page.locator('.folder-heading [popovertarget]').click();
  await page.locator('[name=remove-folder]').click();
  await page.locator('.confirm .danger').click();
  await page.waitForSelector('.run-settings [role=alert]');
  // The choice isn't dropped silently when its folder goes: the field names it as removed and an
  // alert stands beside it until somebody chooses anew.
  assert.equal(await chosenFolder(), 'A removed folder');
  await page.select('[name=output-folder]', '');
  await page.waitForFunction(() => !document.querySelector('.run-settings [role=alert]'));
});

test('a run may cost what somebody writes, or anything when the field is empty', async () => {
  const limitField = '[name=spend-limit]';
  // Only the hash differs, so the page stays loaded, and `replace` adds no entry to the history.
  const goTo = (task: string) => page.evaluate((id) => location.replace(`#/dynamic-workflows?task=${id}`), task);
  // The callback runs in the page and can't see this test's variables, so the selector and the
  // value are passed as arguments.
  const hasLimit = (limit: string) =>
    page.waitForFunction(
      (field, wanted) => document.querySelector<HTMLInputElement>(field)?.value === wanted,
      {},
      limitField,
      limit,
    );
  await open('locale=en-US#/dynamic-workflows?task=task-1');
  await hasLimit('2000');
  for (const limit of ['500', '']) {
    await page.$eval(
      limitField,
      (field, written) => {
        // Setting the value from a script fires no event, so the change has to be announced by
        // hand.
        (field as HTMLInputElement).value = written;
        field.dispatchEvent(new Event('change'));
      },
      limit,
    );
    // Going away and back proves that the limit was kept for the task and isn't just left over in
    // the field. Waiting for the other task's 2000 makes sure that the switch has happened;
    // without it, the last check could pass on the old value.
    await goTo('task-2');
    await hasLimit('2000');
    await goTo('task-1');
    await hasLimit(limit);
  }
});
