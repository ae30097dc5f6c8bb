import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { record } from '../src/base/loose.ts';
import { startApplication } from './application.ts';

const application = await startApplication();
const { page, folder, restart, stop, pid } = application;
after(stop);

const registry = () => record(JSON.parse(readFileSync(join(folder, 'data', 'accounts', 'registry.json'), 'utf8')));

/** Another account means another start of the application. */
async function signIn(identifier: string): Promise<unknown> {
  const before = pid();
  await page.run(`quorvane.authLogin({ identifier: '${identifier}', password: 'secret' })`);
  while (pid() === before) await page.run('1').catch(() => {});
  await page.until(`quorvane.authStatus().then(({ user }) => user?.email === '${identifier}')`);
  return registry().activeKey;
}

test('people stay signed in over a restart, and each account has a home of its own', async () => {
  const ann = await signIn('ann@example.com');
  await restart();
  assert.equal(await page.run('quorvane.authStatus().then(({ user }) => user.email)'), 'ann@example.com');

  await page.run(`quorvane.locale.set('ms')`);
  await page.run('quorvane.authLogout()');
  await restart();
  assert.equal(await page.run('quorvane.authStatus().then(({ authenticated }) => authenticated)'), false);

  const ben = await signIn('ben@example.com');
  assert.notEqual(ben, ann);
  assert.notEqual(await page.run('quorvane.bootLocale'), 'ms');
  assert.equal(await signIn('ann@example.com'), ann);
  assert.equal(await page.run('quorvane.bootLocale'), 'ms');
  assert.deepEqual(Object.keys(record(registry().accounts)).sort(), [ann, ben].sort());
});
