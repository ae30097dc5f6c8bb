import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { isPidAlive } from '../src/base/processes/alive.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';
import { until } from './until.ts';

const application = await startApplication({ cloud: { pace: 5 } });
const { cloud, folder, page, stop } = application;
const person = new Person(application);
after(stop);

const logged = (text: string) => readFileSync(join(folder, 'data', 'logs', 'app.log'), 'utf8').includes(text);

test('a reply stands once when the agents’ service is restarted in the middle of it', async () => {
  const id = await person.newChat();
  // Until then each chat has an agent process of its own.
  await until(() => logged('worker 池已 warm'));
  await cloud.prepare({ text: 'And then it rained. '.repeat(2000) }, { text: ' The end.' });
  await page.run(`window.heard = '';
    quorvane.conversation.onStreamToken(({ delta }) => { window.heard += delta; })`);
  await person.send(id, 'Tell me a story');
  await page.until(`window.heard.includes('rained')`);
  const result = await page.run(`quorvane.agentService.restart({ force: true })`);
  assert.deepEqual(result, { ok: true, drained: false, interrupted: [] });
  const [, reply = '', ...others] = await person.linesOf(id);
  assert.match(reply, /^general_assistant: And then it rained\..* The end\.$/s);
  assert.deepEqual(others, []);
});

test('a restart that can wait lets a reply end, and whoever writes meanwhile is answered after it', async () => {
  const [talking, waiting] = [await person.newChat(), await person.newChat()];
  await cloud.prepare({ text: 'Word by word. '.repeat(300) }, { text: 'Here I am.' });
  await page.run(`window.heard = ''`);
  await person.send(talking, 'Take your time');
  await page.until(`window.heard.includes('by word')`);
  const restarted = page.run(`quorvane.agentService.restart({ drainTimeoutMs: 240_000 })`);
  await person.send(waiting, 'Hello?');
  // The message that waits for the restart isn't waited for: nothing would ever be drained.
  assert.deepEqual(await restarted, { ok: true, drained: true, interrupted: [] });
  assert.equal((await person.linesOf(talking)).length, 2);
  assert.equal((await person.linesOf(waiting)).at(-1), 'general_assistant: Here I am.');
});

test('an employee tells what came of a command that it left running; what it leaves for good people end', async () => {
  const id = await person.openNewChat();
  await page.run(`quorvane.conversationRuntime.setMode('${id}', 'expert')`);
  const leave = (command: string) => ({
    calls: [{ tool: 'terminal', input: { command: `${command} > /dev/null 2>&1 &` } }],
  });
  const gate = join(folder, 'gate');
  execFileSync('mkfifo', [gate]);
  await cloud.prepare(leave(`cat ${gate}`), { text: 'It is being built.' }, { text: 'The build went well.' });
  await person.send(id, 'Build it');
  const hasSaid = (text: string) => until(async () => (await person.linesOf(id)).at(-1)?.endsWith(text));
  await hasSaid('It is being built.');
  writeFileSync(gate, 'built');
  await hasSaid('The build went well.');
  assert.match((await person.linesOf(id)).at(-2) ?? '', /^user: .*cat .*gate/);

  await cloud.prepare(leave('sleep 987'), { text: 'The server runs.' });
  await person.send(id, 'Start a server');
  await hasSaid('The server runs.');
  await page.run(`location.hash = '/settings?section=operations'`);
  await page.until(`document.querySelector('[data-process]')?.innerText.includes('sleep 987')`);
  const pid = Number(await page.run(`document.querySelector('[data-process]').dataset.process`));
  await page.click('[name=end-process]');
  await page.until(`!document.querySelector('[data-process]')`);
  await until(() => !isPidAlive(pid));
});

test('an agent that doesn’t start is repaired in the chat that needs it, and one click sends the message again', async () => {
  await person.openNewChat();
  assert.ok(await page.run(`quorvane.engineRepair.devFault('engine-spawn-unknown:transient')`));
  await person.say('Are you there?');
  await page.click('.chat-repair [name=say-again]');
  await page.until(`[...document.querySelectorAll('.utterance.employee')].at(-1)?.innerText.includes('You wrote')`);
  assert.ok(await page.run(`quorvane.engineRepair.devFault('')`));
});
