import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { record, text } from '../src/base/loose.ts';
import { startApplication } from './application.ts';

const { page, folder, pid, stop } = await startApplication();
after(stop);

const readRecord = (...path: string[]) => record(JSON.parse(readFileSync(join(folder, 'data', ...path), 'utf8')));
const servicePid = () => {
  const account = text(readRecord('accounts', 'registry.json').activeKey);
  return Number(readRecord('accounts', account, 'yelvo-api', 'yelvo-api.pid').pid);
};

async function hasEnded(service: number): Promise<void> {
  for (;;) {
    try {
      process.kill(service, 0);
    } catch {
      return;
    }
    await wait(20);
  }
}

async function until<T>(find: () => T): Promise<T> {
  for (;;) {
    try {
      return find();
    } catch {
      await wait(20);
    }
  }
}

const summary = (condition: string) =>
  page.until(`quorvane.modelsGetProviderConfig().then(({ summary }) => ${condition} && summary)`);

test('whoever signs in has a model that answers, and can choose another one', async () => {
  const before = pid();
  await page.run(`quorvane.authLogin({ identifier: 'ann@example.com', password: 'secret' })`);
  while (pid() === before) await wait(20);
  await summary('summary.ready');
  assert.partialDeepStrictEqual(await page.run(`quorvane.modelsTestProvider({ provider: 'quorvane' })`), { ok: true });
  await page.run(`quorvane.modelsSetDefault({ provider: 'quorvane', model: 'quorvane-pro' })`);
  assert.partialDeepStrictEqual(await summary('true'), { ready: true, activeModel: 'quorvane-pro' });
});

test("the agent's service comes back after a crash and ends with the account's session", async () => {
  const first = await until(servicePid);
  process.kill(first, 'SIGKILL');
  const second = await until(() => {
    const found = servicePid();
    assert.notEqual(found, first);
    return found;
  });
  await page.run('quorvane.authLogout()');
  await hasEnded(second);
});
