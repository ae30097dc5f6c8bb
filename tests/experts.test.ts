/*
 * Takes one self-made expert through its whole life in a single test: created in the form, talked
 * with, asked without a chat, changed and deleted. The id found after the first save is used by
 * all later steps, so they cannot be reordered. Whether the expert's prompt has any effect is read
 * from the requests that reached the model, not from the page.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { cloud, page, restart, stop } = application;
const person = new Person(application);
after(stop);

const openExperts = () => page.run(`location.hash = '/agents?section=experts'`);
const open = async (id: string) => {
  await openExperts();
  await page.click(`[data-expert="${id}"] .opener`);
};
/**
 * The whole request becomes one line of text, since JSON escapes line breaks. A pattern with `.*`
 * can therefore span several messages.
 */
const lastRequest = async () => JSON.stringify((await cloud.modelCalls()).at(-1));

test('people make an expert, talk with it, change it, and keep the chat when they delete it', async () => {
  await person.beSignedIn();
  await openExperts();
  await page.click('[name=new-expert]');
  await page.type('[name=expert-name]', '外贸顾问');
  await page.type('[name=expert-description]', 'Knows export');
  await page.type('[name=expert-prompt]', 'Always mention the harbour.');
  await page.click('[name=save-expert]');
  // The click does not wait for the save, so the list is polled until it holds a custom expert.
  const id = String(await page.until(`quorvane.expertList().then((all) => all.find(({ custom }) => custom)?.id)`));
  assert.match(id, /^my-custom-emp-/);

  await page.click('[name=chat-with-expert]');
  await page.until(`document.querySelector('[name=message]')`);
  const chat = String(
    await page.until(
      `quorvane.conversation.list().then((all) => all.find(({ members }) => members[0] === '${id}')?.id)`,
    ),
  );
  await person.say('Hello');
  assert.equal((await person.linesOf(chat)).length, 2);
  assert.match(await lastRequest(), /mention the harbour/);

  // Other pages ask it without a chat.
  await cloud.prepare({ text: 'Gladly.' });
  const asked = await page.run(
    `quorvane.llmOneshot({ prompt: 'Polish this', roleId: '${id}', plainCompletion: true })`,
  );
  assert.deepEqual(asked, { text: 'Gladly.' });
  // Also checks the order: the expert's prompt has to come before the question.
  assert.match(await lastRequest(), /mention the harbour.*Polish this/);

  await open(id);
  await page.click('[name=edit-expert]');
  await page.type('[name=expert-prompt]', 'Always mention the airport.');
  await page.click('[name=save-expert]');
  // The change must have arrived before the restart, which then shows that it was stored and that
  // the existing chat uses the new prompt.
  await page.until(`quorvane.expertList().then((all) => all.some(({ systemPrompt }) => /airport/.test(systemPrompt)))`);
  await restart();
  await person.send(chat, 'And now?');
  await person.linesOf(chat);
  assert.match(await lastRequest(), /mention the airport/);

  await open(id);
  await page.click('[name=delete-expert]');
  await page.click('dialog.confirm[open] .danger');
  await page.until(`!document.querySelector('[data-expert="${id}"]')`);
  const kept = await page.run(
    `quorvane.conversation.open('${chat}').then(({ conversation }) => conversation.deletedRole.name)`,
  );
  assert.equal(kept, '外贸顾问');
});
