import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { codeFor } from '../src/core/accounts/service/testing/newDevice.ts';
import { type Application, startApplication } from './application.ts';
import { Person } from './person.ts';
import { until } from './until.ts';

const PHONE = '13800000001';
process.env.QUORVANE_TEST_FILE = join(mkdtempSync(join(tmpdir(), 'moved-')), 'ann.qvbk');

const old = await startApplication();
after(old.stop);

const toDataMoves = ({ page }: Application) => page.run(`location.hash = '#/settings?section=data-migration'`);

/** What somebody sees of their account. */
const accountIn = async ({ page }: Application, chat: string) => ({
  chats: await page.run(`quorvane.conversation.list().then((all) => all.map(({ id }) => id).includes('${chat}'))`),
  lines: await page.run(`quorvane.conversation.open('${chat}').then(({ utterances }) =>
    utterances.map(({ speakerId, content }) => speakerId + ': ' + content))`),
  tasks: await page.run(`quorvane.workspaceTreeSummary({}).then((workspaces) =>
    workspaces.flatMap(({ departments }) => departments.flatMap(({ tasks }) => tasks.map(({ name }) => name))))`),
  connectors: await page.run(`quorvane.connectors.list().then((all) =>
    all.map(({ def }) => def.id).filter((id) => id === 'tickets'))`),
});

test('chats, tasks and connectors with their keys go to another computer', async () => {
  const ann = new Person(old);
  await ann.signIn(PHONE);
  const chat = await ann.newChat();
  await old.cloud.prepare({ text: 'Blue.' });
  await ann.send(chat, 'Which colour?');
  await ann.utterancesOf(chat);
  await old.page.run(`quorvane.workspaceTaskCreate({ name: 'Price list', description: 'For the fair' })`);
  const program = join(dirname(import.meta.dirname), 'agent', 'testing', 'connectorProgram.ts');
  const transport = {
    kind: 'stdio',
    command: process.execPath,
    args: [program],
    env: { TICKET_KEY: `\${secret:TICKET_KEY}` },
  };
  const connector = JSON.stringify({ id: 'tickets', approval: 'auto', transport });
  await old.page.run(`quorvane.connectors.save(${connector}, { TICKET_KEY: 'hunter2' })`);
  const before = await accountIn(old, chat);
  await toDataMoves(old);
  await old.page.click('[name=export-data]');
  const key = await old.page.until<string>(`document.querySelector('.migration-key code')?.innerText`);

  const fresh = await startApplication({ cloudUrl: old.cloud.url });
  after(fresh.stop);
  const { page, pid } = fresh;
  await new Person(fresh).signIn(PHONE);
  await toDataMoves(fresh);
  await page.click('[name=choose-data-file]');
  await page.until(`document.querySelector('[name=migration-key]')`);
  await page.type('[name=migration-key]', key);
  await page.click('[name=import-data]');
  await page.until(`document.querySelector('[name=verify-code]')`);
  await page.type('[name=verify-code]', await codeFor(old.cloud.url, PHONE));
  await page.click('[name=import-data]');
  await page.until(`document.querySelector('[name=restart]')`);
  const first = pid();
  await page.click('[name=restart]');
  await until(() => pid() !== first);
  await page.until(`document.querySelector('nav')`);
  assert.deepEqual(await accountIn(fresh, chat), before);
  await old.cloud.prepare(
    { calls: [{ tool: 'tool_search', input: { query: 'tickets' } }] },
    { calls: [{ tool: 'mcp__tickets__list_tickets', input: { text: 'all' } }] },
    { text: 'Done.' },
  );
  const again = new Person(fresh);
  await again.send(chat, 'And the tickets?');
  const { toolCalls = [] } = (await again.utterancesOf(chat)).at(-1) ?? {};
  assert.match(String(toolCalls.at(-1)?.output), /rinter is on fire/);
  assert.ok(fresh.processes().some(({ description }) => /connectorProgram.*TICKET_KEY=hunter2/.test(description)));
});
