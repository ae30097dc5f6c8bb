/*
 * Drives the preview in a browser, from a first sentence to a finished prompt, a template and a
 * translated reply. The tests share one page, and each opens the address it needs before anything
 * else. Within a test every step builds on the one before, so the order of the lines is part of
 * what is checked. The scripted answers come with a delay, which is why the tests wait for a text
 * or a selector before they read a value.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, say, shows, texts } from '../../tests/previewPage.ts';

/**
 * Reads the live value of a field, which its text in the document doesn't show after typing. The
 * callback runs in the page and can't use variables of this file.
 */
const typedIn = (name: string) => page.$eval(`[name=${name}]`, (box) => (box as HTMLTextAreaElement).value);

test('a sentence becomes a prompt: a question is answered, a section changed, a version restored, and it starts a chat', async () => {
  await open('locale=en-US#/conversations');
  await page.locator('[name=first-message]').fill('Write to our customers');
  await page.locator('.polish').click();
  await page.waitForSelector('[name=goal]');
  // The sentence from the message box has to arrive as the goal without being typed again.
  assert.equal(await typedIn('goal'), 'Write to our customers');
  await page.locator('[name=polish]').click();
  // The sections are locked while a round is under way. Waiting for this shows that the round has
  // begun before its question is answered.
  await page.waitForSelector('[name=constraints]:disabled');
  await page.locator('[name=q1]').fill('Chain stores');
  await page.locator('[name=answer]').click();
  await shows('Round 2', '.panel-round');
  // The round number alone isn't enough: the section has to be open again before its text is read
  // and others are edited.
  await page.waitForSelector('[name=constraints]:enabled');
  assert.equal(await typedIn('constraints'), 'At most one page.');

  await page.locator('[name=background]').fill('They have known us for years.');
  // Real key strokes go to the field that has the focus, so this also notices when the form takes
  // the focus away while somebody types.
  await page.focus('[name=deliverables]');
  await page.keyboard.type('One letter');
  await shows('Changed by hand', '.draft-versions');
  assert.equal(await typedIn('deliverables'), 'One letter');
  await page.locator('[name=start-chat]').click();
  await shows('## Constraints', '.utterance.user');
  // Checks that the goal and the background written by hand both reach the chat, in this order.
  // The pattern allows any white space between them, since the layout may differ.
  assert.match((await texts('.utterance.user .said')).join(), /Write to our customers\s*## Background\s*They have/);
});

test('a prompt is kept as a template, which can be changed and goes when it is deleted', async () => {
  await open('locale=en-US#/prompts');
  await page.locator('[name=goal]').fill('Weekly report');
  await page.locator('[name=polish]').click();
  // The answer is typed but not sent. Leaving for a new prompt and coming back through the list
  // must still show it.
  await page.locator('[name=q1]').fill('Our board');
  await page.locator('[name=new-prompt]').click();
  // The button for polishing is back only when the new, empty form has replaced the open question;
  // without this wait the next click could come too early.
  await page.waitForSelector('[name=polish]');
  await page.locator('.rows button').click();
  await page.waitForSelector('[name=q1]');
  assert.equal(await typedIn('q1'), 'Our board');
  await page.locator('[name=pass]').click();
  // Waits until the button can be used, which takes until the round that follows the passed
  // question is over.
  await page.locator('[name=template]:enabled').click();
  await page.locator('[name=title]').fill('Report');
  await page.locator('[name=save]').click();
  await shows('Report', '.rows');
  await page.locator('[name=remove]').click();
  await page.locator('dialog[open] .danger').click();
  // Also true when the list is gone altogether, so it holds whether or not other prompts remain.
  await page.waitForFunction(() => !document.querySelector('.rows')?.textContent?.includes('Templates'));
});

test('a reply in another language is translated when somebody wants it; the original stays at hand', async () => {
  await open('locale=en-US&speed=3000');
  await say('chinese');
  await page.locator('[name=translate]').click();
  await shows('All three reports are finished.', '.utterance');
  // The translation only covers the original, and this button has to bring it back unchanged.
  await page.locator('[name=original]').click();
  await shows('三份报告都写好了。', '.utterance');
  await page.locator('[name=follow]').click();
  await shows('Stop translating', '.translation-note');
  await say('chinese');
  // The second reply gets its own note without a click on translate, which makes two buttons in
  // all. Waiting for the count leaves the first reply's button out of doubt.
  await page.waitForFunction(() => document.querySelectorAll('[name=follow]').length === 2);
});
