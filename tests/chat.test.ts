import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { type Loose, list, record, text } from '../src/base/loose.ts';
import type { Utterance } from '../src/features/conversations/transcripts/utterance.ts';
import { startApplication } from './application.ts';

const { page, cloud, folder, pid, stop, restart } = await startApplication();
after(stop);

/** Another account means another start of the application. */
async function signIn(identifier: string): Promise<void> {
  const before = pid();
  await page.run(`quorvane.authLogin({ identifier: '${identifier}', password: 'secret' })`);
  while (pid() === before) await page.run('1').catch(() => {});
  await page.until(`quorvane.authStatus().then(({ user }) => user?.email === '${identifier}')`);
}

const tellCloud = (path: string, body: object) =>
  fetch(`${cloud.url}/_cloud/${path}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(body),
  });

/** Bodies of the requests that reached the model. */
async function modelCalls(): Promise<Loose[]> {
  const requests = list(await (await fetch(`${cloud.url}/_cloud/requests`)).json()).map(record);
  return requests.map(({ body }) => record(body)).filter(({ messages }) => messages);
}

const lastQuestions = async () =>
  (await modelCalls()).map(({ messages }) => text(record(list(messages).at(-1)).content));

const newChat = () => page.run<string>('quorvane.conversation.create({ members: [] }).then(({ id }) => id)');
const send = (id: string, content: string, requestId = content) =>
  page.run(`quorvane.conversation.sendMessage(${JSON.stringify({ id, content, requestId })})`);

/** What stands in the conversation once the last message is answered. */
async function linesOf(id: string): Promise<string[]> {
  const utterances = await page.until<Utterance[]>(`quorvane.conversation.open('${id}').then(({ busy, utterances }) =>
    !busy && utterances.at(-1)?.speakerId !== 'user' && utterances)`);
  return utterances.map(({ speakerId, content }) => `${speakerId}: ${content}`);
}

test('a message from a page gets its streamed answer from the agent, through the model relay', async () => {
  await signIn('ann@example.com');
  await tellCloud('replies', { replies: [{ text: 'Good morning, Ann!' }] });
  const id = await newChat();
  await page.run(`window.heard = '';
    quorvane.conversation.onStreamToken(({ delta }) => { window.heard += delta; })`);
  await send(id, 'Hello');
  assert.deepEqual(await linesOf(id), ['user: Hello', 'general_assistant: Good morning, Ann!']);
  assert.equal(await page.run('window.heard'), 'Good morning, Ann!');
});

test('what an employee may not do alone waits for a person', async () => {
  const precious = join(folder, 'precious.txt');
  writeFileSync(precious, 'x');
  const calls = [{ tool: 'terminal', input: { command: `rm -rf ${precious}` } }];
  await tellCloud('replies', { replies: [{ calls }, { text: 'Gone.' }] });
  const id = await newChat();
  await page.run('quorvane.conversation.onPermissionRequest((request) => { window.asked = request; })');
  await send(id, 'Clean up');
  const { requestId, toolInput } = record(await page.until('window.asked'));
  assert.deepEqual(toolInput, calls[0]?.input);
  assert.ok(existsSync(precious));
  await page.run(
    `quorvane.conversation.permissionRespond(${JSON.stringify({ id, requestId, decision: 'allow_once' })})`,
  );
  assert.deepEqual(await linesOf(id), ['user: Clean up', 'general_assistant: Gone.']);
  assert.equal(existsSync(precious), false);
});

test('a crash in the middle of a turn loses no message and sends none twice', async () => {
  const id = await newChat();
  await tellCloud('replies', { replies: [{ text: 'I am Ben.' }, { text: 'Never finished' }] });
  await send(id, 'Who are you?');
  const before = await linesOf(id);
  await tellCloud('scenario', { name: 'stalled-stream', times: 1 });
  await send(id, 'Tell me more');
  while (!(await lastQuestions()).includes('Tell me more'));
  process.kill(pid(), 'SIGKILL');
  await restart();

  // The page may not know whether it was sent.
  await send(id, 'Tell me more');
  const [question, notice = '', ...others] = (await linesOf(id)).slice(before.length);
  assert.deepEqual([question, others], ['user: Tell me more', []]);
  assert.match(notice, /^system: /);

  await tellCloud('replies', { replies: [{ text: 'Ben, as I said.' }] });
  await send(id, 'Who?');
  assert.equal((await linesOf(id)).at(-1), 'general_assistant: Ben, as I said.');
  const questions = await lastQuestions();
  assert.equal(questions.filter((text) => text === 'Tell me more').length, 1);
  assert.match(JSON.stringify((await modelCalls()).at(-1)), /I am Ben\./);
});
