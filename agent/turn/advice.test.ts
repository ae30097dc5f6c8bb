/*
 * Runs a whole agent process against two local model servers, one for the leading model and one
 * for its advisers. The helper writes the settings, the key and the combination into an empty home
 * before the agent starts, so that the agent finds them there. Each test then sends one message
 * and compares three things: the requests the servers recorded, the result of the turn, and the
 * warnings among the frames. The table at the end does this for the ways models can work together.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Loose } from '../../src/base/loose.ts';
import { AgentProcess, emptyFolder } from '../testing/agentProcess.ts';
import { type Answer, startModelServer } from '../testing/modelServer.ts';

/** An agent whose model is advised by "second" and "third", which have a service of their own. */
async function open(
  lead: readonly Answer[],
  advice: Readonly<Record<string, Answer>>,
  { enabled = true, spec }: { readonly enabled?: boolean; readonly spec?: Loose } = {},
) {
  const leading = await startModelServer(lead);
  // Answers go by the model's name, not by order, because advisers may be asked at the same time.
  // A model without an entry gets status 500.
  const answer = ({ model }: { readonly model?: unknown }) => advice[String(model)] ?? { status: 500, body: '' };
  const advising = await startModelServer([answer, answer, answer, answer]);
  const home = emptyFolder();
  const providers = { other: { base_url: advising.address, key_env: 'OTHER_KEY' } };
  writeFileSync(join(home, 'config.yaml'), JSON.stringify({ providers }));
  writeFileSync(join(home, '.env'), 'OTHER_KEY=key-of-others\n');
  // One model is given as an object and one as "provider/model", so both spellings are read in the
  // same combination.
  const reference_models = [{ provider: 'other', model: 'second' }, 'other/third'];
  const combinations = { team: spec ?? { strategy: 'moa', reference_models } };
  writeFileSync(join(home, 'combinations.json'), JSON.stringify({ enabled, combinations }));
  const agent = new AgentProcess({ home, address: leading.address, args: ['--moa-model', 'moa:team'] });
  // The message is the untranslated key, with {model} still in it; the name comes separately in
  // the values.
  const warnings = () =>
    agent.frames.filter(({ code }) => code === 'combination_reduced').map(({ message, values }) => [message, values]);
  return {
    agent,
    leading,
    advising,
    warnings,
    // The agent ends before the servers do, so it doesn't lose them in the middle of a request.
    async [Symbol.asyncDispose]() {
      await agent[Symbol.asyncDispose]();
      await Promise.all([leading, advising].map((server) => server[Symbol.asyncDispose]()));
    },
  };
}

test('the models of a combination advise the one that works, once in a turn, and all of them are counted', async () => {
  // The tool call makes the turn ask the leading model a second time, which shows whether the
  // advice is kept within a turn.
  const work = { call: 'list_directory', input: { path: '.' } };
  await using chat = await open([work, 'Both say 42.', 'Fine.'], { second: 'It is 42.', third: '42, I think.' });
  const { usage } = await chat.agent.say('What is it?');
  // The second request must still carry the advice behind the question. Line breaks appear as \n
  // in the JSON, and "second" comes before "third" because Promise.all keeps the order of the
  // models.
  const asked = JSON.stringify(chat.leading.requests[1]?.messages);
  assert.match(asked, /What is it\?.*\[second\]\\nIt is 42\..*\[third\]\\n42, I think\./);
  // One request for each adviser, though the leading model was asked twice: withAdvice keeps the
  // promise of its first call.
  assert.equal(chat.advising.requests.length, 2);
  assert.equal(chat.advising.headers[0]?.authorization, 'Bearer key-of-others');
  // Two calls of the leading model and two of advisers make 4; at 10 input tokens each that is 40.
  // The advisers' share is also listed by model.
  assert.partialDeepStrictEqual(usage, {
    input_tokens: 40,
    model_calls: 4,
    others: [
      { model: 'second', input_tokens: 10 },
      { model: 'third', input_tokens: 10 },
    ],
  });
});

