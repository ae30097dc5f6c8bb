/*
 * Drives one running application through its start box and checks where different requests lead:
 * to a chat with fitting employees, to an answer with a link, to a goal that is already filled in,
 * or to a page of settings. `ask` types the request and gives back the address that the page moves
 * to, `chatAt` takes the chat's id out of it, and `shows` waits for text on the page. The tests
 * share the page, the cloud and the person.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication({ cloud: { pace: 5 } });
const { page, cloud, stop } = application;
const person = new Person(application);
after(stop);

/** Into the one box, before anybody is chosen. Gives the address that it leads to. */
async function ask(text: string): Promise<string> {
  await person.beSignedIn();
  await page.click('.new');
  await page.type('[name=first-message]', text);
  await page.press('Enter');
  // The comparison gives false while the hash is still `#/conversations`, so `until` keeps asking;
  // afterwards the expression is the hash itself, for instance `#/settings`.
  return page.until(`location.hash !== '#/conversations' && location.hash`);
}
/**
 * `#/conversations?id=abc` gives `abc`; an address without a query or an id gives an empty string.
 */
const chatAt = (address: string) => new URLSearchParams(address.split('?')[1]).get('id') ?? '';
const shows = (text: string, selector: string) =>
  page.until(`document.querySelector('${selector}')?.innerText.includes(${JSON.stringify(text)})`);

test('a contract goes to who reads contracts, and with one click to the general assistant', async () => {
  // The order matters: the first reply is for the reviewer, the second for the assistant who takes
  // over after the click.
  await cloud.prepare({ text: 'Sign it.' }, { text: 'Ask a lawyer.' });
  const address = await ask('Please review this lease contract before I sign it');
  assert.equal((await person.linesOf(chatAt(address))).at(-1), 'legal-contract-reviewer: Sign it.');
  await page.click('[name=undo-guess]');
  // The page still has the first chat's address just after the click, so the wait is for a
  // different one.
  const next = await page.until<string>(`location.hash !== '${address}' && location.hash`);
  assert.equal((await person.linesOf(chatAt(next))).at(-1), 'general_assistant: Ask a lawyer.');
  // What was answered stays.
  assert.equal((await person.linesOf(chatAt(address))).length, 2);
});

test('finance and legal are asked together', async () => {
  const id = chatAt(await ask('ask finance and legal whether we may sign this'));
  const members = await page.run(
    `quorvane.conversation.list().then((all) => all.find((chat) => chat.id === '${id}').members)`,
  );
  assert.deepEqual(members, ['finance-analyst', 'legal-contract-reviewer']);
});

test('a question about the application is answered with a link and without a model', async () => {
  await ask('Where do I change the language?');
  await page.click('.usage-answer a');
  await page.until(`location.hash === '#/settings?section=general'`);
  // Looks for the words of the question itself, so calls that the model got for other requests do
  // no harm.
  assert.doesNotMatch(JSON.stringify(await cloud.modelCalls()), /change the language/);
});

test('work for a super task is written down as its goal', async () => {
  const wish = 'Use a super task to compare our competitors';
  assert.equal(await ask(wish), '#/dynamic-workflows?new=goal');
  await page.until(`document.querySelector('[name=goal]')?.value === '${wish}'`);
});

test('whoever names a place is there at once; what is to be repeated is done once', async () => {
  assert.equal(await ask('open settings'), '#/settings');
  await shows('Settings', '.guess-note');
  await ask('run the tests again every morning');
  await shows('Scheduled tasks', '.guess-note');
});
