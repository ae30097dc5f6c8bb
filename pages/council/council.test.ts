/*
 * Plays one long story on the council page: a drafted question goes to three models, the result
 * outlives a change of place, and a second question is stopped from elsewhere. The steps build on
 * one another, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, shows, texts } from '../../tests/previewPage.ts';

test('what somebody began to write goes to several models, and one answer stands at the end without the one that failed', async () => {
  await open('locale=en-US#/conversations');
  await page.locator('[name=first-message]').fill('At home or abroad?');
  await page.locator('[name=discuss]').click();
  await page.waitForFunction(() => document.querySelectorAll('[name=member-model]').length === 3);
  const members = await page.$$eval('[name=member-model]', (boxes) =>
    boxes.map((box) => (box as HTMLInputElement).value),
  );
  // A set drops duplicates, so a size of 3 means three different models were suggested.
  assert.equal(new Set(members).size, 3);
  await page.locator('fieldset > div:nth-of-type(3) [name=member-model]').fill('gpt-5');
  await page.locator('[name=discuss]:enabled').click();
  await shows('Start at home', '.final');
  await shows('1 model did not answer', '.note');
  // Three were asked and one failed, so two ranked answers are left.
  assert.deepEqual(await texts('.council-answers li small'), ['No. 1 among the others', 'No. 2 among the others']);

  // It is still there for whoever was elsewhere in the meantime.
  await page.goto(`${page.url().split('#')[0]}#/settings`);
  // The address changes only after the #, so the document isn't loaded anew and what the page
  // holds in memory survives.
  await page.goto(`${page.url().split('#')[0]}#/council`);
  await shows('Start at home', '.final');
  // The form for a new question comes back with the former one in it.
  await page.locator('[name=new-question]').click();
  await page.waitForFunction(() =>
    document.querySelector<HTMLTextAreaElement>('[name=question]')?.value.includes('abroad'),
  );
  await page.locator('[name=question]').fill('long story');
  await page.locator('[name=discuss]:enabled').click();
  await page.locator('.side-bar .new').click();
  await shows('long story', '.running-work');
  await page.locator('.running-work .open').click();
  await page.locator('[name=stop-council]').click();
  await shows('Stopped', '.council-answers [role=status]');
});
