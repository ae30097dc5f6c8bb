/*
 * Follows a repair of the engine in a chat that got no reply, and in the settings, where it is
 * stopped once and then fails. Both tests end by checking that `failures` is empty.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failures, open, page, say, shows, texts } from '../../tests/previewPage.ts';

test('who gets no reply because the engine doesn’t start sees it repaired, and sends again', async () => {
  await open('locale=en-US');
  await say('no engine');
  await shows('Downloading the engine’s files', '.chat-repair');
  await shows('The engine works.', '.chat-repair');
  // Counted before the click: with 2 utterances here, the wait below ends at the third.
  const before = (await texts('.utterance.user')).length;
  await page.locator('[name=say-again]').click();
  await page.waitForFunction((count) => document.querySelectorAll('.utterance.user').length > count, {}, before);
  assert.deepEqual(failures, []);
});

test('a repair can be stopped; one that failed says what to do', async () => {
  await open('locale=en-US&repair=fails#/settings?section=operations');
  await page.locator('[name=repair]').click();
  await page.locator('[name=cancel-repair]').click();
  await page.locator('[name=repair]').click();
  await shows('The disk is full.', '.repair-state');
  await page.waitForSelector('[name=download]');
  await shows('disk', '.engine-health pre');
  assert.deepEqual(failures, []);
});
