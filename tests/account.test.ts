import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startApplication } from './application.ts';
import { Person } from './person.ts';
import { until } from './until.ts';

const application = await startApplication();
const { page, processes, restart, stop } = application;
const person = new Person(application);
after(stop);

const service = () => processes().find(({ description }) => description.includes('--__serve'))?.pid;
const summary = (condition: string) =>
  page.until(`quorvane.modelsGetProviderConfig().then(({ summary }) => ${condition} && summary)`);

test('whoever signs in has a model that answers, and can choose another one', async () => {
  await person.signIn('ann@example.com');
  await summary('summary.ready');
  assert.partialDeepStrictEqual(await page.run(`quorvane.modelsTestProvider({ provider: 'quorvane' })`), { ok: true });
  await page.run(`quorvane.modelsSetDefault({ provider: 'quorvane', model: 'quorvane-pro' })`);
  assert.partialDeepStrictEqual(await summary('true'), { ready: true, activeModel: 'quorvane-pro' });
});

test("the agent's service comes back after a crash and ends with the account's session", async () => {
  const first = await until(service);
  process.kill(first, 'SIGKILL');
  await until(() => ![undefined, first].includes(service()));
  await person.signOut();
  await until(() => !service());
});

test('people stay signed in over a restart, and each account has a home of its own', async () => {
  await person.signIn('ann@example.com');
  const ann = person.accountHome();
  await restart();
  assert.equal(await page.run('quorvane.authStatus().then(({ user }) => user.email)'), 'ann@example.com');

  await page.run(`quorvane.locale.set('ms')`);
  await person.signOut();
  await restart();
  assert.equal(await page.run('quorvane.authStatus().then(({ authenticated }) => authenticated)'), false);

  await person.signIn('ben@example.com');
  assert.notEqual(person.accountHome(), ann);
  assert.notEqual(await page.run('quorvane.bootLocale'), 'ms');
  await person.signIn('ann@example.com');
  assert.equal(person.accountHome(), ann);
  assert.equal(await page.run('quorvane.bootLocale'), 'ms');
});
