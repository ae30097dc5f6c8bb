/*
 * Puts the settings of another assistant into the application's home folder, imports the connector
 * from there through the page, and enters a new key by hand. In the end it reads the agent's
 * configuration from the disk, where neither key may stand.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { folder, page, stop } = application;
const person = new Person(application);
after(stop);

const program = join(dirname(import.meta.dirname), 'agent', 'testing', 'connectorProgram.ts');

test('a connector of another assistant comes without its key, and is ready once somebody enters that', async () => {
  // The key stands openly among the arguments, where the import has to recognise it.
  const tickets = { command: process.execPath, args: [program, '--api-key', 'theirs1234'] };
  writeFileSync(join(folder, 'home', '.claude.json'), JSON.stringify({ mcpServers: { tickets } }));
  await person.beSignedIn();
  await page.run(`location.hash = '#/settings?section=connectors'`);
  await page.click('[name=import-connectors]');
  await page.click('[name=import]:enabled');
  await page.until(`document.querySelector('.connector-import .remark')?.innerText.includes('API_KEY')`);
  await page.click('[name=close-import]');

  await page.click('[data-connector=tickets] .opener');
  await page.click('[name=edit-connector]');
  await page.type('[name=command-key]', 'hunter2');
  await page.click('[name=save-connector]');
  await page.click('[data-connector=tickets] [role=switch]');
  await page.until(`quorvane.connectors.list().then(([{ authorized, def }]) => authorized && def.enabled)`);

  const home = join(folder, 'data', 'accounts', person.accountHome());
  const config = readFileSync(join(home, 'quorvane-agent', 'config.yaml'), 'utf8');
  // The flag has to be there: otherwise a configuration without the connector would also pass the
  // next check, which looks for the found key and the entered one.
  assert.match(config, /--api-key/);
  assert.doesNotMatch(config, /theirs1234|hunter2/);
});
