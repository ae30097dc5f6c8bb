import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { record, text } from '../src/base/loose.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication({ cloud: { pace: 5 } });
const { cloud, stop } = application;
const person = new Person(application);
after(stop);
await person.signIn('ann@example.com');

const sentences: Readonly<Record<string, RegExp>> = {
  'signed-out': /sign in again/,
  'invalid-key': /sign in again/,
  'expired-key': /key has expired/,
  'balance-used-up': /out of Orvel/,
  'bonus-used-up': /free credits are used up/,
  'model-not-found': /choose another model/,
  'rate-limit': /wait a moment/,
  'server-error': /try again later/,
  overloaded: /try again later/,
  'broken-stream': /check your network/,
};

test('however a model fails, people read why in one sentence, and every word so far is kept', {
  concurrency: true,
}, async (context) => {
  const cases = Object.entries(sentences).map(([failure, sentence]) =>
    context.test(failure, async () => {
      const question = `What about ${failure}?`;
      await cloud.fail(failure, { asked: question });
      const id = await person.newChat();
      await person.send(id, question);
      const [asked, reply, ...others] = await person.utterancesOf(id);
      assert.deepEqual([asked?.content, others], [question, []]);
      const said = text(record(reply?.meta?.failure).message);
      assert.match(said, sentence);
      assert.doesNotMatch(said, /\n|[_{}<>]|\p{Script=Han}/u);
      if (failure === 'broken-stream') assert.match(reply?.content ?? '', /^You wrote:/);
      else assert.equal(reply?.content, said);
    }),
  );
  await Promise.all(cases);
});

test('a model that recovers is asked again, and nobody notices', async () => {
  const question = 'Are you there?';
  await cloud.fail('overloaded', { times: 2, asked: question });
  await cloud.prepare({ text: 'Yes.' });
  const id = await person.newChat();
  await person.send(id, question);
  assert.deepEqual(await person.linesOf(id), [`user: ${question}`, 'general_assistant: Yes.']);
});
