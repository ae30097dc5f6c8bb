/*
 * Runs two applications, one for a main account and one for its sub-account, which share nothing
 * but the cloud. The main account grants a data source and pins a model, and the other computer
 * has to follow both. The check ends at what the model is told when the sub-account's agent asks
 * for a source that wasn't granted.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { after, test } from 'node:test';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const main = await startApplication();
/**
 * Uses the cloud of the first application, which is the way decisions get from one computer to the
 * other.
 */
const other = await startApplication({ cloudUrl: main.cloud.url });
after(() => Promise.all([other.stop(), main.stop()]));

const BEN = '13900000001';

test('what a main account decides on its computer counts on that of its sub-account', async () => {
  const { page } = main;
  await new Person(main).signIn('13800000001');
  await page.run(`location.hash = '#/settings?section=team'`);
  await page.type('[name=phone]', BEN);
  await page.type('[name=name]', 'Ben');
  await page.click('[name=add-member]');
  await page.until(`document.querySelector('.team-accounts li')?.innerText.includes('Ben')`);
  // The one source that is granted. "salaries", which is added on the other computer later, isn't
  // among them.
  await page.run(`quorvane.dataSourceGrants.set({ subPhone: '${BEN}', sources: ['db:sales'] })`);
  await page.run(`quorvane.processGov.setModelTier({ tier: 'writing', primary: 'quorvane/writer', pinned: true })`);

  const ben = new Person(other);
  await ben.choosePassword('reset', BEN);
  await other.page.until('quorvane.processGov.modelTiers().then(({ isFromTeam }) => isFromTeam)');

  // Turns a refusal into false, so the wait goes on until the sources can be read.
  await other.page.until('quorvane.companyData.sources().then(() => true, () => false)');
  const file = join(other.folder, 'salaries.db');
  // The database needs no tables, as the query is expected to be refused.
  new DatabaseSync(file).close();
  await other.page.run(`quorvane.companyData.saveDatabase({ name: 'salaries', type: 'sqlite', file: '${file}' })`);
  await other.cloud.prepare(
    { calls: [{ tool: 'db_query', input: { source: 'salaries', sql: 'SELECT 1' } }] },
    { text: 'I may not read that.' },
  );
  const chat = await ben.newChat();
  await ben.send(chat, 'Who earns most?');
  await ben.utterancesOf(chat);
  // The last message of the last model call, which is where the outcome of the db_query call was
  // handed to the model.
  const heard = (await other.cloud.modelCalls()).at(-1)?.at(-1);
  assert.match(String(heard?.content), /data-source grants/);
});
