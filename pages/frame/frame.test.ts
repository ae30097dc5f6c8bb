/*
 * Checks how people get about in the window: by rows, shortcuts, history, addresses, links and
 * search, in wide and narrow windows. Small helpers read the part of the address after the #,
 * change it, or wait until it is the wanted one. The tests share one page and run in the order
 * they are written, so the last can look at the failures of those before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failures, open, page, say, shows, texts } from '../../tests/previewPage.ts';

/**
 * Decoded, so that %3A reads as a colon.
 */
const place = () => page.evaluate(() => decodeURIComponent(location.hash));
/**
 * Wants the exact address: one with a further parameter doesn't count.
 */
const leadsTo = (address: string) => page.waitForFunction((wanted) => location.hash === wanted, {}, `#${address}`);
/**
 * Awaits each key before the next. A modifier has to be held around the call with `down` and `up`.
 */
const press = async (...keys: readonly Parameters<typeof page.keyboard.press>[0][]) => {
  for (const key of keys) await page.keyboard.press(key);
};
/**
 * Setting the hash moves within the loaded document, as an address typed by hand would, without a
 * reload.
 */
const goTo = (address: string) =>
  page.evaluate((wanted) => {
    location.hash = wanted;
  }, address);

// Three places, each in another language, at three widths make nine tests. The name serves twice:
// it finds the row, and after the reload it must show in the place itself.
for (const [address, name, locale] of [
  ['/conversations', 'New chat', 'en-US'],
  ['/approvals', '审批', 'zh-CN'],
  ['/settings', 'الإعدادات', 'ar'],
] as const) {
  for (const width of [1280, 900, 600]) {
    test(`${address} opens from its row by keyboard alone, ${width} px wide, and a reload keeps it: ${locale}`, async () => {
      await page.setViewport({ width, height: 700 });
      await open(`locale=${locale}`);
      await page.waitForSelector('[name=message]');
      // Below 760 px, the narrow breakpoint of the layout, the side bar is closed at first. A
      // focus inside `nav` tells that it has opened.
      if (width < 760) {
        await page.focus('.menu');
        await press('Enter');
        await page.waitForSelector('nav :focus');
      }
      // A handle keeps the element itself, which `evaluate` couldn't give back. The row is sought
      // by its text in the language of this test.
      const row = await page.evaluateHandle(
        (wanted) => [...document.querySelectorAll('nav button')].find((one) => one.textContent?.includes(wanted)),
        name,
      );
      await row.asElement()?.focus();
      await press('Enter');
      await leadsTo(address);
      await page.reload();
      await shows(name, 'main');
      assert.equal(await place(), `#${address}`);
    });
  }
}

test('a place that somebody chooses while the window starts is not taken from them', async () => {
  await open('locale=en-US&signed-out');
  await page.evaluate(() => {
    // As soon as there is a row to click, long before its page has loaded.
    new MutationObserver((_, observer) => {
      const row = document.querySelector<HTMLElement>('nav .new');
      if (!row) return;
      // Disconnected before the click, so that the changes which the click causes don't lead to
      // another one.
      observer.disconnect();
      row.click();
    }).observe(document.body, { childList: true, subtree: true });
  });
  await page.locator('[name=identifier]').fill('ann@example.com');
  await page.locator('[name=password]').fill('right');
  await press('Enter');
  await shows('Who should help you?', 'main');
});

test('shortcuts work from every place', async () => {
  await open('locale=en-US#/settings');
  // The focus goes into a text field first, since the shortcut has to work from there too.
  await page.focus('[name=search]');
  await page.keyboard.down('Control');
  await press('n');
  await page.keyboard.up('Control');
  await leadsTo('/conversations');
});

test('back leads to the place before, forward to the one after', async () => {
  await page.setViewport({ width: 1280, height: 700 });
  await open('locale=en-US');
  await page.waitForSelector('[name=message]');
  // Kept with the id of the chat, so going back must lead to the same chat and not just to the
  // same kind of place.
  const chat = await place();
  await page.locator('[name=settings]').click();
  await shows('Sign out', 'main');
  await page.goBack();
  await page.waitForSelector('[name=message]');
  assert.equal(await place(), chat);
  await page.goForward();
  await shows('Sign out', 'main');
});

test('other names of a place lead on to it; an address that leads nowhere to the first page', async () => {
  await open('locale=en-US');
  await page.waitForSelector('[name=message]');
  // Splits at `id=`: from `#/conversations?id=abc` it takes `abc` and skips what stands before.
  const [, chat = ''] = (await place()).split('id=');
  await goTo(`/manage?mode=office&sel=conv:${chat}`);
  await leadsTo(`/conversations?id=${chat}`);
  await goTo('/nowhere');
  await leadsTo('/conversations');
});

