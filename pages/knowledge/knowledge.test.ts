/*
 * Drives the knowledge place in a real page, from adding papers to settling a bank account on
 * which they differ and searching their words. Every test opens the address anew: without `papers`
 * in it the place starts empty, with it there are papers to compare and search. The steps build on
 * each other within a test, not between tests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, shows, texts } from '../../tests/previewPage.ts';

const choose = (selector: string) => page.locator(selector).click();
const place = '#/tools/knowledge';
const accounts = () => texts('[data-field=bank_account] .value');

test('papers that are added are read at once, and what they say stands there with its source', async () => {
  await open(`locale=en-US${place}`);
  await choose('.empty-state [name=add-papers]');
  await shows('Facts found: 4', '[data-paper="Invoice details.pdf"]');
  await shows('Invoice details.pdf', '[data-field=uscc] .source');
});

test('where papers differ people say which value is theirs, and correct what is wrong', async () => {
  await open(`locale=en-US&papers${place}`);
  await shows('Your documents differ', '[data-field=bank_account]');
  await choose('[data-field=bank_account] li:nth-child(2) [name=take]');
  // A click returns before the page has followed it, so the values are read only once this mark
  // stands. The value taken was second in the list and is expected first afterwards, with the
  // other one kept behind it.
  await page.waitForSelector('[data-field=bank_account] .sure');
  const [account, other] = await accounts();
  assert.deepEqual([account, other], ['9558 8012 0011 4455 223', '6222 0212 0200 1234 567']);

  await choose('[data-field=bank_account] [popovertarget]');
  await choose('[data-field=bank_account] [name=correct]');
  await page.locator('[data-field=bank_account] [name=value]').fill('1234 5678');
  await page.keyboard.press('Enter');
  await shows('1234 5678', '[data-field=bank_account] .value');

  // A fact that is typed in has no paper as its source, so the page has to name the user instead.
  await choose('[name=add-fact]');
  await page.locator('[name=field]').fill('bank_name');
  await page.locator('.company-facts form [name=value]').fill('City Bank');
  await choose('.company-facts form .main');
  await shows('Entered by you', '[data-field=bank_name]');
});

test('whoever looks for words sees what the papers say about them', async () => {
  await open(`locale=en-US&papers${place}`);
  await page.locator('.paper-list [type=search]').fill('invoices');
  await shows('invoices: payable within 30 days', '.passage-list');
});