test('a combination that loses a model goes on with the others and says so', async () => {
  const unpaid = { status: 402, body: { error: { message: 'Insufficient balance' } } };
  await using chat = await open(['42.'], { second: unpaid, third: '42, I think.' });
  const { final_message } = await chat.agent.say('What is it?');
  assert.equal(final_message, '42.');
  // Already the first request holds the advice, since the leading model is asked only after the
  // advisers are done.
  assert.match(JSON.stringify(chat.leading.requests[0]?.messages), /\[third\]/);
  assert.deepEqual(chat.warnings(), [
    ['组合里的 {model} 没有参与：它的余额或额度已用完，充值后会重新参与。其余模型继续回答', { model: 'second' }],
  ]);
});

test('when the leading model is lost, another one does the work', async () => {
  const refused = { status: 401, body: { error: { message: 'Wrong key' } } };
  // Both advisers answer, so both can be successors. The server gives a model the same text
  // whether it advises or leads, hence "It is 42." as the final message.
  await using chat = await open([refused], { second: 'It is 42.', third: '42, I think.' });
  const { completed, final_message } = await chat.agent.say('What is it?');
  assert.deepEqual([completed, final_message], [true, 'It is 42.']);
  // The empty default lets a missing warning fail at the match below instead of while unpacking.
  const [[message, values] = []] = chat.warnings();
  assert.match(String(message), /API Key 无效.*更新/);
  assert.deepEqual(values, { model: 'test-model' });
});

test('a combination that is switched off or gone leaves the work to one model', async () => {
  // The one warning comes from the constructor of Advisers, which finds no usable combination;
  // withAdvice then hands the messages on unchanged.
  await using chat = await open(['42.'], {}, { enabled: false });
  const { final_message } = await chat.agent.say('What is it?');
  assert.deepEqual([final_message, chat.advising.requests.length, chat.warnings().length], ['42.', 0, 1]);
});

const [second, third] = ['other/second', { provider: 'other', model: 'third' }];
// Each row holds the answers of the leading server before its last one, those of the advisers, and
// what the last request must contain. A pattern with (?!...) also demands that the replaced answer
// is gone. In the pick, "Number 2." yields 2, less 1 is index 1: "It is 42." In the join, "second"
// stands twice because a single answer would be passed on without joining.
for (const [what, spec, lead, advice, heard] of [
  [
    'the second improves on the first',
    { strategy: 'cascade', params: { steps: [{ model: second }, { model: third }] } },
    [],
    { second: 'About 40.', third: 'Exactly 42.' },
    /^(?!.*About 40).*Exactly 42/,
  ],
  [
    'the best of two answers is picked',
    { strategy: 'best_of_n', params: { candidates: [second, third], judge: '' } },
    ['Number 2.'],
    { second: 'It is 41.', third: 'It is 42.' },
    /^(?!.*41).*It is 42/,
  ],
  [
    'a draft is criticised',
    { strategy: 'critic', params: { critic_model: third } },
    ['A draft.'],
    { third: 'Too short.' },
    /A draft\..*Too short/,
  ],
  [
    'one model joins what the others say',
    { strategy: 'moa', reference_models: [second, second], aggregator_model: third },
    [],
    { second: 'Perhaps.', third: 'Joined.' },
    /^(?!.*Perhaps).*Joined/,
  ],
] as const) {
  test(`in a combination, ${what}`, async () => {
    await using chat = await open([...lead, 'Done.'], advice, { spec });
    const { final_message } = await chat.agent.say('What is it?');
    assert.equal(final_message, 'Done.');
    // Only the last request counts: earlier ones to the same server may have asked for a draft or
    // a choice.
    assert.match(JSON.stringify(chat.leading.requests.at(-1)?.messages), heard);
    assert.deepEqual(chat.warnings(), []);
  });
}
