import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { MemoryFragment } from '../src/bridge/requests/memory.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';
import { until } from './until.ts';

const application = await startApplication();
const { cloud, page, stop } = application;
const person = new Person(application, { remembers: true });
after(stop);

const wish = 'I like my reports in three bullet points';
const remembered = (word: string) =>
  `quorvane.getMemoryFragments().then((all) => all.filter(({ content }) => content.includes('${word}')))`;
/** What a new chat brings to the model beside the question. */
async function toldInNewChat(question: string): Promise<string> {
  const id = await person.newChat();
  await person.send(id, question);
  await person.utterancesOf(id);
  const calls = (await cloud.modelCalls()).map((messages) => JSON.stringify(messages));
  return calls.find((messages) => messages.includes(question)) ?? '';
}

test('a new chat knows what people have said in another one, until they delete it', async () => {
  await person.beSignedIn();
  await person.send(await person.newChat(), wish);
  await page.until(`${remembered('bullet')}.then((found) => found.some(({ type }) => type === 'requirement'))`);
  assert.match(
    await toldInNewChat('Summarize the quarter'),
    /<remembered>.*- I like my reports in three bullet points/,
  );

  for (const { id } of await page.run<readonly MemoryFragment[]>(remembered('bullet'))) {
    await page.run(`quorvane.deleteMemoryFragment(${JSON.stringify(id)})`);
  }
  assert.doesNotMatch(await toldInNewChat('Summarize the year'), /bullet points/);
});

test('a deleted chat takes along what was remembered of it, also in chats that were told', async () => {
  const chat = await person.newChat();
  await person.send(chat, 'I like my charts in turquoise');
  await page.until(`${remembered('turquoise')}.then((found) => found.length > 0)`);
  const other = await person.newChat();
  await person.send(other, 'Summarize the month');
  await person.utterancesOf(other);
  const tellOfIt = () =>
    globSync('data/accounts/*/quorvane-agent/conversations/*.jsonl', { cwd: application.folder }).filter((name) =>
      readFileSync(join(application.folder, name), 'utf8').includes('turquoise'),
    );
  assert.equal(tellOfIt().length, 2);
  await page.run(`quorvane.conversation.delete('${chat}')`);
  assert.deepEqual(await page.run(remembered('turquoise')), []);
  await until(() => tellOfIt().length === 0);

  await person.send(other, 'And the week');
  await person.utterancesOf(other);
  const last = (await cloud.modelCalls())
    .map((messages) => JSON.stringify(messages))
    .findLast((m) => m.includes('And the week'));
  assert.match(last ?? '', /Summarize the month/);
  assert.doesNotMatch(last ?? '', /turquoise/);
});
