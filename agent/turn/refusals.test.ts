// What providers refuse must cost a try at most, never a chat.

import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Loose } from '../../src/base/loose.ts';
import { AgentProcess, emptyFolder } from '../testing/agentProcess.ts';
import { type Answer, piece, startModelServer, streamed } from '../testing/modelServer.ts';

/**
 * Status 400 with the message in the body is how the refusals here arrive; the agent has the
 * wording to go by.
 */
const refuse = (message: string, status = 400): Answer => ({ status, body: { error: { message } } });
const inappropriate = refuse('Input data may contain inappropriate content.');
/**
 * JSON escapes line breaks, so `.*` in the patterns below can reach from one message into a later
 * one and so check their order.
 */
const sent = (request: Loose | undefined) => JSON.stringify(request?.messages);

// The same outcome must follow from two forms: an HTTP error, and a stream that begins normally
// and names the refusal as its reason to stop.
for (const [how, refusal, provider] of [
  ['with an error', inappropriate, 'custom'],
  [
    'as Claude does',
    streamed({ type: 'message_delta', delta: { stop_reason: 'refusal' } }, { type: 'message_stop' }),
    'anthropic',
  ],
] as const) {
  test(`a message that is refused ${how} stays out, and the chat goes on`, async () => {
    await using model = await startModelServer(['Noted.', refusal, 'Four.']);
    await using agent = new AgentProcess({ address: model.address, args: ['--brain-provider', provider] });
    await agent.say('My name is Lin');
    const { failure } = await agent.say('Something BAD');
    assert.equal((failure as Loose).kind, 'policy_blocked');
    assert.equal((await agent.say('What is 2+2?')).final_message, 'Four.');
    // The third request is the first after the refusal. It still holds the earlier exchange, which
    // shows that only the refused message was taken out.
    assert.match(sent(model.requests[2]), /My name is Lin.*2\+2/);
    assert.doesNotMatch(sent(model.requests[2]), /BAD/);
  });
}

test('a page that is refused stays out, and the employee goes on without it', async () => {
  const look = { call: 'read_file', input: { path: 'page.txt' } };
  // The first request brings the call, the second carries the page and is refused, the third is
  // the new try within the same turn.
  await using model = await startModelServer([look, inappropriate, 'I could not read it.']);
  await using agent = new AgentProcess({ address: model.address });
  writeFileSync(join(agent.folder, 'page.txt'), 'BAD words');
  assert.equal((await agent.say('Read it')).final_message, 'I could not read it.');
  // The person's request stays; what the tool brought is withheld first, as withholdWork does it.
  assert.match(sent(model.requests[2]), /Read it/);
  assert.doesNotMatch(sent(model.requests[2]), /BAD/);
  assert.ok(agent.frames.some(({ code }) => code === 'content_withheld'));
});

test('a stricter model answers without what it refuses, the former one remembers it', async () => {
  // Request 1 is refused because of what the former model had accepted, request 2 repeats it
  // without that, request 3 is the next message and request 4 goes to the former model again.
  await using model = await startModelServer(['Noted.', inappropriate, 'Hello.', 'Still here.', 'I remember.']);
  const home = emptyFolder();
  const with_ = (name: string) => new AgentProcess({ address: model.address, home, args: ['--brain-model', name] });
  // The block ends the process before the next one starts on the same home, so the chat passes
  // between them through what was stored there.
  {
    await using agent = with_('open-model');
    await agent.say('Something BAD');
  }
  {
    await using agent = with_('strict-model');
    assert.equal((await agent.say('Hi')).final_message, 'Hello.');
    await agent.say('Are you there?');
    // No second refusal was scripted: what was left out once must stay out for this model without
    // another try.
    assert.doesNotMatch(sent(model.requests[3]), /BAD/);
  }
  await using agent = with_('open-model');
  await agent.say('What did I say?');
  // Withholding holds for the strict model alone. The other one gets the old message back, and
  // also what was said in between.
  assert.match(sent(model.requests[4]), /BAD.*Are you there/);
});

