/*
 * Opens the operations section of the settings, rejects a finished task and expects the judgement
 * to stand in the records, with no error raised in the page.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failures, open, page, shows, texts } from '../../tests/previewPage.ts';

test('people see how their tasks ended, and say of a finished one whether it is what they wanted', async () => {
  await open('locale=en-US#/settings?section=operations');
  await shows('3 records are waiting', '.task-records');
  assert.equal((await texts('.task-records li')).length, 6);
  await page.locator('[name=reject]').click();
  // The button has to be gone first: a judgement is given once.
  await page.waitForFunction(() => !document.querySelector('[name=reject]'));
  await shows('Not as wanted', '.task-records .judged');
  assert.deepEqual(failures, []);
});
