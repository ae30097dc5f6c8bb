/*
 * Tests what hooks can do: refuse a command, stop a message, and answer a permission request in a
 * person's place. Each hook is saved first and then trusted, and trust belongs to its contents at
 * that time. The tests share one application, so hooks stay from one test to the next until the
 * last test deletes them. Commands are provoked by preparing the model's replies before a message
 * is sent, and the outcome is read from the recorded tool call.
 */
import assert from 'node:assert/strict';
import { appendFileSync, chmodSync, existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { cloud, folder, page, stop } = application;
const person = new Person(application);
after(stop);

const REASON = 'Nothing is deleted here';

/** An employee wants to delete a file; gives what came of it. */
async function deletes(chat: string, file: string): Promise<string> {
  // Two replies are needed for one message: the first calls the tool, the second ends the turn
  // once the tool has given its result.
  await cloud.prepare({ calls: [{ tool: 'terminal', input: { command: `rm ${file}` } }] }, { text: 'Done.' });
  await person.send(chat, 'Tidy up');
  // Without any tool call this ends as the text `undefined`, so the caller's pattern fails instead
  // of this line.
  const { toolCalls = [] } = (await person.utterancesOf(chat)).at(-1) ?? {};
  return String(toolCalls.at(-1)?.output);
}

test('a hook refuses deletions once somebody has confirmed it, and again after its script has changed', async () => {
  const chat = await person.openNewChat();
  const file = join(folder, 'old.txt');
  writeFileSync(file, 'x');
  const script = join(folder, 'guard.sh');
  // The script reads the event from its standard input and looks for a quoted value that begins
  // with `rm `, as in `"command":"rm old.txt"`. Exit code 2 refuses and gives the reason on
  // standard error; 0 lets the command pass.
  writeFileSync(script, `#!/bin/sh\ngrep -q '"rm ' && { echo '${REASON}' >&2; exit 2; }\nexit 0\n`);
  chmodSync(script, 0o755);

  await page.run(`location.hash = '#/settings?section=hooks'`);
  await page.click('[name=add-hook]');
  await page.type('[name=hook-name]', 'No deletions');
  await page.type('[name=hook-command]', script);
  await page.click('[name=hook-strict]');
  await page.click('[name=save-hook]');
  await page.click('[name=trust-hook]');
  // Both halves are needed: a list that is not drawn yet has no trust button either.
  await page.until(`document.querySelector('[data-hook]') && !document.querySelector('[name=trust-hook]')`);
  await page.run(`location.hash = '#/conversations?id=${chat}'`);
  assert.match(await deletes(chat, file), /No deletions.*Nothing is deleted here/);
  assert.ok(existsSync(file));

  // A comment leaves the script's behaviour as it was, but not its contents. The next refusal
  // therefore points to the settings instead of giving the script's own reason.
  appendFileSync(script, '# changed\n');
  assert.match(await deletes(chat, file), /No deletions.*Settings → Hooks/);
  await page.run(`location.hash = '#/settings?section=hooks'`);
  await page.click('[name=trust-hook]');
  await page.until(`document.querySelector('[data-hook]') && !document.querySelector('[name=trust-hook]')`);
  assert.match(await deletes(chat, file), /Nothing is deleted here/);
  await page.run(`location.hash = '#/settings?section=rules'`);
  await page.run(`location.hash = '#/settings?section=hooks'`);
  await page.until(`document.querySelector('.hook-settings section')?.innerText.includes('${REASON}')`);
});

test('the hooks of a chat see its messages and add to them, once they are switched on', async () => {
  const chat = await person.newChat();
  await page.run(`quorvane.settings.set('experimental.lifecycle_hooks', true)`);
  // The spread only groups the short fields; the result is one flat object. Its JSON is also a
  // valid expression, so it can stand directly in the script for the page.
  const hook = JSON.stringify({
    ...{ id: 'secrets', name: 'Secrets', event: 'user-prompt-submit', command: 'sh' },
    args: ['-c', `grep -q hunter2 && { echo 'This is a password' >&2; exit 2; }; echo 'Speak like a pirate'`],
  });
  await page.run(`quorvane.hooks.save(${hook}).then((all) => {
    const { contentHash } = all.find(({ id }) => id === 'secrets');
    return quorvane.hooks.trust('secrets', contentHash);
  })`);
  await cloud.prepare({ text: 'Arr.' });
  await person.send(chat, 'Hello');
  assert.match((await person.linesOf(chat)).at(-1) ?? '', /Arr\./);
  await person.send(chat, 'My key is hunter2');
  await page.until(`quorvane.conversation.open('${chat}').then(({ busy, utterances }) =>
    !busy && utterances.at(-1).content.includes('This is a password'))`);
});

test('a hook answers in the place of a person, but not where something is dangerous', async () => {
  const chat = await person.newChat();
  await page.run(`quorvane.conversationRuntime.setMode('${chat}', 'craft')`);
  // Hooks of the earlier tests would still take part. The trust step below also takes the first
  // hook in the list, which is surely the new one only when the list was empty.
  await page.run(`quorvane.hooks.list().then((all) => Promise.all(all.map(({ id }) => quorvane.hooks.delete(id))))`);
  const hook = JSON.stringify({
    ...{ id: 'yes', name: 'Yes', event: 'permission-request', command: 'echo', args: ['{"decision":"allow"}'] },
  });
  await page.run(`quorvane.hooks.save(${hook}).then(([{ contentHash }]) => quorvane.hooks.trust('yes', contentHash))`);
  const run = async (command: string) => {
    await cloud.prepare({ calls: [{ tool: 'terminal', input: { command } }] }, { text: 'Done.' });
    await person.send(chat, `Run ${command}`);
    const { toolCalls = [] } = (await person.utterancesOf(chat)).at(-1) ?? {};
    return String(toolCalls[0]?.output);
  };
  const script = join(folder, 'fine.sh');
  writeFileSync(script, 'echo fine');
  assert.match(await run(`bash ${script}`), /fine/);
  // Deliberately not awaited: the command waits for the decision given below, so awaiting it here
  // would block the test for good.
  const asked = run(`rm -rf ${join(folder, 'gone')}`);
  const { id } = await page.until<{ id: string }>(`quorvane.approvals.listPending().then(([request]) => request)`);
  await page.run(`quorvane.approvals.respond({ id: '${id}', decision: 'deny_continue' })`);
  assert.match(await asked, /Nothing was done/);
});