// Each case names a refusal and a test of the request body that tells whether the agent has drawn
// the right conclusion from it.
for (const [what, refusal, changed] of [
  [
    'a parameter',
    "Unsupported parameter: 'stream_options'",
    ({ stream_options }: Loose) => stream_options === undefined,
  ],
  [
    'the name of the limit',
    "Use 'max_completion_tokens' instead of 'max_tokens'",
    (body: Loose) => body.max_completion_tokens === 900,
  ],
  [
    'a thinking budget above the limit',
    'max_tokens must be greater than thinking.budget_tokens',
    (body: Loose) => body.max_tokens === 32_000,
  ],
  [
    'tools in this form',
    'Function tools are not supported with this model. Please use /v1/responses instead',
    (body: Loose) => Array.isArray(body.input) && Array.isArray(body.tools),
  ],
] as const) {
  test(`a model that refuses ${what} is asked as it likes, and not refused again`, async () => {
    const done = { status: 'completed', usage: {} };
    // Answers in two stream formats at once, because the last case moves the agent to another form
    // of request. 'Fine.' must still come out just once.
    const answer = (request: Loose): Answer =>
      changed(request)
        ? streamed(
            piece({ content: 'Fine.' }, 'stop'),
            { type: 'response.output_text.delta', delta: 'Fine.' },
            { type: 'response.completed', response: done },
          )
        : refuse(refusal);
    // Four answers for three expected requests, so that one refusal too many shows up in the count
    // below.
    await using model = await startModelServer(Array(4).fill(answer));
    await using agent = new AgentProcess({ address: model.address });
    // The limit has to be set by the frame here, since the case looks for the same 900 under the
    // other name.
    const limit = what === 'the name of the limit' ? { max_output_tokens: 900 } : {};
    const end = await agent.say('Hi', limit);
    assert.equal(end.final_message, 'Fine.');
    // Only the refusal about the thinking budget contains the word 'budget', and only there does
    // the turn report how much output it needed.
    assert.equal(end.needed_output_tokens, refusal.includes('budget') ? 32_000 : undefined);
    await agent.say('Again', limit);
    // One refused request, its corrected repeat, and one for the second message: what was learned
    // is kept for the next turn.
    assert.equal(model.requests.length, 3);
  });
}

test('a model that wants its thoughts back gets them, also after a restart', async () => {
  // The thought comes in a piece of its own before the call, so the agent has to bring the two
  // together in one message.
  const think = streamed(
    piece({ reasoning_content: 'I should look.' }),
    piece({ tool_calls: [{ index: 0, id: 'a', function: { name: 'list_directory', arguments: '{}' } }] }, 'tool_calls'),
  );
  await using model = await startModelServer([think, 'Empty.', 'Hello again.']);
  const home = emptyFolder();
  {
    await using agent = new AgentProcess({ address: model.address, home });
    await agent.say('What is here?');
  }
  await using agent = new AgentProcess({ address: model.address, home });
  await agent.say('Hello');
  // Request 2 is the first of the second process, so the thought can only come from what the first
  // one stored.
  assert.match(sent(model.requests[2]), /"reasoning_content":"I should look\."/);
});

test('a model that wants thoughts with every call takes over a chat from one that has none', async () => {
  const takeOver = (request: Loose): Answer => {
    const calls = (request.messages as Loose[]).filter(({ tool_calls }) => tool_calls);
    // Without the check of the length, a history that had lost its calls would pass, since `every`
    // is true for an empty list.
    const isRight = calls.length > 0 && calls.every(({ reasoning_content }) => reasoning_content);
    return isRight ? streamed(piece({ content: 'Hello.' }, 'stop')) : refuse('Missing `reasoning_content` field');
  };
  // The first call comes without thoughts. `takeOver` stands twice because its first use may end
  // in a refusal and the agent then needs a second try.
  await using model = await startModelServer([{ call: 'list_directory', input: {} }, 'Empty.', takeOver, takeOver]);
  await using agent = new AgentProcess({ address: model.address });
  await agent.say('What is here?');
  assert.equal((await agent.say('Hi')).final_message, 'Hello.');
});

test('tables that fill a window faster than anybody guesses end no chat', async () => {
  const isDigit = /\d/g;
  const answer = (request: Loose): Answer => {
    const count = sent(request).match(isDigit)?.length ?? 0;
    // Refuses by the number of digits, which stands for the tokens here, so the limit depends on
    // what is really sent and not on the number of requests.
    if (count > 120_000) return refuse('Range of input length should be [1, 129024]');
    // Reports one token for each digit, far more than an estimate by length would expect of
    // ordinary text.
    return streamed(piece({ content: 'Read.' }, 'stop'), { choices: [], usage: { prompt_tokens: count + 3000 } });
  };
  const look = { call: 'read_file', input: { path: 'table.txt' } };
  // Four readings are scripted whatever their size; the twelve answers after them leave room for
  // several refusals and for requests that shorten the history.
  await using model = await startModelServer([look, look, look, look, ...Array(12).fill(answer)]);
  await using agent = new AgentProcess({ address: model.address });
  // 10 digits times 3900 make 39,000 a reading. Three come to 117,000 and still fit, four to
  // 156,000 and don't.
  writeFileSync(join(agent.folder, 'table.txt'), '1234567890'.repeat(3900));
  assert.equal((await agent.say('Compare the tables')).final_message, 'Read.');
  assert.equal((await agent.say('Hello?')).completed, true);
  assert.match(sent(model.requests.at(-1)), /Compare the tables.*Hello\?/);
});

