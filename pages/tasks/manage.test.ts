/*
 * Manages tasks through the menu in the heading of the open task. The first test takes one task
 * from template to deletion, the second removes a whole chain of tasks. Each step builds on the
 * state that the one before left in the page, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, shows, texts } from '../../tests/previewPage.ts';

/**
 * The menu is a popover and has to be opened first: `:popover-open` matches only while it is
 * shown.
 */
const choose = async (name: string) => {
  await page.locator('.task-heading [popovertarget]').click();
  await page.locator(`:popover-open [name=${name}]`).click();
};
const heading = () => page.$eval('.task-view h2', ({ textContent }) => textContent);

test('a task is made from a template, gets another name and place, and goes again', async () => {
  await open('locale=en-US#/dynamic-workflows?task=task-1');
  await choose('save-template');
  await shows('Answers to open tickets', '.notice');
  await page.locator('[name=new-task]').click();
  await page.locator('[name=by-hand]').click();
  await page.locator('[name=task-name]').fill('Answers of May');
  await page.select('[name=task-department]', 'dept-1');
  // The template saved above has to arrive in the list before its value can be read. That value is
  // taken from the page, as the test doesn't know it beforehand.
  await page.waitForSelector('[name=task-template] option:nth-child(2)');
  const template = await page.$eval(
    '[name=task-template] option:nth-child(2)',
    (one) => (one as HTMLOptionElement).value,
  );
  await page.select('[name=task-template]', template);
  await page.locator('[name=create-task]').click();
  await shows('Answers of May', '.task-view h2');
  // The new task has brought the template's four steps along.
  assert.equal((await texts('.run-steps .name')).length, 4);

  await choose('rename-task');
  await page.locator('.task-heading [name=name]').fill('Answers of June');
  await page.keyboard.press('Enter');
  await shows('Answers of June', '.task-row');
  await choose('move-task');
  await page.select('.task-heading [name=department]', 'dept-0');
  // The row has to stand in the section around the new department; finding its name anywhere on
  // the page would not prove the move.
  await page.waitForFunction(() =>
    document.querySelector('#dept-0')?.closest('section')?.textContent?.includes('of June'),
  );

  await choose('remove-task');
  await page.locator('.confirm .danger').click();
  await page.waitForFunction(() => !document.body.textContent?.includes('Answers of June'));
  // `heading` fails when there is no heading at all, so another task has to be open after the
  // removal.
  assert.notEqual(await heading(), 'Answers of June');
});

test('tasks that follow each other show their order, and go together', async () => {
  await open('locale=en-US#/dynamic-workflows?task=task-2');
  await page.waitForSelector('[data-stage=task-2][aria-current=true]');
  assert.deepEqual(await texts('.task-chain .name'), [
    'Quarterly report',
    'Price list for the trade fair',
    'Weekly figures',
  ]);
  // A stage in the chain is also a way to its task, which has to be open before the chain is
  // removed from its menu.
  await page.locator('[data-stage=task-0]').click();
  await shows('Quarterly report', '.task-view h2');
  await choose('remove-chain');
  await page.locator('.confirm .danger').click();
  // The selector matches either task, so null means that both are gone. The task outside the chain
  // has to remain.
  await page.waitForFunction(() => !document.querySelector('[data-task=task-0], [data-task=task-2]'));
  assert.ok(await page.$('[data-task=task-1]'));
});
