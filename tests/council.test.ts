import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { page, stop } = application;
const person = new Person(application);
after(stop);
await person.signIn('ann@example.com');

test('three models discuss a question, one of them is out of reach, and one answer stands at the end', async () => {
  await person.beSignedIn();
  const broken = {
    id: 'custom:0123abcd',
    name: 'Office',
    baseUrl: 'http://127.0.0.1:9/v1',
    model: 'm1',
    apiKey: 'sk-1',
  };
  await page.run(`quorvane.customLlmSave(${JSON.stringify(broken)})`);
  await page.run(`void (location.hash = '/council')`);
  await page.until(`document.querySelectorAll('[name=member-model]').length === 3`);
  const members = await page.run<string[]>(
    `[...document.querySelectorAll('[name=member-model]')].map(({ value }) => value).sort()`,
  );
  assert.deepEqual(members, ['m1', 'quorvane-free', 'quorvane-pro']);
  await page.type('[name=question]', 'Should we start at home or abroad?');
  await page.click('[name=discuss]');
  await page.until(`document.querySelector('.council-answers .final')`);
  const said = await page.run<string>(`document.querySelector('.council-answers').innerText`);
  assert.match(said, /1 model did not answer; the others went on/);
  assert.match(said, /The practice models agree/);
  const used = await page.run<string[]>(
    `quorvane.getTokenRecent({ limit: 20 }).then((all) => all.map(({ model }) => model).sort())`,
  );
  // Two answers, two rankings and the conclusion.
  assert.equal(used.length, 5);
});

test('a model that was checked answers small questions', async () => {
  await person.beSignedIn();
  const { state } = await page.run<{ state: { tiers: { tier: string; primary?: string }[] } }>(
    `quorvane.processGov.benchmarkModel({ model: 'quorvane/quorvane-pro' })`,
  );
  assert.equal(state.tiers.find(({ tier }) => tier === 'economy')?.primary, 'quorvane/quorvane-pro');
  const id = await person.newChat();
  await page.run(`quorvane.contentTranslate.run('${id}', 'en-US', [{ id: 'a', text: '你好，世界' }], true)`);
  const translator = await page.run<string | undefined>(
    `quorvane.getTokenRecent({ limit: 20 }).then((all) => all.find(({ roleId }) => roleId === 'content-translate')?.model)`,
  );
  assert.equal(translator, 'quorvane-pro');
});
