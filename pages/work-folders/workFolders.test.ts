/*
 * Takes one folder through its whole life in the preview page: chosen for a chat, renamed, nearly
 * deleted with its chats, then removed alone. The steps build on each other, so their order
 * matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, shows, texts } from '../../tests/previewPage.ts';

const choose = (name: string) => page.locator(`[name=${name}]`).click();
/** The headings, each with how many chats stand below it. */
const groups = () =>
  page.$$eval('.groups :is(.folder-heading, .without-folder)', (headings) =>
    headings.map((heading) => [
      heading.querySelector('h3')?.textContent ?? heading.textContent,
      heading.nextElementSibling?.childElementCount,
    ]),
  );

test('a chat gets its folder at its title, and the list puts it there until the folder goes', async () => {
  await open('locale=en-US');
  assert.deepEqual(await groups(), []);
  await choose('work-folder');
  await choose('other-folder');
  await shows('Offers 1', '.folder-choice .name');
  // One of the three chats has moved, so two are left for the last group.
  assert.deepEqual(await groups(), [
    ['Offers 1', 1],
    ['No folder', 2],
  ]);

  await page.locator('.folder-heading [popovertarget]').click();
  await choose('rename-folder');
  await page.locator('.folder-heading input').fill('Offers of May');
  await page.keyboard.press('Enter');
  await shows('Offers of May', '.folder-choice .name');

  await page.locator('.folder-heading [popovertarget]').click();
  await choose('remove-folder');
  // One click too many doesn't delete a folder's chats.
  await choose('other');
  // The other button leads to a second question, and Escape there must leave the folder in place.
  await shows('Delete the chat here for good?', '.confirm');
  await page.keyboard.press('Escape');
  assert.equal((await texts('.folder-heading h3')).length, 1);

  await page.locator('.folder-heading [popovertarget]').click();
  await choose('remove-folder');
  await page.locator('.confirm .danger').click();
  // The heading goes only once the removal is through; the chats are counted after that, 1 + 2 as
  // before.
  await page.waitForFunction(() => !document.querySelector('.folder-heading'));
  assert.equal((await texts('.conversation-list li')).length, 3);
});
