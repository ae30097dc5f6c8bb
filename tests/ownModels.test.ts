import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { type Answer, startModelServer } from '../agent/testing/modelServer.ts';
import { record, text } from '../src/base/loose.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { page, stop } = application;
const person = new Person(application);
after(stop);
await person.signIn('ann@example.com');

interface Channel {
  readonly name: string;
  readonly baseUrl: string;
  readonly model: string;
  readonly apiKey: string;
}

/** On the page for models; with `button` "save" it becomes the default. */
async function addChannel(channel: Channel, button: 'save' | 'only-save'): Promise<void> {
  await page.run(`void (location.hash = '/settings?section=ai-models')`);
  await page.until(`(() => {
    const select = document.querySelector('[name=provider]');
    if (!select) return false;
    select.value = select.querySelector('optgroup option:last-child').value;
    return select.dispatchEvent(new Event('change'));
  })()`);
  for (const [field, value] of Object.entries(channel)) await page.type(`[name=${field}]`, value);
  await page.click(`[name=${button}]`);
  await page.until(`document.querySelector('.model-settings [role=status]')?.textContent.includes('Saved')`);
}

test('a person adds two endpoints of their own, joins them, and chats with both', async () => {
  await using leading = await startModelServer(['Hello.', 'It is 42.']);
  await using advising = await startModelServer(['I would say 42.', { status: 401, body: { error: 'Wrong key' } }]);
  await addChannel(
    { name: 'Second', baseUrl: advising.address, model: 'm2', apiKey: 'sk-second-0123456789' },
    'only-save',
  );
  await addChannel({ name: 'Office', baseUrl: leading.address, model: 'm1', apiKey: 'sk-office-0123456789' }, 'save');

  await page.click('[name=add-combination]');
  await page.type('[name=combination]', 'Team');
  await page.until(`(() => {
    const select = document.querySelector('[name=member-provider]');
    const second = [...(select?.options ?? [])].find(({ text }) => text === 'Second');
    if (!second) return false;
    select.value = second.value;
    return select.dispatchEvent(new Event('change'));
  })()`);
  await page.click('[name=save-combination]');
  await page.until(`document.querySelector('.combination-settings li')?.textContent.includes('m2 · Second')`);

  const id = await person.openNewChat();
  await page.click('[name=model-choice]');
  await page.click('#model-choices [value=team]');
  await page.until(`document.querySelector('[name=model-choice]')?.textContent.includes('Team')`);
  await person.say('What is it?');
  assert.deepEqual(await person.linesOf(id), ['user: What is it?', 'general_assistant: Hello.']);
  assert.match(JSON.stringify(leading.requests[0]?.messages), /\[m2\]\\nI would say 42\./);
  assert.equal(advising.headers[0]?.authorization, 'Bearer sk-second-0123456789');

  const warned = page.run<string>(`new Promise((resolve) => {
    quorvane.conversation.onWarning(({ message }) => resolve(message));
  })`);
  await person.say('And now?');
  assert.match(await warned, /^m2 didn't take part: its API key is invalid\..*The other models go on$/);
  await person.utterancesOf(id);
  const used = await page.run<string[]>(
    `quorvane.getTokenRecent({ limit: 10 }).then((all) => all.map(({ model }) => model).sort())`,
  );
  assert.deepEqual(used, ['m1', 'm1', 'm2']);
});

const refused = (status: number, message: string): Answer => ({ status, body: { error: { message } } });
for (const [what, answer, sentence] of [
  ['a wrong key', refused(401, 'Incorrect API key provided'), /API key is invalid.*Settings → AI models/],
  ['an empty balance', refused(402, 'Insufficient Balance'), /balance|top up/i],
  ['an address where nobody answers', undefined, /network|address/],
] as const) {
  test(`${what} is told in one sentence that says what to do`, async () => {
    const server = await startModelServer(answer ? [answer, answer] : []);
    await person.beSignedIn();
    await addChannel({ name: what, baseUrl: server.address, model: 'm3', apiKey: 'sk-third-0123456789' }, 'save');
    if (!answer) await server[Symbol.asyncDispose]();
    const id = await person.newChat();
    await person.send(id, 'Hello?');
    const said = text(record((await person.utterancesOf(id)).at(-1)?.meta?.failure).message);
    if (answer) await server[Symbol.asyncDispose]();
    assert.match(said, sentence);
    assert.doesNotMatch(said, /\n|[_{}<>]|\p{Script=Han}/u);
  });
}
