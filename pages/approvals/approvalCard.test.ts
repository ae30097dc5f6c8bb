/*
 * Drives the approval card in a real page: each test opens the page anew and says an `rm` command,
 * which brings up the card. They share one page, so window size and held keys carry over unless
 * they are put back. The last test looks at the failures gathered along the way and has to stay
 * last.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failures, open, page, say } from '../../tests/previewPage.ts';
import type { quorvane } from '../bridge.ts';

const SIX_LINES = 'one\ntwo\nthree\nfour\nfive\nsix';
const isEnabled = () => page.waitForSelector('.approval [name=allow]:enabled');
/**
 * Types into whatever has the focus, so focus the field first.
 */
const write = (text: string) => page.evaluate((typed) => document.execCommand('insertText', false, typed), text);

/** Those that somebody doesn't see whole, or would miss with a click. */
const outOfReach = (selectors: readonly string[]) =>
  page.evaluate(
    (wanted) =>
      wanted.filter((selector) => {
        const element = document.querySelector(selector);
        // A missing element gets zeros here and fails the check below, so it is reported too.
        const { left = 0, right = 0, top = 0, bottom = 0 } = element?.getBoundingClientRect() ?? {};
        const corners = [
          [left + 6, top + 6],
          [right - 6, bottom - 6],
        ] as const;
        // Outside the window elementFromPoint gives null, which no element contains. In a window
        // 240 high, a button ending at 250 is tested at 244 and reported; one ending at 245 is
        // tested at 239 and passes.
        return !corners.every(([x, y]) => element?.contains(document.elementFromPoint(x, y)));
      }),
    selectors,
  );

for (const locale of ['en-US', 'zh-CN', 'ar', 'vi', 'ms']) {
  test(`the danger and both answers are in sight in the smallest windows, whatever was typed: ${locale}`, async () => {
    // A usual laptop at 200, 250 and 320 %.
    for (const [width, height] of [
      [683, 384],
      [546, 307],
      [427, 240],
    ] as const) {
      // A screen of 1366 by 768 at 250 % leaves about 546 by 307.
      await page.setViewport({ width, height });
      await open(`locale=${locale}`);
      await say(`rm ${'a-file '.repeat(200)}`);
      await isEnabled();
      await page.focus('[name=message]');
      await write(SIX_LINES);
      assert.deepEqual(await outOfReach(['.reason', '[name=allow]', '[name=deny]', '[name=message]']), [], `${width}`);
    }
    // Later tests use the same page and expect a usual window.
    await page.setViewport({ width: 1280, height: 800 });
  });
}

test('from the message, the answers are one and two steps back', async () => {
  await open('locale=en-US');
  await say('rm x');
  await isEnabled();
  await page.focus('[name=message]');
  await page.keyboard.down('Shift');
  for (const name of ['deny', 'allow']) {
    await page.keyboard.press('Tab');
    assert.equal(await page.evaluate(() => document.activeElement?.getAttribute('name')), name);
  }
  await page.keyboard.up('Shift');
});

test('what somebody writes beside their answer reaches the employee with either', async () => {
  // With a yes, the advice goes ahead as a steering message and not as a reason; with a no, it is
  // the reason itself.
  for (const [answer, told] of [
    ['allow', ['steer', 'allow_once']],
    ['deny', ['only the old ones', 'deny_continue']],
  ] as const) {
    await open('locale=en-US');
    await page.evaluate(() => {
      const heard: unknown[] = [];
      const { approvals, conversationRuntime } = (globalThis as unknown as { quorvane: typeof quorvane }).quorvane;
      const { respond } = approvals;
      Object.assign(globalThis, { heard });
      Object.assign(conversationRuntime, { steer: async () => ({ accepted: heard.push('steer') > 0 }) });
      const respondHeard: typeof respond = (given) => {
        heard.push(...(given.reason ? [given.reason] : []), given.decision);
        // The real answer still has to go through, or the card would never close and the wait
        // below would time out.
        return respond(given);
      };
      Object.assign(approvals, { respond: respondHeard });
    });
    await say('rm x');
    await isEnabled();
    await page.focus('[name=advice]');
    await write('only the old ones');
    await page.click(`[name=${answer}]`);
    await page.waitForFunction(() => !document.querySelector('.approval'));
    assert.deepEqual(await page.evaluate(() => (globalThis as unknown as { heard: unknown }).heard), told);
  }
});

test('none of this has raised an error in the page', () => assert.deepEqual(failures, []));
