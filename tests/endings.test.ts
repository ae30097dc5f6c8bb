import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { play } from '../src/core/accounts/service/testing/newDevice.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';
import { until } from './until.ts';

const application = await startApplication();
const { cloud, folder, page, processes, restart, stop } = application;
const person = new Person(application);
after(stop);

const homeFile = (...path: string[]) => join(folder, 'data', 'accounts', person.accountHome(), ...path);
const agents = () => processes().filter(({ description }) => description.includes('agent/start.'));
const modelKey = () => /^QUORVANE_API_KEY=(.+)$/m.exec(readFileSync(homeFile('quorvane-agent', '.env'), 'utf8'))?.[1];
const filesWith = (text: string) => {
  const command = ['-rlF', '--exclude-dir=windows', text, join(folder, 'data')];
  try {
    return execFileSync('grep', command, { encoding: 'utf8' });
  } catch {
    return ''; // nothing found
  }
};
const assertNothingLeft = async (key: string) => {
  await until(() => agents().length === 0);
  assert.partialDeepStrictEqual(await page.run(`quorvane.modelsTestProvider({ provider: 'quorvane' })`), { ok: false });
  assert.partialDeepStrictEqual(await page.run(`quorvane.modelsGetProviderConfig()`), {
    providers: { quorvane: { configured: false, apiKeyMasked: '' } },
  });
  assert.equal(filesWith(key), '');
};

test('a sign-out ends all that acts for the account, over a restart too; the next sign-in brings it back', async () => {
  await person.signIn('ann@example.com');
  const chat = await person.newChat();
  await person.send(chat, 'Hello');
  assert.equal((await person.linesOf(chat)).length, 2);
  assert.match(readFileSync(homeFile('audit', 'audit.jsonl'), 'utf8'), /"config\.change"/);
  const key = modelKey();
  assert.ok(key);

  await person.signOut();
  await assertNothingLeft(key);
  await restart();
  await assertNothingLeft(key);

  await person.signIn('ann@example.com');
  await person.send(chat, 'Hello again');
  assert.equal((await person.linesOf(chat)).length, 4);
  await until(() => modelKey() === key);
});

test('a reply that a sign-out cuts off keeps its words', async () => {
  const chat = await person.newChat();
  await cloud.prepare({ text: 'A long story. '.repeat(5000) });
  await person.send(chat, 'Tell me a story');
  await until(() => filesWith('A long story'));
  await person.signOut();
  await person.signIn('ann@example.com');
  const [, cutOff] = await person.utterancesOf(chat);
  assert.match(cutOff?.content ?? '', /^A long story/);
});

test('what could not be saved for a moment is saved when the application ends', async () => {
  const chat = await person.newChat();
  const transcripts = homeFile('transcripts');
  renameSync(transcripts, `${transcripts}.away`);
  writeFileSync(transcripts, 'in the way');
  await person.send(chat, 'Hello');
  assert.equal((await person.linesOf(chat)).length, 2);
  rmSync(transcripts);
  renameSync(`${transcripts}.away`, transcripts);
  await restart();
  assert.equal((await person.linesOf(chat)).length, 2);
});

test('when the service ends the session, the same ends, and the page says why', async () => {
  const key = modelKey();
  assert.ok(key);
  const refusal = { status: 401, reply: { message: 'Signed in on another computer' } };
  await play(cloud.url, '/api/auth/me', refusal, refusal);
  await play(cloud.url, '/api/auth/refresh', refusal);
  await page.run('quorvane.authForceRefreshIdentity()');
  await page.until(`document.body.textContent.includes('Signed in on another computer')`);
  await assertNothingLeft(key);
});
