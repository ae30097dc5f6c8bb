import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { cloud, page, stop } = application;
const person = new Person(application);
after(stop);

test('an employee finds a shipped skill and reads it, until somebody switches it off', async () => {
  const chat = await person.openNewChat();
  /** What the tool told the employee. */
  const use = async (tool: string, input: Readonly<Record<string, string>>) => {
    await cloud.prepare({ calls: [{ tool, input }] }, { text: 'Done.' });
    await person.send(chat, `Use ${tool}`);
    const { toolCalls = [] } = (await person.utterancesOf(chat)).at(-1) ?? {};
    return String(toolCalls[0]?.output);
  };
  assert.match(await use('skills_search', { query: '核对一张发票' }), /^invoice-check:/);
  assert.match(await use('skill_view', { name: 'invoice-check' }), /收款账户变了，先停下/);

  await page.run(`location.hash = '#/agents?section=skills'`);
  await page.click('[data-skill=invoice-check] .name');
  await page.until(`document.querySelector('.skill-list .markdown')?.innerText.includes('收款账户变了')`);
  await page.click('[data-skill=invoice-check] [role=switch]');
  await page.until(`quorvane.skillSync.list().then((skills) => skills.some(({ enabled }) => !enabled))`);

  await page.run(`location.hash = '#/conversations?id=${chat}'`);
  assert.doesNotMatch(await use('skills_search', { query: '核对一张发票' }), /invoice-check/);
});
