import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startApplication } from './application.ts';
import { Person } from './person.ts';
import { until } from './until.ts';

const application = await startApplication({ cloud: { pace: 5 } });
const { cloud, folder, page, pid, restart, stop } = application;
const person = new Person(application);
after(stop);

const FINANCE = 'finance-analyst';
const LEGAL = 'legal-contract-reviewer';

const transcripts = () => join(folder, 'data', 'accounts', person.accountHome(), 'transcripts');
const lastChat = () => page.until<string>(`location.hash.match(/conv-[\\w-]+/)?.[0]`);

/** In the window, as a person does it. */
async function askTogether(question: string): Promise<string> {
  await person.beSignedIn();
  await page.click('.new');
  await page.click('[name=new-group]');
  for (const member of [FINANCE, LEGAL]) await page.click(`[name=member][value=${member}]`);
  await page.type('[name=group-question]', question);
  await page.click('[name=start-group]');
  return lastChat();
}

test('finance and legal are asked together: both speak, and the project manager sums up', async () => {
  const id = await askTogether('May we sign this contract?');
  await page.until(`document.querySelector('.summary-card')`);
  const lines = await person.utterancesOf(id);
  assert.deepEqual(
    lines.map(({ speakerId, kind }) => `${speakerId} ${kind}`),
    ['user trigger', `${FINANCE} node`, `${LEGAL} node`, 'project_manager pm-summary'],
  );
});

test('whoever is called by name answers alone, and what they said survives a crash', async () => {
  const id = await askTogether('Who are you?');
  await page.until(`document.querySelector('.summary-card')`);
  await cloud.fail('stalled-stream', { times: 1, asked: 'the budget' });
  await page.type('[name=message]', '@Contr');
  await page.until(`document.querySelector('.mention-list')`);
  await page.press('Enter');
  const called = await page.run<string>(`document.querySelector('[name=message]').value`);
  assert.equal(called, '@Contract reviewer ');
  await person.say(`${called}what about the budget?`);
  await page.until(`document.querySelector('.live')?.innerText.includes("I've read")`);
  await until(() => readdirSync(transcripts()).some((name) => name.endsWith('.reply')));
  process.kill(pid(), 'SIGKILL');
  await restart();
  const cutOff = (await person.utterancesOf(id)).at(-1);
  assert.deepEqual([cutOff?.speakerId, cutOff?.meta?.stopReason], [LEGAL, 'crash']);
  assert.match(cutOff?.content ?? '', /^I/);

  await cloud.recover();
  await person.send(id, '@Financial analyst, and you?');
  await page.until(`quorvane.conversation.open('${id}').then(({ utterances }) =>
    utterances.some(({ speakerId }, position) => speakerId === '${FINANCE}' && position > 5))`);
});
