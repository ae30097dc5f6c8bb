/*
 * Runs the model settings in the preview page: checks on the address and name, the key, signing in
 * to a gateway, an endpoint of one's own, and combinations of models. Where a test needs a certain
 * answer from the main process, it replaces functions on the page's global `quorvane` before it
 * clicks. Results are read from the error and status elements, with waits in between because the
 * page answers asynchronously.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page, shows, texts } from '../../tests/previewPage.ts';

/**
 * The address leads only as far as the section, so the provider is picked by its value once the
 * list exists.
 */
async function openOpenAi(): Promise<void> {
  await open('locale=en-US#/settings?section=ai-models');
  await (await page.waitForSelector('[name=provider]'))?.select('openai');
}

test('an address without https is refused at its field, in the language of the page', async () => {
  await openOpenAi();
  await page.locator('[name=baseUrl]').fill('llm.corp.example/v1');
  await page.locator('[name=model]').fill('gpt-5');
  await page.click('[name=save]');
  await shows('The address must start with http:// or https://', '.entry-field .error');
  // Exactly one status element, and an empty one: the refusal must not stand beside a word of
  // success.
  assert.deepEqual(await texts('.model-settings [role=status]'), ['']);
});

test('a key that the test has refused is not saved with a friendly word', async () => {
  await openOpenAi();
  // The callback runs in the page, so it replaces the function that the page itself calls. It has
  // to come before the click on the test button.
  await page.evaluate(() => {
    const { quorvane } = globalThis as unknown as { quorvane: Record<string, unknown> };
    quorvane.modelsTestProvider = async () => ({ ok: false, message: 'Bad key' });
  });
  await page.locator('[name=apiKey]').fill('sk-1');
  await page.locator('[name=model]').fill('gpt-5');
  await page.click('[name=test]');
  await shows('Bad key', '[role=status]');
  await page.click('[name=save]');
  // Saving goes through in spite of the failed test, but the message lands in the error element
  // and repeats the reason that the stub gave.
  await shows('Saved, but the test just now failed: Bad key', '.error');
});

test('a saved key is shown on demand, and the endpoint tells its models', async () => {
  await openOpenAi();
  await page.click('[name=reveal]');
  await shows('sk-0123456789a1b2', 'output');
  // The same button hides the key again, and the wait is for the output element to leave the
  // document.
  await page.click('[name=reveal]');
  await page.waitForFunction(() => !document.querySelector('output'));
  // The suggestions are expected after the field gets the focus, with nothing typed.
  await page.focus('[name=model]');
  await page.waitForSelector('datalist option[value=gpt-5-mini]');
});

test('whoever does not get into the gateway keeps the key, and reads why', async () => {
  await openOpenAi();
  await page.evaluate(() => {
    const { quorvane } = globalThis as unknown as { quorvane: { modelGatewayAuth: Record<string, unknown> } };
    // Collects the modes in the order in which the page saves them, here 'oauth' before the login
    // and 'api_key' after it has failed.
    const modes: unknown[] = [];
    quorvane.modelGatewayAuth.save = async (_: string, { mode }: { mode: string }) => modes.push(mode);
    // The message holds the modes saved up to this moment. With only 'oauth' in the list, the
    // template gives "Tried oauth", which shows that the mode is saved before the login starts.
    quorvane.modelGatewayAuth.login = async () => {
      throw new Error(`Tried ${modes}`);
    };
    // Later calls of `evaluate` can't see this callback's variables, so the list is put where the
    // check below finds it by name.
    Object.assign(globalThis, { modes });
  });
  await page.click('[name=use-gateway]');
  await page.locator('[name=clientId]').fill('app');
  await page.click('[name=gateway-login]');
  await shows('Tried oauth', '.gateway-sign-in .error');
  // The second entry is the way back: after the failed login the page has saved the mode for keys
  // again.
  assert.deepEqual(await page.evaluate('modes'), ['oauth', 'api_key']);
  await page.click('[name=use-key]');
  await page.waitForSelector('[name=apiKey]');
});

test('an endpoint of their own gets a name, and goes again', async () => {
  await open('locale=en-US#/settings?section=ai-models');
  // The value is read from the option instead of being written here. The selector takes the first
  // option that is the last one of its group.
  const add = await page.waitForSelector('[name=provider] optgroup option:last-child');
  await page.select('[name=provider]', await (add as NonNullable<typeof add>).evaluate(({ value }) => value));
  // Nothing is filled in yet, so this click has to stop at the missing name.
  await page.click('[name=save]');
  await shows('Enter a name', '.entry-field .error');
  await page.locator('[name=name]').fill('Office');
  await page.locator('[name=baseUrl]').fill('https://llm.office.example/v1');
  await page.locator('[name=model]').fill('m1');
  await page.locator('[name=apiKey]').fill('sk-1');
  await page.click('[name=only-save]');
  await shows('Saved', '[role=status]');
  // The list of providers must show the new name and have it selected, not just contain it.
  assert.equal(
    await page.$eval('[name=provider]', (select) => (select as HTMLSelectElement).selectedOptions[0]?.text),
    'Office',
  );
  await page.click('[name=remove-channel]');
  await page.locator('dialog[open] .danger').click();
  await shows('Deleted', '[role=status]');
});

test('a combination is made here, and a chat runs through it', async () => {
  await open('locale=en-US#/settings?section=ai-models');
  // `:enabled` makes the locator wait until the button can be used, here and again after the first
  // combination is saved.
  await page.locator('[name=add-combination]:enabled').click();
  await page.locator('[name=combination]').fill('Team');
  await page.click('[name=save-combination]');
  await shows('quorvane-pro · Quorvane', '.combination-settings li');
  await page.locator('[name=add-combination]:enabled').click();
  // Differs from the first name only in its capital letter. The dialog is expected to stay open
  // and to mention "Team", so the two names count as the same.
  await page.locator('[name=combination]').fill('team');
  await page.click('[name=save-combination]');
  await shows('Team', 'dialog[open]');
  await page.keyboard.press('Escape');
  // A new hash changes the place without loading the document again, so whatever the page holds in
  // memory stays.
  await page.evaluate(() => {
    location.hash = '';
  });
  await page.locator('[name=model-choice]').click();
  // The choice goes by the value "team" in small letters, while the button afterwards shows the
  // name as it was written.
  await page.locator('#model-choices [value=team]').click();
  await shows('Team', '[name=model-choice]');
});
