import assert from 'node:assert/strict';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { after, test } from 'node:test';
import type { Loose } from '../src/base/loose.ts';
import type { DataAccessPage } from '../src/bridge/requests/companyData.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { cloud, folder, page, stop } = application;
const person = new Person(application);
after(stop);

const call = (method: string, ...args: unknown[]) =>
  page.run<Loose>(`quorvane.${method}(${args.map((one) => JSON.stringify(one)).join()})`);

/** What the employee's model hears of this question to the database. */
async function heardOf(source: string, sql: string): Promise<string> {
  await cloud.prepare({ calls: [{ tool: 'db_query', input: { source, sql } }] }, { text: 'Done.' });
  const id = await person.newChat();
  await person.send(id, 'How did we do?');
  await person.utterancesOf(id);
  return JSON.stringify((await cloud.modelCalls()).at(-1));
}

/** What was noted since then, oldest first. */
async function noted() {
  const { records } = (await call('dataAccessAudit.query', {})) as Loose & DataAccessPage;
  return records.map(({ source, ok, via }) => [source, ok, via]).reverse();
}

function makeDatabase(name: string): string {
  const file = join(folder, `${name}.db`);
  using database = new DatabaseSync(file);
  database.exec(`CREATE TABLE orders (customer, phone, total); INSERT INTO orders VALUES ('ACME', '13812345678', 120)`);
  return file;
}
const serviceIsReady = () => page.until(`quorvane.companyData.sources().then(() => true, () => false)`);
const BOB = '13900000001';

test('employees read company data masked, and only; what was asked is noted', async () => {
  await person.signIn('ann@example.com');
  await serviceIsReady();
  await call('companyData.saveDatabase', { name: 'sales', type: 'sqlite', file: makeDatabase('sales') });
  assert.deepEqual(await call('companyData.testDatabase', 'sales'), { ok: true });
  await call('companyData.setMasking', true);

  const heard = await heardOf('sales', 'SELECT * FROM orders');
  assert.match(heard, /ACME/);
  assert.match(heard, /138\*\*\*\*5678/);
  assert.doesNotMatch(heard, /13812345678/);
  assert.match(await heardOf('sales', 'DELETE FROM orders'), /Only a single query that reads/);
  assert.deepEqual(await noted(), [
    ['db:sales', true, 'agent'],
    ['db:sales', false, 'agent'],
  ]);
});

test('a sub-account reads what its main account shares; for all else the reply names the rule', async () => {
  const master = await page.run<string>(`quorvane.authStatus().then(({ user }) => user.phone)`);
  await fetch(`${cloud.url}/_cloud/members`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ phone: BOB, masterPhone: master }),
  });
  await call('dataSourceGrants.set', { subPhone: BOB, sources: [] });
  await call('yelvoApi.dbShare', { name: 'sales', action: 'share', accounts: [BOB] });
  await person.choosePassword('reset', BOB);
  await serviceIsReady();
  await call('companyData.saveDatabase', { name: 'salaries', type: 'sqlite', file: makeDatabase('salaries') });

  assert.match(await heardOf('sales', 'SELECT * FROM orders'), /ACME/);
  const refused = await heardOf('salaries', 'SELECT * FROM orders');
  assert.match(refused, /data-source grants/);
  assert.doesNotMatch(refused, /ACME/);
  assert.deepEqual(await noted(), [
    ['db:sales', true, 'agent'],
    ['db:salaries', false, 'agent'],
  ]);
  await assert.rejects(call('dataSourceGrants.set', { subPhone: BOB, sources: null }), /主账号|main account/);
});
