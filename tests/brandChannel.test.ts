/*
 * Runs one application under a single brand against a local cloud and checks what people read when
 * its channel answers, fails or is disconnected. A question goes through a fresh chat and comes
 * back as the last utterance there, while the state of the connection is read off the settings
 * page. The tests run in order on one page and one cloud, so a choice or failure that one leaves
 * behind meets the next.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { play } from '../src/core/accounts/service/testing/newDevice.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

process.env.QUORVANE_BRAND = 'harbour';
const application = await startApplication();
const { cloud, page, stop } = application;
const person = new Person(application);
after(stop);
await person.signIn('ann@example.com');

/**
 * Without an utterance this gives an empty string, so a failed test shows a mismatch of texts
 * instead of a type error.
 */
const ask = async (question: string) => {
  const id = await person.newChat();
  await person.send(id, question);
  return (await person.utterancesOf(id)).at(-1)?.content ?? '';
};
/** As sentences do that speak of a choice of models. */
const openConnection = () => page.run(`location.hash = '#/settings?section=ai-models'`);
/**
 * The words land unescaped between single quotes in the page's script, so they must contain no
 * apostrophe.
 */
const connectionSays = (words: string) =>
  page.until(`document.querySelector('.connection-settings')?.innerText.includes('${words}')`);

test('a brand’s employees answer through its own channel, with the model that people chose', async () => {
  await cloud.prepare({ text: 'Ahoy.' });
  assert.equal(await ask('Are you there?'), 'Ahoy.');
  const offered = ['quorvane-pro', 'quorvane-lite', 'quorvane-new'].map((modelName) => ({ modelName }));
  await play(cloud.url, '/brands/harbour/models', { reply: offered });
  await openConnection();
  await connectionSays('Harbour AI is connected');
  await connectionSays('quorvane-new');
  await connectionSays('10,000 Orvel');
  await page.run(`(() => {
    const models = document.querySelector('[name=channel-model]');
    models.value = 'quorvane-lite';
    models.dispatchEvent(new Event('change'));
  })()`);
  await connectionSays('Used from your next message on');
  await application.restart();
  await cloud.prepare({ text: 'Still here.' });
  assert.equal(await ask('And now?'), 'Still here.');
  assert.equal(await page.run('quorvane.brandChannel.status().then(({ model }) => model)'), 'quorvane-lite');
});

for (const [failure, sentence] of [
  ['balance-used-up', /Orvel/],
  ['contract-ended', /contact support/],
  ['model-not-found', /Choose another/],
] as const) {
  test(`people read in a sentence why nobody answers: ${failure}`, async () => {
    const question = `What about ${failure}?`;
    await cloud.fail(failure, { asked: question });
    const said = await ask(question);
    assert.match(said, sentence);
    // Rules out the look of a raw error: several lines, names with underscores, braces or tags,
    // and Chinese characters.
    assert.doesNotMatch(said, /\n|[_{}<>]|\p{Script=Han}/u);
  });
}

test('without a connection nobody answers, and people connect again themselves', async () => {
  // Here the list of models fails instead of a chat's call, so it is reconnecting that runs into
  // it.
  await cloud.fail('contract-ended', { path: '/brands/harbour/v1/models' });
  await openConnection();
  await page.click('[name=reconnect]');
  await connectionSays('contact support');
  assert.match(await ask('Hello?'), /^You can’t chat with Harbour AI yet. Your account can’t be used/);
  await cloud.recover();
  await openConnection();
  await page.click('[name=reconnect]');
  await connectionSays('Harbour AI is connected');
});
