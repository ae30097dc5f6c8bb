/*
 * Plays a person at the chat page in a real browser and checks what they would see, keep or hear
 * while a reply is written and after it ends. The tests share one `page`, and those that use it
 * begin by opening it anew with their own query. From there they mostly say something, wait for
 * words to appear in a given place, and only then look closer. The last test reads `failures`,
 * which belongs to the whole run, so it has to stay at the end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failures, open, page, say, shows, texts, typed } from '../../tests/previewPage.ts';

/**
 * True at once when no reply is live, so callers first wait for words of the reply to appear.
 */
const isWritten = () => page.waitForFunction(() => !document.querySelector('.live'));
/** Where the first line that can be seen stands, and what it says. */
const underTheEye = () =>
  page.evaluate(() => {
    const line = document.elementFromPoint(700, 300)?.closest('.utterance');
    return [line?.textContent?.slice(0, 40), Math.round(line?.getBoundingClientRect().top ?? 0)];
  });
/**
 * Scrolling, size observers and the once-a-frame display of a reply act in later frames, so a
 * position read at once could still change.
 */
const settle = () =>
  page.evaluate(async () => {
    for (let frame = 0; frame < 10; frame++) await new Promise(requestAnimationFrame);
  });

// Focus, selection and an opened `details` live in the DOM nodes themselves. Rendering the
// finished reply with new nodes would lose all three.
test('a finished reply keeps what somebody has opened and selected in it, and the focus', async () => {
  await open('locale=en-US&speed=300');
  await say('hello');
  await shows('Renewals', '.live');
  await page.focus('.live .tool-call summary');
  await page.keyboard.press('Enter');
  await page.evaluate(() => getSelection()?.selectAllChildren(document.querySelector('.live .markdown p') as Element));
  await isWritten();
  assert.ok(await page.$('.tool-call[open] summary:focus'));
  assert.match(await page.evaluate(() => String(getSelection())), /Revenue in the third/);
});

test('nothing moves under the eye of somebody who reads further up, neither when a reply ends nor when earlier lines come', async () => {
  await page.setViewport({ width: 1280, height: 700 });
  await open('locale=en-US&lines=200&speed=3000');
  await say('long');
  await shows('Revenue', '.live');
  // Far more than the few pixels that count as being at the end, so the page stops following the
  // text.
  await page.$eval('.lines', (lines) => lines.scrollBy(0, -2500));
  await settle();
  const before = await underTheEye();
  await isWritten();
  await settle();
  assert.deepEqual(await underTheEye(), before);

  const first = await page.$eval('.said', (line) => line.textContent);
  await page.$eval('.lines', (lines) => lines.scrollTo(0, 0));
  await page.waitForFunction((text) => document.querySelector('.said')?.textContent !== text, {}, first);
  await settle();
  const { scrollTop, isThere } = await page.$eval(
    '.lines',
    (lines, text) => {
      // Looked up by its text, because it is no longer the first once earlier lines stand above
      // it.
      const line = [...lines.querySelectorAll('.said')].find((said) => said.textContent === text);
      return { scrollTop: lines.scrollTop, isThere: Math.abs(line?.getBoundingClientRect().top ?? 0) < 400 };
    },
    first,
  );
  assert.ok(scrollTop > 0 && isThere, `The first line was left behind at ${scrollTop}`);
});

test('files go with the message, and come back with it when it could not be sent', async () => {
  await open('locale=en-US&speed=3000');
  // The wait has to begin before the click, or the chooser could open unnoticed.
  const [chooser] = await Promise.all([page.waitForFileChooser(), page.click('[name=attach]')]);
  await chooser.accept([import.meta.filename]);
  await shows('chatPage.test.ts', '.message-box');
  await say('fail');
  await shows('You are offline', '[role=alert]');
  assert.equal(await typed(), 'fail');
  assert.equal((await texts('.message-box .file-chip')).length, 1);
  // The draft is kept in the session storage, so the file must outlast a reload too.
  await page.reload();
  await shows('chatPage.test.ts', '.message-box');
  await say('What is this?');
  await shows('chatPage.test.ts', '.utterance.user');
  assert.equal((await texts('.utterance.user .said')).at(-1), 'What is this?');
  assert.deepEqual(await texts('.message-box .file-chip'), []);
});

test('what was said into a turn can be taken back until it is read', async () => {
  await open('locale=en-US&speed=2');
  await say('long story');
  await shows('Revenue', '.live');
  await say('and shorter');
  await page.locator('.utterance .unread button').click();
  // The words return to the box some time after the click, so reading it straight away could find
  // it empty.
  await page.waitForFunction(() => document.querySelector<HTMLTextAreaElement>('[name=message]')?.value !== '');
  assert.equal(await typed(), 'and shorter');
  assert.ok(!(await texts('.said')).includes('and shorter'));
});

test('a reply says what people have to know about it, and keeps saying it', async () => {
  await open('locale=en-US&speed=3000');
  await say('warn');
  await shows('are not included', '.utterance:last-child');
  await isWritten();
  await shows('no file will really change', '.utterance:last-child .warning');
  await say('busy');
  await shows('in its queue', '.live');
});

// The status names the speaker first and gives the words only when they are complete.
test('whoever listens hears that a reply is under way, and then the reply', async () => {
  await open('locale=en-US&speed=300');
  await say('hello');
  await shows('General assistant is replying', '.chat > [role=status]');
  await isWritten();
  await shows('Revenue in the third quarter was 12.84 million', '.chat > [role=status]');
});

test('in a group "@" offers the members and the project manager', async () => {
  await open('locale=en-US&group');
  await page.waitForSelector('.group-members');
  await page.locator('[name=message]').fill('@');
  await shows('VelmaroPM', '.mention-list');
  assert.equal((await texts('.mention-list li')).length, 3);
});

test('none of this has raised an error in the page', () => assert.deepEqual(failures, []));
