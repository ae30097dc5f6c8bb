import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { cloud, folder, page, stop } = application;
after(stop);

test('a talk with another assistant goes on here, with its skills and what it remembers of the project', async () => {
  const theirs = join(folder, 'home', '.claude');
  const cwd = join(folder, 'home', 'fair');
  mkdirSync(cwd);
  mkdirSync(join(theirs, 'projects', 'fair', 'memory'), { recursive: true });
  writeFileSync(join(theirs, 'projects', 'fair', 'memory', 'MEMORY.md'), 'Our stand is number 17.');
  mkdirSync(join(theirs, 'skills', 'haggling'), { recursive: true });
  const said = [
    { type: 'user', cwd, message: { role: 'user', content: 'The stand costs 4711 yuan.' } },
    { type: 'assistant', message: { id: 'm', role: 'assistant', content: [{ type: 'text', text: 'Noted.' }] } },
  ];
  writeFileSync(join(theirs, 'projects', 'fair', 's1.jsonl'), said.map((row) => JSON.stringify(row)).join('\n'));
  writeFileSync(
    join(theirs, 'skills', 'haggling', 'SKILL.md'),
    '---\nname: haggling\ndescription: Gets better prices\n---\nAsk for ten percent less.',
  );
  const person = new Person(application);
  await person.beSignedIn();
  await page.run(`location.hash = '#/settings?section=data-migration'`);
  await page.click('[name=bring-over]:enabled');
  await page.until(`document.querySelector('.other-assistants .outcome')`);

  const chat = await page.until<string>(
    `quorvane.conversation.list().then((all) => all.find(({ title }) => title.includes('4711'))?.id)`,
  );
  await cloud.prepare({ calls: [{ tool: 'skill_view', input: { name: 'haggling' } }] }, { text: 'Offer 4240.' });
  await person.send(chat, 'What shall we offer?');
  const { content, toolCalls = [] } = (await person.utterancesOf(chat)).at(-1) ?? {};
  assert.equal(content, 'Offer 4240.');
  assert.match(String(toolCalls[0]?.output), /ten percent less/);
  const calls = (await cloud.modelCalls()).map((call) => JSON.stringify(call));
  assert.match(calls.find((call) => call.includes('What shall we offer')) ?? '', /number 17.*4711 yuan/);
});
