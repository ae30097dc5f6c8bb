/*
 * Plays a person at the keyboard and mouse who answers the cards of a run, and reads back what the
 * page hands to the bridge. Tests of the page begin with openCards; listen comes after it, because
 * it replaces a function inside the loaded page, and before the first press, or sent has nothing
 * to return. The last test needs no page and asks stepsBefore directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, shows } from '../../tests/previewPage.ts';
import { stepsBefore } from './cardAnswers.ts';

const openCards = async () => {
  await open('locale=en-US&cards#/dynamic-workflows?task=task-0');
  await page.waitForSelector('.set-up-step');
};
const sent = () => page.evaluate(() => (globalThis as unknown as { sentAnswers: unknown[] }).sentAnswers.at(-1));

/** Keeps what the page answers. */
const listen = () =>
  page.evaluate(() => {
    // The rest object is a copy, but its sentAnswers is the same array as the one on globalThis,
    // so what is pushed here is what sent reads.
    const { quorvane, ...kept } = Object.assign(globalThis, { sentAnswers: [] as unknown[] }) as never as {
      sentAnswers: unknown[];
      quorvane: { workspaceTaskRunConfirm: (answer: object) => Promise<unknown> };
    };
    const confirm = quorvane.workspaceTaskRunConfirm;
    quorvane.workspaceTaskRunConfirm = (answer) => {
      kept.sentAnswers.push(answer);
      return confirm(answer);
    };
  });

test('a step is set up by keyboard, and the clock stops while somebody types', async () => {
  await openCards();
  await page.locator('.set-up-step [type=password]').fill('wrong');
  await shows('Waits for you', '.set-up-step');
  await page.keyboard.press('Enter');
  await shows('The key was refused.', '.set-up-step');
  await page.locator('.set-up-step [type=password]').fill('right');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => !document.querySelector('.set-up-step'));
  assert.ok(await page.evaluate(() => document.activeElement?.classList.contains('run-cards')));
});

test('a person chooses a way, sends a step back, and must say what to change', async () => {
  await openCards();
  await listen();
  const press = async (card: number, button: string) => {
    await page.locator(`.human-card:nth-child(${card}) [name=${button}]:not([aria-disabled=true])`).click();
  };
  // Cards are answered from the back, 3, 2, 1, so one that leaves doesn't shift the positions of
  // those still to come. This first press has no words yet and must only bring the reminder.
  await press(3, 'instruct');
  await shows('Write down what you think first');
  await page.locator('.human-card:nth-child(3) [name=reply]').fill('Only March');
  await press(3, 'instruct');
  await page.waitForFunction(() => document.querySelectorAll('.human-card').length === 3);
  assert.partialDeepStrictEqual(await sent(), { approved: true, selectedOption: 'instruct', reply: 'Only March' });
  await page.locator('.human-card:nth-child(2) summary').click();
  await page.locator('.human-card:nth-child(2) [value=s1]').click();
  await press(2, 'reject');
  await page.waitForFunction(() => document.querySelectorAll('.human-card').length === 2);
  assert.partialDeepStrictEqual(await sent(), { approved: false, targetNodeIds: ['s1'] });
  await press(1, 'approve');
  await page.waitForFunction(() => document.querySelectorAll('.human-card').length === 1);
  assert.partialDeepStrictEqual(await sent(), { approved: true, selectedOption: 'By region' });
});

test('only steps before the card can be done again', () => {
  const step = (id: string, next: readonly string[], type = 'llm_call') => ({ id, type, next });
  // From check the search finds a, then branch, then b. The branch itself can't be redone, and
  // other and c don't lead to check. The answer keeps the order of this list, so a stands before b
  // although b runs earlier.
  const steps = [
    step('a', ['check']),
    step('b', ['branch', 'other']),
    step('branch', ['a'], 'branch'),
    step('other', []),
    step('check', ['c'], 'human_confirm'),
    step('c', []),
  ];
  assert.deepEqual(
    stepsBefore(steps, 'check#2').map(({ id }) => id),
    ['a', 'b'],
  );
});
