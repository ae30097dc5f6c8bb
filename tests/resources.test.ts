/*
 * Goes through the settings sections for resources, connectors and mail in one shared application,
 * and lets an employee list the same resources by tool. Most steps fill in fields and click as a
 * person does, then wait for what the page shows. The last two tests also check that something
 * secret typed in doesn't turn up in the settings that are stored or handed out.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { cloud, folder, page, stop } = application;
const person = new Person(application);
after(stop);

const openSettings = async (section: string) => {
  await person.beSignedIn();
  await page.run(`location.hash = '#/settings?section=${section}'`);
};
/**
 * A program from this repository that serves as the connector, started below with the same Node
 * that runs the tests.
 */
const program = join(dirname(import.meta.dirname), 'agent', 'testing', 'connectorProgram.ts');

test('people see what there is, and why a Python can’t install the driver that is missing', async () => {
  await openSettings('resources');
  await page.click('[data-kind=package] .opener');
  await page.until(`document.querySelector('[data-resource=oracle] [name=install-resource]')`);
  await page.type('[name=pip-python]', '/nowhere/python');
  await page.click('[name=save-python]');
  await page.until(`document.body.innerText.includes('This Python program can’t be run')`);
  const kinds = await page.run<string[]>(
    `[...document.querySelectorAll('[data-kind]')].map(({ dataset }) => dataset.kind)`,
  );
  // Only asks that these kinds be among those shown, so further kinds don't break the test; a
  // failure names the kind.
  for (const kind of ['runtime', 'mcp', 'model', 'skill', 'tool', 'role']) assert.ok(kinds.includes(kind), kind);
});

test('an employee looks up what it could use', async () => {
  const chat = await person.newChat();
  // The model's answers are laid out beforehand in order: find the connector's tools, call the one
  // that lists packages, then end with text.
  await cloud.prepare(
    { calls: [{ tool: 'tool_search', input: { connector: 'app-bridge' } }] },
    { calls: [{ tool: 'mcp__app-bridge__resource_enumerate', input: { kind: 'package' } }] },
    { text: 'Done.' },
  );
  await person.send(chat, 'Which drivers are there?');
  // The chat was made through the bridge, so the window has to go to it before its approval can be
  // clicked. Until then the tool call waits.
  await page.run(`location.hash = '#/conversations?id=${chat}'`);
  await page.click('.approval [name=allow]');
  const { toolCalls = [] } = (await person.utterancesOf(chat)).at(-1) ?? {};
  // With the s flag the dot also crosses line ends, so the name and its state may stand on
  // different lines of the output.
  assert.match(String(toolCalls.at(-1)?.output), /"oracle".*driver_missing/s);
});

test('a connector comes as its handbook writes it', async () => {
  await openSettings('connectors');
  await page.click('[name=paste-connector]');
  const tickets = { command: process.execPath, args: [program], env: { TICKET_KEY: 'hunter2' } };
  await page.type('[name=connector-written]', JSON.stringify({ mcpServers: { Tickets: tickets } }));
  await page.click('[name=add-written]');
  await page.until(`document.querySelector('.connector-tools')?.innerText.includes('add_ticket')`);
  const settings = join(folder, 'data', 'accounts', person.accountHome(), 'quorvane-agent', 'config.yaml');
  // The key given in env must not stand readable in the agent's settings file.
  assert.doesNotMatch(readFileSync(settings, 'utf8'), /hunter2/);
});

test('the mail account is saved, and its password never comes back by itself', async () => {
  await openSettings('sending-mail');
  await page.type('[name=mail-address]', 'ann@acme.example');
  await page.type('[name=mail-password]', 'hunter2');
  await page.type('[name=smtp-host]', 'smtp.acme.example');
  await page.click('[name=save-mail]');
  await page.until(`document.querySelector('[name=reveal-mail-password]')`);
  // No port was typed; this one was filled in for the person.
  assert.equal(await page.run(`document.querySelector('[name=smtp-port]').value`), '465');
  // The settings are turned into one string, so the password would be found in whichever field it
  // stood.
  assert.doesNotMatch(await page.run(`quorvane.yelvoApi.settings().then(JSON.stringify)`), /hunter2/);
});
