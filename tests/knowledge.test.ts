import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { KnowledgeFact, KnowledgeGraphDetail } from '../src/bridge/requests/knowledge.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { cloud, folder, page, stop } = application;
const person = new Person(application);
after(stop);

const known = async (field: string): Promise<readonly KnowledgeFact[]> => {
  const { facts } = await page.run<KnowledgeGraphDetail>('quorvane.knowledge.graphDetail()');
  return facts.filter((fact) => fact.field === field);
};
const isRead = (count: number) =>
  page.until(`quorvane.knowledge.overview({}).then(({ documents }) =>
    documents.filter(({ state }) => state === 'built').length === ${count})`);

test('papers are read, and a corrected value stays when they are read again', async () => {
  await person.beSignedIn();
  const desk = join(folder, 'desk');
  mkdirSync(desk);
  const paper = join(desk, 'Invoicing.txt');
  writeFileSync(paper, '公司名称：杭州晨光贸易有限公司\n税号：91110000000000000E\n银行账号：6222021202001234567\n');
  const summary = 'How the company wants its invoices.';
  const reply = { facts: [], memories: [{ label: 'Bank', value: '6222021202001234567', evidence: '' }], summary };
  await cloud.prepare({ task: 'knowledge-facts', text: JSON.stringify(reply) });
  await page.run(`void (location.hash = '#/tools/knowledge')`);
  await page.until(`document.querySelector('.knowledge .empty-state')`);
  await page.run(`quorvane.knowledge.importDocs([${JSON.stringify(paper)}])`);
  await page.until(`document.querySelector('[name=read-all]')`);
  await page.click('[name=read-all]');
  await isRead(1);
  const { docs } = await page.run<KnowledgeGraphDetail>('quorvane.knowledge.graphDetail()');
  assert.equal(docs[0]?.summary, summary);

  const [account] = await known('bank_account');
  assert.deepEqual([account?.value, account?.sources[0]?.docName], ['6222021202001234567', 'Invoicing.txt']);
  await page.until(`document.querySelector('[data-field=bank_account] [name=correct]')`);
  await page.run(`quorvane.knowledge.saveFact({ id: '${account?.id}', value: '95588000111', confirmed: true })`);
  await page.run(`quorvane.knowledge.build({ docIds: ['${docs[0]?.docId}'], force: true })`);
  await page.until(`quorvane.knowledge.graphDetail().then(({ docs }) => docs[0].builtAt > ${docs[0]?.builtAt})`);
  assert.deepEqual(
    (await known('bank_account')).map(({ value, confirmed }) => [value, confirmed]),
    [
      ['95588000111', true],
      ['6222021202001234567', false],
    ],
  );
  await page.until(`document.querySelector('[data-field=bank_account] .sure')`);
});