test('a place that a sentence names is a link to it', async () => {
  await open('locale=en-US');
  await say('no model');
  await page.locator('[role=alert] a').click();
  await leadsTo('/settings?section=ai-models');
  await page.waitForSelector('[name=provider]');
});

test('what works and what waits is seen from every place; a click leads there, and the answer can be given at once', async () => {
  await open('locale=en-US&speed=10');
  // This chat will wait for an approval while the one opened next goes on working, so both states
  // can be seen side by side.
  await say('rm -rf old');
  await page.locator('.conversation-list li:nth-child(2) .open').click();
  await shows('Holiday announcement', 'main h1');
  await say('long story');
  await goTo('/settings');
  await shows('Sales in the third quarter', '.running-work .waiting');
  await shows('Holiday announcement', '.running-work .working');
  await page.locator('.running-work .working').click();
  await shows('Holiday announcement', 'main h1');
  await goTo('/approvals');
  await page.locator('main [name=allow]').click();
  await shows('Nothing waits for you', 'main');
  // Looks once, without waiting: the mark must be gone by the time the page says that nothing
  // waits.
  assert.equal(await page.$('.running-work .waiting'), null);
});

test('a narrow window says that something waits, and Escape closes what lies over the place', async () => {
  await page.setViewport({ width: 600, height: 700 });
  await open('locale=en-US');
  await say('rm -rf old');
  await shows('1 thing waits for you', '.menu');
  await page.locator('.menu').click();
  await page.waitForSelector('nav :focus');
  // `inert` keeps focus and clicks out of the place while the side bar lies over it.
  assert.ok(await page.$('main[inert]'));
  await press('Escape');
  // Escape gives the focus back to the button that opened the side bar, so keyboard users don't
  // lose their position.
  await page.waitForSelector('.menu:focus');
  assert.equal(await page.$('main[inert]'), null);
  // The width belongs to the shared page and would otherwise stay narrow for the tests that
  // follow.
  await page.setViewport({ width: 1280, height: 700 });
});

for (const width of [1280, 600]) {
  test(`whoever opens a place by keyboard goes on in it, ${width} px wide`, async () => {
    await page.setViewport({ width, height: 700 });
    await open('locale=en-US');
    await page.waitForSelector('[name=message]:focus');
    await page.keyboard.down('Control');
    await press('k');
    await page.keyboard.up('Control');
    await page.locator('[name=search-all]').fill('shortcuts');
    await shows('Shortcuts', '.search [aria-selected=true]');
    await press('Enter');
    // The heading takes the focus, so the next Tab goes on inside the new place.
    await page.waitForSelector('main h1:focus');
    if (width < 760) {
      // Opens the side bar and presses Enter on the settings row, which must have the focus
      // already. The side bar has closed again once `main` is no longer inert.
      const chooseSettings = async () => {
        await page.focus('.menu');
        await press('Enter');
        await page.waitForSelector('nav [name=settings]:focus');
        await press('Enter');
        await page.waitForSelector('main:not([inert])');
      };
      await chooseSettings();
      await page.waitForSelector('main h1:focus');
      // It stands open already.
      await chooseSettings();
      await page.focus('.settings .list .place-row');
      await press('Enter');
      await page.waitForSelector('main h1:focus');
    }
    await page.setViewport({ width: 1280, height: 700 });
  });
}

test('changed files stand beside their chat', async () => {
  await open('locale=en-US');
  await page.locator('.conversation-list li:nth-child(3) .open').click();
  await page.locator('.panel-opener').click();
  await shows('supplier-2026.md', '.side-panel');
  await page.locator('.conversation-list li:nth-child(1) .open').click();
  // A missing panel passes as well, since the text is then undefined.
  await page.waitForFunction(() => !document.querySelector('.side-panel')?.textContent?.includes('supplier-2026.md'));
});

test('settings are found by what they hold', async () => {
  await open('locale=en-US#/settings');
  await page.locator('[name=search]').fill('api key');
  // Waiting for a single button makes sure that the list has been filtered before its text is
  // read.
  await page.waitForFunction(() => document.querySelectorAll('.settings .list button').length === 1);
  assert.deepEqual(await texts('.settings .list button'), ['AI models']);
});

// Stays last, because it can report only what was raised before it runs.
test('none of this has raised an error in the page', () => assert.deepEqual(failures, []));