test('a model for summaries that is gone costs nothing but a try', async () => {
  const home = emptyFolder();
  // The low threshold lets two messages of about 30,000 characters set off a summary. The provider
  // meant for it points to an address where this test starts no server.
  const settings = {
    compression: { threshold: 0.05 },
    providers: { x: { base_url: 'http://127.0.0.1:9' } },
    auxiliary: { compression: { provider: 'x', model: 'gone' } },
  };
  writeFileSync(join(home, 'config.yaml'), JSON.stringify(settings));
  // The second answer is the summary: it comes from the chat's own model once the other one can't
  // be reached.
  await using model = await startModelServer(['Noted.', 'They spoke of blue.', 'Blue.']);
  await using agent = new AgentProcess({ address: model.address, home });
  await agent.say(`I like blue. ${'text '.repeat(6000)}`);
  assert.equal((await agent.say(`Which colour? ${'more '.repeat(6000)}`)).final_message, 'Blue.');
  assert.match(sent(model.requests[2]), /They spoke of blue/);
});

test('a summary that is withheld halfway stands for nothing', async () => {
  const home = emptyFolder();
  writeFileSync(join(home, 'config.yaml'), 'compression: {threshold: 0.05}');
  // The text breaks off in mid-word and the filter is given as the reason, so there is content
  // that looks usable although the reply was withheld.
  const withheld = streamed(piece({ content: 'They talked ab' }), piece({}, 'content_filter'));
  await using model = await startModelServer(['We agreed on blue.', withheld, 'Blue.']);
  await using agent = new AgentProcess({ address: model.address, home });
  await agent.say('text '.repeat(6000));
  await agent.say(`Which colour? ${'more '.repeat(6000)}`);
  // The original reply is still in the request, so the old messages were not given up for half a
  // summary.
  assert.match(sent(model.requests[2]), /We agreed on blue/);
  assert.doesNotMatch(sent(model.requests[2]), /They talked ab/);
});

test('a model that repeats the same failing call is told, then stopped', async () => {
  // Far more answers than needed, so that the agent's own limit ends the turn and not the end of
  // the list.
  await using model = await startModelServer(Array(50).fill({ call: 'read_file', input: { path: 'none' } }));
  await using agent = new AgentProcess({ address: model.address });
  const { completed, exit_reason } = await agent.say('Read it');
  // Repetition finds the case hopeless at the tenth equal result, which makes 10 requests with one
  // call each.
  assert.deepEqual([completed, exit_reason, model.requests.length], [false, 'tool_loop_halt', 10]);
  // Request 3 is the first to carry three results, and the hint is added to the third.
  assert.match(sent(model.requests[3]), /same result several times/);
});

test('what one step leaves no room for can be read in the next', async () => {
  // The name serves as the id as well. The number put in at the use below replaces `index`, since
  // the later key wins.
  const read = (name: string) => ({
    index: name,
    id: name,
    function: { name: 'read_file', arguments: `{"path":"${name}"}` },
  });
  const names = ['a', 'b', 'c', 'd', 'e'];
  const all = streamed(piece({ tool_calls: names.map((name, index) => ({ ...read(name), index })) }, 'tool_calls'));
  // The first reply asks for all five files at once, the second for the last one alone.
  await using model = await startModelServer([all, { call: 'read_file', input: { path: 'e' } }, 'Compared.']);
  await using agent = new AgentProcess({ address: model.address });
  // A letter and a space, 19,000 times, make 38,000 characters a file and 190,000 for the five.
  for (const name of names) writeFileSync(join(agent.folder, name), `${`${name} `.repeat(19_000)}`);
  await agent.say('Compare the contracts');
  const results = agent.frames.filter(({ type }) => type === 'toolResult').map(({ output }) => String(output).length);
  // Results 0 to 4 belong to the first step, so 4 and 5 are the same file: cut to almost nothing,
  // then read at length. A missing result counts as 0 and fails the second condition.
  assert.ok((results[4] ?? 0) < 3000 && (results[5] ?? 0) > 30_000, results.join());
});
