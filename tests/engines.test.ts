import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startModelServer } from '../agent/testing/modelServer.ts';
import { commandLine } from '../src/core/engines/outside/testing/commandLine.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { folder, page, stop } = application;
const person = new Person(application);
after(stop);
await person.signIn('ann@example.com');

async function useModel(address: string): Promise<void> {
  await page.run(`void (location.hash = '/settings?section=ai-models')`);
  await page.until(`(() => {
    const select = document.querySelector('[name=provider]');
    if (!select) return false;
    select.value = 'anthropic';
    return select.dispatchEvent(new Event('change'));
  })()`);
  for (const [field, value] of Object.entries({ baseUrl: address, model: 'm1', apiKey: 'sk-ant-0123456789' })) {
    await page.type(`[name=${field}]`, value);
  }
  await page.click('[name=save]');
  await page.until(`document.querySelector('.model-settings [role=status]')?.textContent.includes('Saved')`);
}

async function chooseEngine(engineId: string): Promise<void> {
  await page.run(`void (location.hash = '/settings?section=engines')`);
  await page.click(`.engine-settings [value=${engineId}]:enabled`);
  await page.until(`quorvane.engineGetActive().then((active) => active.engineId === '${engineId}')`);
}

test('a person lets another engine answer for a while, and our own one then knows what was said', async () => {
  const path = commandLine(`
    let input = '';
    for (let line = await next(); line !== undefined; line = await next()) input += line;
    text(input.includes('How warm') ? 'It is 20 degrees.' : 'What?');
    say({ type: 'result' });`);
  mkdirSync(join(folder, 'data', 'runtimes'), { recursive: true });
  const download = { version: '1.0', path, verified: true };
  writeFileSync(join(folder, 'data', 'runtimes', 'ruzurida.json'), JSON.stringify(download));
  await using model = await startModelServer(['Then take no coat.']);
  await useModel(model.address);

  await chooseEngine('ruzurida');
  const id = await person.newChat();
  await person.send(id, 'How warm is it?');
  assert.deepEqual(await person.linesOf(id), ['user: How warm is it?', 'general_assistant: It is 20 degrees.']);

  await application.restart();
  const active = await page.until<{ engineId: string }>('quorvane.engineGetActive()');
  assert.equal(active.engineId, 'ruzurida');

  await chooseEngine('quorvane-agent');
  await person.send(id, 'Which coat?');
  assert.equal((await person.linesOf(id)).at(-1), 'general_assistant: Then take no coat.');
  assert.match(JSON.stringify(model.requests[0]?.messages), /It is 20 degrees/);
});

test('a goal is reached without a chat, and a panel hears its own session', async () => {
  await person.beSignedIn();
  await using model = await startModelServer(['Three files.', 'Hello there.']);
  await useModel(model.address);
  const delegated = await page.run<{ status: string; summary: string }>(
    `quorvane.quorvaneDelegate({ goal: 'Count the files' })`,
  );
  assert.deepEqual([delegated.status, delegated.summary], ['ok', 'Three files.']);
  const heard = await page.run<string>(`(async () => {
    let heard = '';
    quorvane.onStreamToken(({ text }) => { heard += text; });
    const { sessionId } = await quorvane.createSession({ roleId: 'general_assistant' });
    await quorvane.sendMessage({ sessionId, content: 'Hi' });
    await quorvane.deleteSession({ sessionId });
    const { byConversation } = await quorvane.getTokenStats();
    return heard + ' ' + byConversation[sessionId]?.totalTokens;
  })()`);
  assert.equal(heard, 'Hello there. 15');
});
