/*
 * Covers the set-up card from two sides. The first test plays a user in the preview page: a key is
 * refused, corrected and accepted, and the card goes away. The second needs no page: it turns a
 * schema into form fields, and those fields with the typed values into an answer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, say, shows } from '../../tests/previewPage.ts';
import { answerOf, fieldsOf } from './formFields.ts';

test('a card asks for what is lacking until it is right; then the keyboard is back in the message box', async () => {
  await open('locale=en-US&speed=5000');
  await say('Look into our tickets');
  await page.locator('.set-up [type=password]').fill('wrong');
  await page.keyboard.press('Enter');
  await shows('The key was refused.', '.set-up');
  // A refused key stays in its field, so the user can correct it instead of typing it again.
  assert.equal(await page.$eval('.set-up [type=password]', (field) => (field as HTMLInputElement).value), 'wrong');
  await page.locator('.set-up [type=password]').fill('right');
  // The focus is put on the button, which disappears with the card, so the check below shows that
  // the focus was moved to the message box and didn't merely stay there.
  await page.focus('[name=submit-form]');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => !document.querySelector('.set-up'));
  assert.equal(await page.evaluate(() => document.activeElement?.getAttribute('name')), 'message');
  await shows('Calendar', '[data-wanted=calendar]');
});

test('fields are what the schema wants, and so is the answer', () => {
  const fields = fieldsOf({
    properties: {
      count: { type: 'integer', title: 'How many' },
      at: { type: 'string', format: 'date-time' },
      team: { oneOf: [{ const: 'it', title: 'IT' }] },
      size: { enum: ['s', 'm'], enumNames: ['Small'] },
      agrees: { type: 'boolean' },
      remark: { type: 'string', default: 'none' },
    },
    required: ['count', 'agrees'],
  });
  // Where a title or a name is lacking, the raw one serves: "at" is its own label, and "m" has no
  // entry in enumNames. A checkbox starts as false rather than as an empty string.
  assert.deepEqual(
    fields.map(({ choices, label, required, type, usual }) => [
      label,
      type,
      required,
      usual,
      choices.map((c) => c.label),
    ]),
    [
      ['How many', 'number', true, '', []],
      ['at', 'datetime-local', false, '', []],
      ['team', 'choice', false, '', ['IT']],
      ['size', 'choice', false, '', ['Small', 'm']],
      ['agrees', 'checkbox', false, false, []],
      ['remark', 'text', false, 'none', []],
    ],
  );
  // What was left empty is missing from the answer, even "remark" with its default, but a checkbox
  // that wasn't touched answers false. The local time becomes a UTC timestamp.
  const answer = answerOf(fields, { count: 3, at: '2026-01-02T03:04', team: 'it', size: '', remark: '' });
  assert.deepEqual(answer, { count: 3, at: new Date('2026-01-02T03:04').toISOString(), team: 'it', agrees: false });
});
