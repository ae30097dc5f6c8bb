/*
 * Stops, repeats and adopts drafts in the preview page. Leaving one must lose nothing: a goal
 * returns to the form with its additions, and a task keeps its old steps.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, shows, texts } from '../../tests/previewPage.ts';

test('a goal that was stopped stands in the form again, and tasks that are planned anew replace the last ones', async () => {
  await open('unhurried&locale=en-US#/dynamic-workflows?new=goal');
  await page.locator('[name=goal]').fill('A weekly report');
  await page.locator('[name=write-steps]').click();
  await page.locator('[name=addition]').fill('One page');
  await page.locator('[name=add]').click();
  // The words join the draft only after the main process has answered; leaving sooner could bring
  // back the goal without them.
  await shows('One page', '.additions');
  await page.locator('[name=leave-draft]').click();
  const goal = await page.waitForSelector('[name=goal]');
  assert.equal(await goal?.evaluate((field) => (field as HTMLTextAreaElement).value), 'A weekly report\nOne page');

  const made = () => page.waitForSelector('[name=open-task]');
  await page.locator('[name=write-steps]').click();
  await made();
  await page.locator('[name=again]').click();
  // The button of the first try could still be there; the busy mark shows that the second has
  // begun.
  await page.waitForSelector('.workflow-draft[aria-busy=true]');
  await made();
  await page.locator('[name=open-task]').click();
  await shows('Prices of competitors', '.task-view h2');
  const names = await texts('[data-task]');
  // The first try's task was neither run nor changed, so it is deleted once the new one is made:
  // one name, not two.
  assert.equal(names.filter((name) => name?.includes('Prices of competitors')).length, 1);
});

test('a task keeps its steps until somebody takes the new ones', async () => {
  await open('locale=en-US#/dynamic-workflows?task=task-3');
  const planAnew = async () => {
    await page.locator('.task-heading [popovertarget]').click();
    await page.locator(':popover-open [name=plan-anew]').click();
    await page.waitForSelector('[name=adopt-steps]');
  };
  await planAnew();
  await page.locator('[name=leave-draft]').click();
  await shows('Collect the figures', '.task-view .run-steps');
  await planAnew();
  await page.locator('[name=adopt-steps]').click();
  await shows('Gather the facts', '.task-view .run-steps');
  // Adopted steps may bring a name of their own, but the task's name is written over it.
  assert.equal(await page.$eval('.task-view h2', ({ textContent }) => textContent), 'Contract check');
});
