import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { knownLanguage } from '../agent/home/language.ts';
import { startModelServer } from '../agent/testing/modelServer.ts';
import { sha256Hex } from '../src/base/digest.ts';
import { sendJson, startLoopbackServer } from '../src/base/loopbackServer.ts';
import { commandLine } from '../src/core/engines/outside/testing/commandLine.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';
import { until } from './until.ts';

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

test('an engine that keeps the whole chat in mind forgets what is taken back', async () => {
  await person.beSignedIn();
  await using model = await startModelServer(['One.', 'Two.', 'Three.']);
  await useModel(model.address);
  await chooseEngine('claude-code');
  const id = await person.newChat();
  for (const question of ['Apples', 'Bananas']) {
    await person.send(id, question);
    await person.linesOf(id);
  }
  await page.run(`quorvane.conversationRuntime.rollback('${id}', 1)`);
  await person.send(id, 'Cherries');
  await person.linesOf(id);
  const told = JSON.stringify(model.requests.at(-1)?.messages);
  assert.match(told, /Apples.*Cherries/);
  assert.doesNotMatch(told, /Bananas/);
  await chooseEngine('quorvane-agent');
});

test('a person gets a newer program for an engine, and the next reply comes from it', async () => {
  await person.beSignedIn();
  const program = readFileSync(commandLine(`text('I am the new one.'); say({ type: 'result' });`));
  const published = await startLoopbackServer({
    isAuthorized: () => true,
    answer({ url }, response) {
      const version = { url: `http://127.0.0.1:${published.port}/program`, sha256: sha256Hex(program) };
      if (url === '/program') response.end(program);
      else sendJson(response, 200, { latest: '2.1.0', versions: { '2.1.0': version } });
    },
  });
  const settingsFile = join(folder, 'data', 'accounts', person.accountHome(), 'app-config-overrides.json');
  const settings = JSON.parse(readFileSync(settingsFile, 'utf8'));
  const ruzurida = { manifestUrl: `http://127.0.0.1:${published.port}/versions` };
  writeFileSync(settingsFile, JSON.stringify({ ...settings, engines: { ...settings.engines, ruzurida } }));
  await application.restart();

  await chooseEngine('ruzurida');
  await page.click('[name=check-ruzurida]');
  await page.click('[name=update-ruzurida]');
  await page.until(`document.querySelector('.engine-programs').textContent.includes('2.1.0 · ')`);
  const id = await person.newChat();
  await person.send(id, 'Who are you?');
  assert.equal((await person.linesOf(id)).at(-1), 'general_assistant: I am the new one.');
  await chooseEngine('quorvane-agent');
  await published.stop();
});

test('the agent learns which language its person reads', async () => {
  await person.beSignedIn();
  const home = join(folder, 'data', 'accounts', person.accountHome(), 'quorvane-agent');
  await page.run(`quorvane.locale.set('ms')`);
  await until(() => knownLanguage(home)?.locale === 'ms');
  await page.run(`quorvane.locale.set('en-US')`);
  await until(() => knownLanguage(home)?.locale === 'en-US');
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
