/*
 * Uses the panel that polishes prompts, and the translation of replies, in one shared application.
 * The tests click through the window where its behaviour matters and call the page's bridge where
 * only the outcome counts. What should be gone afterwards is looked for in the folders of the
 * account that is signed in.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { PromptStudioSession } from '../src/bridge/requests/promptStudio.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';
import { until } from './until.ts';

const application = await startApplication({ cloud: { pace: 5 } });
const { page, cloud, folder, stop } = application;
const person = new Person(application);
after(stop);

/**
 * The account's folder is looked up at each call, because its name is known only after somebody
 * has signed in.
 */
const filesIn = (name: string) => readdirSync(join(folder, 'data', 'accounts', person.accountHome(), name));

test('a sentence that the panel has polished starts a chat', async () => {
  await person.beSignedIn();
  await page.run(`location.hash = '/prompts'`);
  await page.type('[name=goal]', 'Write to our customers');
  await page.click('[name=polish]');
  await page.until(`document.querySelector('[name=answer]')`);
  await page.type('.studio-questions input', 'Chain stores');
  await page.click('[name=answer]');
  await page.until(`document.querySelector('[name=background]:enabled')?.value === 'Chain stores'`);
  await page.click('[name=start-chat]');
  // The chat's id is taken from the address, which changes once the chat has been opened.
  const id = await page.until<string>(`/conversations.id=(.+)/.exec(location.hash)?.[1]`);
  const [said = ''] = await person.linesOf(id);
  assert.match(said, /^user: Write to our customers\n\n## Background\nChain stores\n\n## Constraints\n/);
});

test('a prompt that is deleted while the panel speaks leaves nothing behind', async () => {
  await person.beSignedIn();
  // Events are gathered in the page itself as id and type in one string, so that later scripts can
  // search them by prefix. Loading the page anew would lose them.
  await page.run(
    'window.heard = []; quorvane.promptStudio.onEvent(({ id, type }) => { window.heard.push(id + type); })',
  );
  // Returns at the first event of the round and doesn't wait for its end, so that the removal
  // below can come while the round still goes on.
  const polish = async () => {
    const { id } = await page.run<PromptStudioSession>(`quorvane.promptStudio.create({ goal: 'Secret plan' })`);
    await page.run(`quorvane.promptStudio.runRound({ id: '${id}' })`);
    await page.until(`window.heard.some((event) => event.startsWith('${id}'))`);
    return id;
  };
  const deleted = await polish();
  assert.deepEqual(await page.run(`quorvane.promptStudio.remove('${deleted}')`), { ok: true });
  const heard = `window.heard.filter((event) => event.startsWith('${deleted}')).length`;
  // Counted after the removal has been confirmed. Events up to then are allowed, and any later one
  // for this id makes the two counts differ.
  const before = await page.run(heard);
  // By then the other panel would have ended, too.
  await page.until(`window.heard.includes('${await polish()}waiting-user')`);
  assert.equal(await page.run(heard), before);
  assert.ok(!filesIn('prompt-studio').includes(`${deleted}.json`));
});

test('a reply in another language is translated in the window, and its translation goes with the chat', async () => {
  const id = await person.openNewChat();
  await cloud.prepare({ text: '报告在 `report.md`，请看一下。' });
  await person.say('Where is it?');
  await page.click('[name=translate]');
  await page.until(`document.querySelector('[name=original]')`);
  const shown = await page.run<string>(
    `[...document.querySelectorAll('.utterance .markdown')].at(-1).textContent.trim()`,
  );
  // The file name stood in backticks and comes through as it was; only the words around it are
  // replaced.
  assert.equal(shown, 'Practice translation, not a real one report.md');
  await page.until(`quorvane.getTokenStats().then(({ byRole }) => byRole['content-translate'])`);
  await page.run(`quorvane.conversation.delete('${id}')`);
  // Polled, as the file may go a little later than the call that deletes the chat returns.
  await until(() => !filesIn('content-translations').includes(`${id}.json`));
});
