/*
 * Drives the previewed application in a browser: each test types a first message, then checks
 * where it led and what note or answer appears. Two of them also take the guess back. The page is
 * shared, so ask opens the start address anew before typing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failures, open, page, shows, texts } from '../../tests/previewPage.ts';

async function ask(content: string): Promise<void> {
  await open('locale=en-US#/conversations');
  await page.locator('[name=first-message]').fill(content);
  await page.keyboard.press('Enter');
}
const place = () => page.evaluate(() => location.hash);

test('a first message goes to the right employee, and with one click to the general assistant instead', async () => {
  await ask('legal: may we sign this?');
  await shows('This went to Contract reviewer.', '.guess-note');
  await shows('may we sign this?', '.chat .said');
  // Kept before the undo, which moves on to another chat.
  const wrong = await place();
  await page.locator('[name=undo-guess]').click();
  await shows('General assistant', '.chat .place-header');
  await shows('may we sign this?', '.chat .said');
  assert.notEqual(await place(), wrong);
  assert.deepEqual(await texts('.guess-note'), []);
  // It has been said: the box is free for the next one.
  await page.locator('.new').click();
  assert.equal(await page.$eval('[name=first-message]', (box) => (box as HTMLTextAreaElement).value), '');
});

test('whoever names a place is led there, and can still ask in a chat', async () => {
  await ask('open settings');
  await shows('Opened “Settings”.', '.guess-note');
  assert.equal(await place(), '#/settings');
  // No chat was begun for a place, so undoing only starts one with the general assistant and has
  // none to leave.
  await page.locator('[name=undo-guess]').click();
  await shows('open settings', '.chat .said');
});

// The note takes this wording when the place for repeated work can't be opened; it then offers no
// other way.
test('what is to be repeated is done once, and people hear that', async () => {
  await ask('run the tests again every morning');
  await shows('Scheduled tasks aren’t available yet', '.guess-note');
});

test('a question about the application is answered with a link', async () => {
  await ask('Where is the language?');
  await shows('Where is the language?', '.usage-answer .said');
  await page.locator('.usage-answer a').click();
  // The address is waited for, since it may change only after the click has returned.
  await page.waitForFunction(() => location.hash === '#/settings?section=general');
  assert.deepEqual(failures, []);
});
