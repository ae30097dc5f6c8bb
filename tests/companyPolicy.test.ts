import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { Loose } from '../src/base/loose.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const policyFile = join(mkdtempSync(join(tmpdir(), 'policy-')), 'requirements.json');
process.env.QUORVANE_REQUIREMENTS_FILE = policyFile;
const application = await startApplication();
const { page, cloud, restart, stop } = application;
const person = new Person(application);
after(stop);

async function govern(policy: Loose | string) {
  writeFileSync(policyFile, typeof policy === 'string' ? policy : JSON.stringify(policy));
  await restart();
  await person.beSignedIn();
}
const modes = (id: string) => page.run(`quorvane.conversationRuntime.getMode('${id}').then((state) => state.allowed)`);
const sandbox = `document.querySelector('[name="experimental.exec_sandbox"]')`;

test('people see what their company decides, can’t change it, and have their own choices back when it ends', async () => {
  await person.beSignedIn();
  await page.run(`quorvane.settings.set('experimental.exec_sandbox', false)`);
  const id = await person.newChat();
  await govern({
    rules: { 'experimental.exec_sandbox': { set: true }, 'brain.profiles.default.model': { set: 'quorvane-pro' } },
    conversationModes: { allowed: ['ask', 'craft'] },
    instructions: 'Prices are quoted without tax.',
  });
  await page.run(`location.hash = '#/settings?section=experimental'`);
  await page.until(`${sandbox}?.disabled && ${sandbox}.checked`);
  const said = await page.run(`${sandbox}.closest('.setting-field').querySelector('.reason').innerText`);
  assert.match(String(said), /requirements\.json/);
  await assert.rejects(page.run(`quorvane.settings.set('experimental.exec_sandbox', false)`));
  assert.deepEqual(await modes(id), ['ask', 'craft']);
  const toldAgent = `quorvane.governance.policySyncStatus().then(({ files }) => files.filter(({ exists }) => exists))`;
  const documents = await page.run<{ name: string }[]>(toldAgent);
  assert.deepEqual(
    documents.map(({ name }) => name),
    ['exec-policy.json', 'requirements.json'],
  );

  await person.send(id, 'Hello');
  await person.utterancesOf(id);
  assert.match(JSON.stringify((await cloud.modelCalls()).at(-1)), /Prices are quoted without tax/);

  await govern('{"rules":');
  assert.deepEqual(await modes(id), ['ask']);

  rmSync(policyFile);
  await restart();
  assert.deepEqual(await modes(id), ['ask', 'plan', 'craft', 'expert']);
  const settings = `quorvane.settings.list().then((all) => all.find(({ name }) => name === 'experimental.exec_sandbox'))`;
  assert.deepEqual(await page.run(`${settings}.then(({ value, allowed }) => [value, allowed.length])`), [false, 2]);
});

test('a forbidden command and a folder that is only read stay so in the freest mode; the reply names the rule', async () => {
  await govern({
    rules: {
      'approval.execPolicy': {
        set: [{ id: 'no-curl', pattern: ['curl'], decision: 'forbidden', justification: 'Nothing leaves the company' }],
      },
    },
    readOnlySubpaths: ['contracts'],
    readOnlyOnMatch: 'deny',
  });
  const id = await person.newChat();
  await page.run(`quorvane.conversationRuntime.setMode('${id}', 'expert')`);
  await cloud.prepare(
    { calls: [{ tool: 'terminal', input: { command: 'curl https://example.com' } }] },
    { calls: [{ tool: 'write_file', input: { path: 'contracts/a.md', content: 'x' } }] },
    { calls: [{ tool: 'write_file', input: { path: 'notes/a.md', content: 'x' } }] },
    { text: 'Done.' },
  );
  await person.send(id, 'Write it down');
  await person.utterancesOf(id);
  const heard = JSON.stringify((await cloud.modelCalls()).at(-1));
  assert.match(heard, /Nothing leaves the company/);
  assert.match(heard, /「contracts」|“contracts”/);
  const trail = `quorvane.governance.auditList({ action: 'approval.decision' })`;
  const refused = await page.run<readonly { result: string; source: string }[]>(trail);
  assert.equal(refused.filter(({ result, source }) => result === 'deny' && source === 'requirements').length, 2);
});
