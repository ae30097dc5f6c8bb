import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { cloud, folder, page, restart, stop } = application;
const person = new Person(application);
after(stop);

/** The employee runs the command and then says so; gives what the command told it. */
async function run(command: string, chat: string): Promise<string> {
  await cloud.prepare({ calls: [{ tool: 'terminal', input: { command } }] }, { text: 'Done.' });
  await person.send(chat, `Run ${command}`);
  const { toolCalls = [] } = (await person.utterancesOf(chat)).at(-1) ?? {};
  return String(toolCalls[0]?.output);
}

test('what a person allows for good runs unasked from then on, also after a restart, until its script changes', async () => {
  const chat = await person.openNewChat();
  await page.run(`quorvane.conversationRuntime.setMode('${chat}', 'craft')`);
  const script = join(folder, 'report.sh');
  writeFileSync(script, 'echo first');
  const command = `bash ${script}`;
  const asked = run(command, chat);
  await page.click('.approval [name=allow_prefix]');
  assert.match(await asked, /first/);
  await restart();
  assert.match(await run(command, chat), /first/);

  writeFileSync(script, 'echo second');
  const again = run(command, chat);
  await page.until(`quorvane.approvals.listPending().then((all) => all.length)`);
  await page.run(`quorvane.approvals.listPending().then(([{ id }]) =>
    quorvane.approvals.respond({ id, decision: 'deny_continue' }))`);
  assert.doesNotMatch(await again, /second/);
});

test('a model that looks at requests lets a harmless one go ahead and leaves the others to the person', async () => {
  const chat = await person.newChat();
  await page.run(`quorvane.conversationRuntime.setMode('${chat}', 'craft')`);
  await page.run(`quorvane.governance.execPolicySet({ localRules: [], autoReview: true })`);
  const verdict = (word: string) => JSON.stringify({ verdict: word, rationale: `I say ${word}` });
  await cloud.prepare({ task: 'approval-review', text: verdict('allow') });
  assert.match(await run('printf fine', chat), /fine/);
  await cloud.prepare({ task: 'approval-review', text: verdict('deny') });
  const asked = run('printf odd', chat);
  const pending = 'quorvane.approvals.listPending()';
  const reviewed = `${pending}.then(([request]) => request?.review && request)`;
  const { id, review } = await page.until<{ id: string; review: { rationale: string } }>(reviewed);
  assert.equal(review.rationale, 'I say deny');
  await page.run(`quorvane.approvals.respond({ id: '${id}', decision: 'allow_once' })`);
  assert.match(await asked, /odd/);
});

test("the company's signed policy forbids a command in every mode, and lets go when it is withdrawn", async () => {
  const chat = await person.newChat();
  await page.run(`quorvane.conversationRuntime.setMode('${chat}', 'expert')`);
  assert.match(await run('echo one', chat), /one/);
  const rule = { id: 'no-echo', pattern: ['echo'], decision: 'forbidden', justification: 'Nobody echoes here' };
  const file = join(folder, 'cloud', 'policy.json');
  writeFileSync(file, JSON.stringify({ rules: { 'approval.execPolicy': { set: [rule] } } }));
  const statusIs = (status: string) =>
    page.until(`quorvane.governance.policySyncStatus().then(({ cloud, company }) => ${status})`);
  await restart();
  await statusIs(`cloud?.status === 'applied' && company`);
  assert.match(await run('echo two', chat), /Nobody echoes here/);
  await page.run(`location.hash = '#/settings?section=audit'`);
  await page.until(`document.querySelector('.audit-settings')?.innerText.includes('echo two')`);

  rmSync(file);
  await restart();
  await statusIs(`cloud?.status === 'applied' && !company`);
  assert.match(await run('echo three', chat), /three/);
});

test('the hooks of agents find a door that only they can use', async () => {
  await person.beSignedIn();
  const home = join(folder, 'data', 'accounts', person.accountHome(), 'quorvane-agent');
  assert.ok(existsSync(join(home, 'desktop-hooks')), readdirSync(home).join());
  const { port, token } = JSON.parse(readFileSync(join(home, 'desktop-hooks', 'bridge.json'), 'utf8'));
  const ask = (authorization: string) =>
    fetch(`http://127.0.0.1:${port}/decide`, {
      method: 'POST',
      headers: { authorization },
      body: JSON.stringify({ kind: 'tool-policy', toolName: 'terminal', input: { command: 'ls' } }),
    });
  assert.deepEqual(await (await ask(`Bearer ${token}`)).json(), { approved: true });
  assert.equal((await ask('')).status, 401);
});
