/*
 * Tries what people can do with a chat besides talking: take back, branch, set a goal, run a
 * command, sum up and search. Most tests first build a history with `talk`, then act through the
 * page or the runtime, and finally compare the conversation with what the model was told last.
 * They share one cloud, so that last call is the right one only after the turn in question has
 * ended.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { ChatStatus, GitDiffAnswer, Goal, RecapAnswer } from '../src/bridge/requests/chatCommands.ts';
import type { SearchAnswer } from '../src/bridge/requests/conversations.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication({ cloud: { pace: 1 } });
const { page, cloud } = application;
const person = new Person(application);
after(application.stop);

/**
 * The call is pasted into the script as source text, and the answer's type is the caller's word,
 * checked by nothing here.
 */
const runtime = <Answer>(call: string): Promise<Answer> => page.run(`quorvane.conversationRuntime.${call}`);
/** What the model was told last, instructions apart. */
const toldLast = async () =>
  ((await cloud.modelCalls()).at(-1) ?? []).filter(({ role }) => role !== 'system').map(({ content }) => `${content}`);

async function talk(...messages: readonly string[]): Promise<string> {
  // One answer for each message, in the same order: `Apples` gets `Apples, noted.`
  await cloud.prepare(...messages.map((message) => ({ text: `${message}, noted.` })));
  const id = await person.openNewChat();
  for (const message of messages) {
    await person.say(message);
    // Lets each turn end before the next message, which would otherwise be added to the running
    // one.
    await person.linesOf(id);
  }
  return id;
}

test('an employee forgets what is taken back, and its message stands in the box again', async () => {
  const id = await talk('Apples', 'Bananas', 'Cherries');
  await page.click('.chat .more-menu > button');
  await page.click('[name=take-back]');
  await page.click('dialog.confirm .danger');
  await page.until(`document.querySelector('[name=message]').value === 'Cherries'`);
  assert.doesNotMatch((await person.linesOf(id)).join('\n'), /Cherries/);
  await cloud.prepare({ text: 'Dates, noted.' });
  await person.send(id, 'Dates');
  await person.linesOf(id);
  // Reduces each message to the first fruit it names. A question and its answer give the same one
  // twice, so two remembered turns and the new question make five entries, without Cherries.
  assert.deepEqual(
    (await toldLast()).map((told) => /Apples|Bananas|Cherries|Dates/.exec(told)?.[0]),
    [...['Apples', 'Apples', 'Bananas', 'Bananas'], 'Dates'],
  );
});

test('in a branch the employee remembers what was said before it, and nothing later', async () => {
  const id = await talk('Apples', 'Bananas');
  const second = (await person.utterancesOf(id)).find(({ content }) => content === 'Bananas');
  const branch = await runtime<{ id: string }>(`fork({ conversationId: '${id}', utteranceId: '${second?.id}' })`);
  await cloud.prepare({ text: 'Cherries, noted.' });
  await person.send(branch.id, 'Cherries');
  await person.linesOf(branch.id);
  const told = await toldLast();
  // Three messages: Apples, its answer and the new Cherries. The branch begins before the
  // utterance it is made from, so Bananas is missing here but still stands twice in the first
  // chat.
  assert.deepEqual([told.length, told.some((text) => text.includes('Bananas'))], [3, false]);
  assert.match(told[0] ?? '', /Apples/);
  assert.equal((await person.linesOf(id)).filter((line) => /Bananas/.test(line)).length, 2);
});

test('an employee goes on by itself until it has reached its goal', async () => {
  const id = await talk('Hello');
  await page.click('.chat .more-menu > button');
  await page.click('[name=set-goal]');
  await page.type('[name=objective]', 'Count to three');
  await page.click('[name=start-goal]');
  await page.until(`document.querySelector('.goal-line.complete')`);
  const { goal } = await runtime<{ goal: Goal }>(`getGoal('${id}')`);
  assert.deepEqual([goal.objective, goal.status, goal.turnsUsed], ['Count to three', 'complete', 1]);
});

test("a command of the user's own runs in the chat's folder, and the employee learns of it", async () => {
  const id = await talk('Hello');
  const { workingDirectory, usage } = await runtime<ChatStatus>(`status('${id}')`);
  assert.ok(usage.sessionTokens > 0);
  // The diff needs a repository, and the file is never added to it, hence `untracked`.
  execFileSync('git', ['init', '-q'], { cwd: workingDirectory });
  writeFileSync(join(workingDirectory, 'note.txt'), 'one\n');
  await person.say('!ls');
  await page.until(`document.querySelector('.user-command pre')?.innerText.includes('note.txt')`);
  await cloud.prepare({ text: 'I see.' });
  await person.say('What is there?');
  await person.linesOf(id);
  // The command, its output and the new question must stand in this order in a single message.
  assert.match((await toldLast()).at(-1) ?? '', /<user_command>[\s\S]*ls[\s\S]*note\.txt[\s\S]*What is there\?/);
  const diff = await runtime<GitDiffAnswer>(`gitDiff('${id}')`);
  assert.ok(diff.ok && diff.files.some(({ path, untracked }) => path.endsWith('note.txt') && untracked));
});

test('a conversation is summed up and found again', async () => {
  const id = await talk('The zebra report is late');
  const recap = await runtime<RecapAnswer>(`recap('${id}')`);
  assert.match(recap.ok ? recap.summary : recap.message, /zebra/);
  // Capitals and the doubled space must not matter. `match` holds the start and end of the hit
  // within the snippet: were that the whole message, 4 and 16 would cut out `zebra report`.
  const { hits } = await runtime<SearchAnswer>(`search({ query: 'ZEBRA  report' })`);
  assert.ok(
    hits.some(({ conversationId, snippet, match }) => {
      return conversationId === id && snippet.slice(...match) === 'zebra report';
    }),
  );
});
