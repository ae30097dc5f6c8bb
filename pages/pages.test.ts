/*
 * Walks through the main window as a person would, with mouse and keyboard: signing in, writing to
 * employees, deciding on requests, tending the list of conversations, changing settings. All tests
 * share one page and run in the order written; each opens its own address, whose query sets the
 * scene, such as `signed-out` or `strict`. Because actions return before the page has followed
 * them, the tests wait for a text or an element before they go on. Errors gather over the whole
 * run and are judged by the last test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { KeyInput } from 'puppeteer-core';
import { record } from '../src/base/loose.ts';
import { bridgeMethods } from '../src/bridge/methods/index.ts';
import { failures, open, page, say, shows, texts, typed } from '../tests/previewPage.ts';
import type { quorvane } from './bridge.ts';

test('the pages call nothing that the main process lacks', async () => {
  await open('locale=en-US');
  // Lists what the page's bridge has as paths: a method within a group gives two names, such as
  // `knowledge` and `overview`, anything that isn't an object gives one. A null entry counts as an
  // empty group.
  const called = await page.evaluate(() =>
    Object.entries((globalThis as unknown as { quorvane: object }).quorvane).flatMap(([group, entry]) =>
      typeof entry === 'object' ? Object.keys(entry ?? {}).map((method) => [group, method]) : [[group]],
    ),
  );
  // Follows the path name by name through the methods of the main process; it is offered when
  // something defined stands at its end.
  const isOffered = (path: readonly string[]) =>
    path.reduce<unknown>((group, name) => record(group)[name], bridgeMethods) !== undefined;
  assert.deepEqual(
    called.filter((path) => !isOffered(path)),
    [],
  );
});

test('a wrong password is told in one sentence; the right one opens the conversations', async () => {
  await open('signed-out&locale=en-US');
  await page.locator('[name=identifier]').fill('ann@example.com');
  await page.locator('[name=password]').fill('wrong');
  await page.keyboard.press('Enter');
  await shows('The account or the password is wrong', '[role=alert]');
  await page.locator('[name=password]').fill('right');
  await page.keyboard.press('Enter');
  await shows('Sales in the third quarter', 'nav');
});

test('until the application has started anew for another account, nobody gets into a workspace', async () => {
  await open('signed-out&locale=en-US');
  // Replaced after the page has loaded and before the sign-in, so that the sign-in succeeds but
  // the status then speaks of a switch under way. Opening the page again would undo it.
  await page.evaluate(() => {
    const { quorvane } = globalThis as unknown as { quorvane: object };
    const authStatus = async () => ({ authenticated: true, user: {}, isSwitching: true });
    Object.assign(quorvane, { authStatus });
  });
  await page.locator('[name=identifier]').fill('ben@example.com');
  await page.locator('[name=password]').fill('right');
  await page.keyboard.press('Enter');
  await shows('Preparing your chats', '[role=status]');
  assert.equal(await page.$('nav'), null);
});

test('paid work on an empty balance begins only when the person agrees, once for each model', async () => {
  await open('locale=en-US');
  // Gives a promise that settles only when the dialog is answered. The first two calls are
  // therefore not awaited at once: the click that answers them would never come.
  const ask = () =>
    page.evaluate(() => {
      const { spendConfirm } = globalThis as unknown as { spendConfirm: (check: string) => Promise<string> };
      return spendConfirm('{"warn":true,"model":"quorvane-pro"}');
    });
  const refused = ask();
  await shows('quorvane-pro may not answer', 'dialog');
  await page.locator('dialog [name=other]').click();
  assert.equal(await refused, 'cancel');
  await shows('AI models', 'main');
  const agreed = ask();
  await page.locator('dialog .danger').click();
  // The second question starts only after the first is answered, and nobody clicks for it: the
  // consent to this model must still hold, or the test would hang.
  assert.deepEqual([await agreed, await ask()], ['continue', 'continue']);
});

test('people read why the service has ended their session', async () => {
  await open('locale=en-US');
  const evict = (message: string) =>
    page.evaluate((said) => {
      dispatchEvent(new CustomEvent('quorvane-session-evicted', { detail: { message: said } }));
    }, message);
  await evict('Signed in on another computer');
  await shows('Signed in on another computer');
  // The page is in English, so a Chinese reason is of no use to its reader; a general sentence is
  // expected in its place.
  await evict('账号已在别处登录');
  await shows('no longer valid');
});

test('a new person gets in with a code; each refusal stands at its field, and what was typed stays', async () => {
  await open('signed-out&locale=en-US');
  await page.locator('[name=identifier]').fill('ann@example.com');
  await page.locator('[data-way=register]').click();
  // This account exists already, so the refusal has to stand at the identifier and not at some
  // other field.
  await page.locator('.main').click();
  await shows('already exists', '.entry-field:has([name=identifier]) [role=alert]');
  await page.locator('[name=identifier]').fill('ben@example.com');
  await page.keyboard.press('Enter');
  // The code is typed without choosing a field, so the focus has to be there first.
  await page.waitForSelector('[name=code]:focus');
  assert.ok(await page.$('[name=again]:disabled'));
  await page.keyboard.type('654321');
  await page.locator('[name=newPassword]').fill('hello');
  await page.keyboard.press('Enter');
  await shows('wrong or has expired', '.entry-field:has([name=code]) [role=alert]');
  // Going to the other way of signing in and back, and through another language, must not empty
  // the password field.
  await page.locator('[data-way=password]').click();
  await page.locator('[data-way=register]').click();
  for (const language of ['ar', 'en-US']) await page.locator('[name=locale]').fill(language);
  assert.equal(await page.$eval('[name=newPassword]', (field) => (field as HTMLInputElement).value), 'hello');
  // The digits are 123 456 in Arabic script with a space between; they have to be accepted as they
  // are.
  await page.locator('[name=code]').fill('١٢٣ ٤٥٦');
  await page.keyboard.press('Enter');
  await page.waitForSelector('nav');
});

test('a message sent with the keyboard is answered; the reply stands once, its steps folded', async () => {
  await open('locale=en-US&speed=3000');
  await page.locator('.new').click();
  await page.locator('[data-employee=copywriter]').click();
  await page.locator('[name=message]').fill('one');
  // With Shift held, Enter breaks the line instead of sending. That is why `one` and `two` arrive
  // as a single message below.
  await page.keyboard.down('Shift');
  await page.keyboard.press('Enter');
  await page.keyboard.up('Shift');
  await page.keyboard.type('two');
  await page.keyboard.press('Enter');
  await shows('are not included', '.utterance:not(.live)');
  // The text may be there while the reply is still being completed; counting waits until nothing
  // is live any more.
  await page.waitForFunction(() => !document.querySelector('.live'));
  assert.deepEqual(await texts('.said'), ['one\ntwo']);
  assert.equal((await texts('.utterance.employee')).length, 1);
  assert.equal(await page.$('details[open]'), null);
  assert.equal(await typed(), '');
});

// Both answers take the same path up to the button; only what the employee says afterwards
// differs.
for (const [answer, press, said] of [
  ['allowed', '[name=allow]', 'Revenue in the third quarter'],
  ['refused', '[name=deny]', 'I will not delete anything'],
] as const) {
  test(`what needs the user's word shows the real command and goes on when it is ${answer}`, async () => {
    await open('locale=en-US&speed=3000');
    await say('rm -rf old');
    await shows('rm -rf old', '.approval pre');
    await shows('Waiting for you', 'nav');
    await page.locator(press).click();
    await shows(said, '.utterance:last-child');
    assert.equal(await page.$('.approval'), null);
  });
}

test('whoever decides with the keyboard can go on writing at once', async () => {
  await open('locale=en-US&speed=3000');
  await say('rm -rf old');
  // The buttons are disabled when a request appears, and a key pressed on a disabled one would do
  // nothing.
  await page.waitForSelector('.approval [name=allow]:enabled');
  await page.focus('.approval [name=allow]');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => !document.querySelector('.approval'));
  // No field is chosen before typing: the focus has to have gone back to the message box by itself
  // once the request is gone.
  await page.keyboard.type('thanks');
  assert.equal(await typed(), 'thanks');
  assert.ok(await page.$('[name=message]:focus'));
});

test('a request that has just appeared is not decided by a click meant for the one before', async () => {
  await open('locale=en-US&speed=3000');
  // The observer has to stand before the message is sent, so its promise is awaited only
  // afterwards. It notes the state of the button at the first change that shows it; a question
  // asked from outside could come when it is enabled already.
  const appears = page.evaluate(
    () =>
      new Promise((resolve) => {
        new MutationObserver((_, observer) => {
          const allow = document.querySelector<HTMLButtonElement>('.approval [name=allow]');
          if (!allow) return;
          observer.disconnect();
          resolve(allow.disabled);
        }).observe(document.body, { childList: true, subtree: true });
      }),
  );
  await say('rm -rf old');
  assert.equal(await appears, true);
});

test('however much there is to decide on, the buttons and the rest of the page stay in view', async () => {
  await page.setViewport({ width: 800, height: 420 });
  await open('locale=en-US');
  await say(`rm ${'a-file '.repeat(2000)}`);
  await page.waitForSelector('.approval');
  // The command is far longer than the low window, yet the document itself must not grow beyond
  // it; otherwise the buttons could be pushed out of view.
  assert.ok(await page.evaluate(() => document.documentElement.scrollHeight <= innerHeight));
  await page.locator('[name=allow]').click();
  // The page is shared, so the next tests need the usual height back.
  await page.setViewport({ width: 800, height: 600 });
});

test('a reply that waits for the network says so', async () => {
  await open('locale=en-US');
  await say('offline');
  await shows('goes on once', '.live');
});

test('while a reply is written, more can be said, and Escape stops it', async () => {
  await open('locale=en-US&speed=20');
  await say('long story');
  await shows('Revenue', '.live');
  await say('and shorter');
  await shows('and shorter', '.utterance.user');
  await page.focus('[name=message]');
  await page.keyboard.press('Escape');
  await shows('Stopped', '.utterance.employee');
  await page.waitForFunction(() => !document.querySelector('.live'));
});

test('earlier lines come as one scrolls to them; what one sends then comes into view', async () => {
  await open('locale=en-US&lines=150');
  // Each scroll upwards may bring another stretch of earlier lines; this goes on until the line
  // sought is among them.
  while (!(await texts('.said')).includes('150?')) {
    await page.$eval('.lines', (lines) => lines.scrollBy(0, -2000));
  }
  // A stretch that was added twice would raise this count.
  assert.equal((await texts('.said')).length, 76);
  await page.waitForSelector('.to-newest');
  await say('and now?');
  await page.waitForFunction(() => !document.querySelector('.to-newest'));
});

test('earlier lines are asked for once, even when the newest are read again meanwhile', async () => {
  await open('locale=en-US&lines=150');
  await page.waitForSelector('.said');
  const asked = await page.evaluate(async () => {
    const { conversation, conversationRuntime } = (globalThis as unknown as { quorvane: typeof quorvane }).quorvane;
    const { open: read } = conversation;
    const beforeIds: unknown[] = [];
    // Stands in front of the real `open`, notes each request for earlier lines and delays every
    // answer by 100 ms, so that two readings can overlap. The original is kept in `read`; calling
    // it through `conversation` would lead back here.
    const readSlowly: typeof read = async (id, wanted) => {
      if (wanted?.beforeId) beforeIds.push(wanted.beforeId);
      await new Promise((resolve) => setTimeout(resolve, 100));
      return read(id, wanted);
    };
    Object.assign(conversation, { open: readSlowly });
    const [newest] = await conversation.list();
    // The new title makes the newest lines be read again while the scroll below asks for earlier
    // ones.
    await conversationRuntime.rename(newest?.id ?? '', 'Budget');
    document.querySelector('.lines')?.scrollBy(0, -20_000);
    const count = () => document.querySelectorAll('.said').length;
    // `before` keeps the count from the start, so the loop waits frame by frame until lines have
    // been added.
    for (const before = count(); count() === before; ) await new Promise(requestAnimationFrame);
    return beforeIds;
  });
  assert.equal(asked.length, 1);
});

test('a message that could not be sent comes back into the box', async () => {
  await open('locale=en-US');
  await say('fail');
  await shows('You are offline', '[role=alert]');
  // What failed has to be in one place only: back in the box, and no longer among the lines that
  // were said.
  assert.equal(await typed(), 'fail');
  assert.ok(!(await texts('.said')).includes('fail'));
});

test('arrows walk through the list, and a conversation is deleted only after a second word', async () => {
  await open('locale=en-US');
  await page.focus('nav [tabindex="0"]');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await shows('Holiday announcement', 'main h1');
  await page.focus('nav [tabindex="0"]');
  await page.keyboard.press('Delete');
  // The first button of the dialog leaves things as they are, so all three conversations remain;
  // only the second round, with the button marked as dangerous, brings the list to two.
  await page.locator('dialog button').click();
  assert.equal((await texts('.conversation-list li')).length, 3);
  await page.focus('nav [tabindex="0"]');
  await page.keyboard.press('Delete');
  await page.locator('dialog .danger').click();
  await page.waitForFunction(() => document.querySelectorAll('.conversation-list li').length === 2);
});

test('a conversation gets another title where it stands; Escape leaves the old one', async () => {
  await open('locale=en-US');
  // Both rounds end with the same title: Enter keeps `Budget`, and Escape drops `Nonsense` in
  // favour of it.
  for (const [title, key] of [
    ['Budget', 'Enter'],
    ['Nonsense', 'Escape'],
  ] as const) {
    await page.locator('[name=rename]').click();
    await page.waitForSelector('[name=title]:focus');
    // Nothing is cleared before, so the old title has to be selected for the typed one to replace
    // it.
    await page.keyboard.type(title);
    await page.keyboard.press(key);
    await page.waitForFunction(() => document.querySelector('main h1')?.textContent?.trim() === 'Budget');
  }
  await shows('Budget', 'nav .title');
});

test('Escape that closes something else lets the reply go on', async () => {
  await open('locale=en-US&speed=20');
  await say('long story');
  // A text field, a menu and a dialog each take the Escape meant for them; none may pass it on to
  // the reply that is being written.
  for (const [opener, opened] of [
    ['[name=rename]', '[name=title]'],
    ['[name=mode]', '#modes:popover-open button'],
    ['nav .remove', 'dialog[open] button'],
  ] as const) {
    await page.$eval(opener, (button) => (button as HTMLElement).click());
    // Escape is pressed only once the focus is inside what was opened, and the next round starts
    // only after that is gone.
    await page.waitForSelector(`${opened}:focus`);
    await page.keyboard.press('Escape');
    await page.waitForFunction((selector) => !document.querySelector(selector), {}, opened);
  }
  await say('and shorter');
  await shows('and shorter', '.utterance.user');
  assert.equal(await page.$('.stopped'), null);
});

test('how much an employee may do is chosen with the keyboard, and only what the company allows', async () => {
  await open('locale=en-US&strict');
  // Opens the menu with Enter, presses the given keys in it and gives what the button says
  // afterwards.
  const mode = async (...keys: KeyInput[]) => {
    await page.focus('[name=mode]');
    for (const key of ['Enter', ...keys] as const) await page.keyboard.press(key);
    return page.$eval('[name=mode]', (button) => button.textContent);
  };
  await shows('Ask when needed', '[name=mode]');
  // The next entry is one that the company forbids: Enter must not choose it, and Escape closes
  // the menu that is still open.
  assert.match(String(await mode('ArrowDown', 'Enter', 'Escape')), /Ask when needed/);
  await mode('Home', 'Enter');
  await shows('Read only', '[name=mode]');
});

test('another language is there at once, from right to left where it is read so, and nothing stays Chinese', async () => {
  await open('#/settings?section=general');
  await page.focus('[name=locale]');
  await page.locator('[name=locale]').fill('ar');
  await shows('الإعدادات', 'main h1');
  assert.equal(await page.$eval('html', (html) => html.dir), 'rtl');
  assert.ok(await page.$('[name=locale]:focus'), 'the focus stays');
  // Takes only the innermost elements, and leaves out the options, which may name languages in
  // their own script, as well as the conversations in the list, whose titles are people's own
  // words.
  const own = await texts('.settings :not(option, :has(*)), nav :is(.places, .running-work, footer) *');
  assert.deepEqual(
    own.filter((text) => /\p{Script=Han}/u.test(text ?? '')),
    [],
  );
});

test('people switch a setting, unless the company decides it', async () => {
  await open('locale=en-US#/settings?section=experimental');
  await page.locator('[role=switch]').click();
  await page.waitForSelector('[role=switch]:checked');
  // The same section opened for a strict company: the switch is still shown, but can't be moved,
  // and the page says why.
  await open('locale=en-US&strict#/settings?section=experimental');
  await page.waitForSelector('[role=switch]:disabled');
  await shows('Your company manages', '.setting-field');
});

// Has to stay last, since it judges what the tests above have gathered.
test('none of this has raised an error in the page', () => assert.deepEqual(failures, []));
