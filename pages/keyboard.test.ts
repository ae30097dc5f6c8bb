/*
 * Checks what the keyboard does across the window: searching, choosing shortcuts, writing drafts
 * and fetching back sent messages, and also that an address can lead to one line of a long chat.
 * Keys go to whatever has the focus, so the tests often wait for a focused box before they type.
 * The last test looks at the failures of those before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failures, open, page, say, shows, typed } from '../tests/previewPage.ts';

const search = async () => {
  await page.keyboard.down('Control');
  await page.keyboard.press('k');
  await page.keyboard.up('Control');
};
/**
 * Compares just the beginning, so an address that goes on with an id still counts.
 */
const leadsTo = (address: string) =>
  page.waitForFunction((wanted) => location.hash.startsWith(wanted), {}, `#${address}`);

test('places and chats are found from everywhere, by keyboard alone', async () => {
  await open('locale=en-US');
  await page.waitForSelector('[name=message]');
  await search();
  await page.locator('[name=search-all]').fill('shortcuts');
  await shows('Shortcuts', '.search [aria-selected=true]');
  await page.keyboard.press('Enter');
  await leadsTo('/settings?section=keys');
  await search();
  await page.locator('[name=search-all]').fill('holiday');
  await shows('Holiday announcement', '.search [aria-selected=true]');
  await page.keyboard.press('Enter');
  await shows('Holiday announcement', 'main h1');
  assert.equal(await page.$('.search[open]'), null);
});

test('people choose their keys, which then work at once; taken ones are refused', async () => {
  await open('locale=en-US#/settings?section=keys');
  await page.focus('[name=newConversation]');
  // Held down a little longer, it isn't taken for the new key.
  for (let times = 0; times < 2; times++) await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  // A second `down` without an `up` arrives as a repeat, as from a held key. It must not be taken
  // as a choice and refused.
  assert.equal(await page.$('main [role=alert]'), null);
  await page.keyboard.press('F6');
  await shows('F6', '[name=newConversation]');
  await page.locator('[name=focusInput]').click();
  await page.keyboard.press('F6');
  await shows('F6 is taken', '[role=alert]');
  // The refusal has left F6 with the new chat, so pressing it now opens one.
  await page.keyboard.press('F6');
  await leadsTo('/conversations');
});

test('a new chat takes what is typed at once, and keeps it until it is sent', async () => {
  await open('locale=en-US');
  await page.waitForSelector('[name=message]:focus');
  const newChat = async () => {
    await page.keyboard.down('Control');
    await page.keyboard.press('n');
    await page.keyboard.up('Control');
    await page.waitForSelector('[name=first-message]:focus');
  };
  const written = () => page.$eval('[name=first-message]', (box) => (box as HTMLTextAreaElement).value);
  await newChat();
  await page.keyboard.type('Plan the week');
  // Leaves the new chat with its draft unsent; coming back must bring the words again.
  await page.locator('.conversation-list .open').click();
  await page.waitForSelector('[name=message]:focus');
  await newChat();
  assert.equal(await written(), 'Plan the week');
  await page.keyboard.press('Enter');
  await shows('Plan the week', '.utterance');
  await newChat();
  // Sending has used up the draft, so the next new chat starts empty.
  assert.equal(await written(), '');
});

test('an address leads to a line far back in its chat', async () => {
  await open('locale=en-US&lines=300');
  await page.waitForSelector('[name=message]');
  await page.evaluate(() => {
    // Added to the address as it stands, which keeps the id of the open chat.
    location.hash += '&line=early-40';
  });
  await page.waitForFunction(() => {
    // While nothing is marked, the bottom falls back to 0 and the wait goes on. One visible edge
    // is enough: from 690 to 710 in a window 700 high passes.
    const { top = -1, bottom = 0 } = document.querySelector('.sought')?.getBoundingClientRect() ?? {};
    return bottom > 0 && top < innerHeight;
  });
});

test('what was sent before comes back into an empty message box, and goes again', async () => {
  await open('locale=en-US');
  await say('first');
  await shows('first', '.utterance');
  // The arrow fetches a sent message only into an empty box, so the box must have been cleared
  // first.
  await page.waitForFunction(() => document.querySelector<HTMLTextAreaElement>('[name=message]')?.value === '');
  await page.keyboard.press('ArrowUp');
  assert.equal(await typed(), 'first');
  await page.keyboard.press('ArrowDown');
  assert.equal(await typed(), '');
  await page.keyboard.type('a draft');
  await page.keyboard.press('ArrowUp');
  // A box with words in it keeps them.
  assert.equal(await typed(), 'a draft');
});

test('none of this has raised an error in the page', () => assert.deepEqual(failures, []));
