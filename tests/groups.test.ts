/*
 * Tests chats with several members: who speaks and in which order, who answers when called by
 * name, and what members may do and still know. The tests share one application and one account,
 * but each works in a chat of its own. After a group is asked, they wait for the summary card,
 * which marks the end of the first round, before they send anything else.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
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

/**
 * Worked out at each call, because nobody is signed in yet when this module loads.
 */
const transcripts = () => join(folder, 'data', 'accounts', person.accountHome(), 'transcripts');
/**
 * The address holds the id only after the chat has been opened, so it is polled. The doubled
 * backslash leaves a single one in the script that the page runs.
 */
const lastChat = () => page.until<string>(`location.hash.match(/conv-[\\w-]+/)?.[0]`);

/** Chosen by hand. */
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
  await person.beSignedIn();
  await page.click('.new');
  await page.type('[name=first-message]', 'Ask finance and legal whether we may sign this');
  await page.press('Enter');
  const id = await lastChat();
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
  // The first model request that mentions the budget gets a reply that starts but does not finish,
  // which leaves a half-written answer for the crash.
  await cloud.fail('stalled-stream', { times: 1, asked: 'the budget' });
  await page.type('[name=message]', '@Contr');
  await page.until(`document.querySelector('.mention-list')`);
  await page.press('Enter');
  const called = await page.run<string>(`document.querySelector('[name=message]').value`);
  assert.equal(called, '@Contract reviewer ');
  await person.say(`${called}what about the budget?`);
  await page.until(`document.querySelector('.live')?.innerText.includes("I've read")`);
  // Text on the page is not enough: the kill loses whatever is only in memory, so this waits until
  // a reply file holds the words.
  await until(() =>
    readdirSync(transcripts()).some(
      (name) => name.endsWith('.reply') && readFileSync(join(transcripts(), name), 'utf8').includes("I've read"),
    ),
  );
  // SIGKILL cannot be caught, so the application gets no chance to save anything on its way out.
  process.kill(pid(), 'SIGKILL');
  await restart();
  const cutOff = (await person.utterancesOf(id)).at(-1);
  assert.deepEqual([cutOff?.speakerId, cutOff?.meta?.stopReason], [LEGAL, 'crash']);
  assert.match(cutOff?.content ?? '', /^I/);

  await cloud.recover();
  await person.send(id, '@Financial analyst, and you?');
  // Positions 0 to 3 are the first round, 4 the question about the budget, 5 the answer that was
  // cut off and 6 the new question. Finance already spoke at 1, so only a position above 5 proves
  // a new answer.
  await page.until(`quorvane.conversation.open('${id}').then(({ utterances }) =>
    utterances.some(({ speakerId }, position) => speakerId === '${FINANCE}' && position > 5))`);
});

test('what a member wants to do waits for a person; what was deleted, no member knows any more', async () => {
  const id = await askTogether('My code word is zebra');
  await page.until(`document.querySelector('.summary-card')`);
  await person.say('@Financial analyst run `touch x && rm -rf x`');
  await page.until(`document.querySelector('.approval')?.innerText.includes('rm -rf x')`);
  await page.click('.approval [name=deny]');
  const lines = await person.utterancesOf(id);
  assert.deepEqual([lines.at(-1)?.speakerId, lines.at(-1)?.toolCalls?.[0]?.denied], [FINANCE, true]);

  // Answers that repeat the word are deleted along with the question, or they would give it back
  // to the members.
  for (const line of lines.filter(({ content }) => content.includes('zebra'))) {
    await page.run(`quorvane.conversation.deleteMessage('${id}', '${line.id}')`);
  }
  await person.say('@Financial analyst, what is it?');
  // Finance also spoke last before this question, so the line before the answer is compared as
  // well.
  await page.until(`quorvane.conversation.open('${id}').then(({ busy, utterances }) =>
    !busy && utterances.at(-1).speakerId === '${FINANCE}' && utterances.at(-2).content.includes('what is it'))`);
  const asked = (await cloud.modelCalls()).findLast((messages) => JSON.stringify(messages).includes('what is it'));
  assert.doesNotMatch(JSON.stringify(asked), /zebra/);
});
