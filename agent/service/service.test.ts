/*
 * Runs the laid out service as a real process against a scripted model server, and checks both
 * what it answers over HTTP and what the model gets to see. The hooks lay out the agent, start the
 * service and stop it again; `ask` carries the requests, and agent processes on the same home hold
 * the chats that the service then changes. The scripted answers are used up in order across the
 * tests, so a test that asks the model once more or once less shifts what the later ones hear. The
 * tests therefore have to run together, from top to bottom.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { list, record, text } from '../../src/base/loose.ts';
import { until } from '../../tests/until.ts';
import { layOutAgent } from '../layout.ts';
import { AgentProcess, emptyFolder } from '../testing/agentProcess.ts';
import { type ModelServer, piece, startModelServer, streamed } from '../testing/modelServer.ts';

const folder = join(emptyFolder(), "Bo's agent");
/**
 * On 64-bit Linux this ends in `dist/linux-x64`.
 */
const platformFolder = join(folder, 'dist', `${process.platform}-${process.arch}`);
/**
 * The service and the agent processes share this home, so a session changed through the one is the
 * session the other goes on with.
 */
const home = emptyFolder();
let model: ModelServer;
let service: ChildProcess;
let address = '';

/**
 * `address` is empty until the `before` hook has chosen a port. Without a body the spread adds
 * nothing, since `fetch` refuses a body on GET. The answer is parsed as JSON whatever its status,
 * so an empty one rejects.
 */
async function ask(method: string, path: string, body?: object, token = 'service-token') {
  const response = await fetch(`${address}${path}`, {
    method,
    headers: { authorization: `Bearer ${token}` },
    ...(body && { body: JSON.stringify(body) }),
  });
  // biome-ignore lint/suspicious/noExplicitAny: answers are compared, not used
  return { status: response.status, body: (await response.json()) as any };
}

async function freePort(): Promise<number> {
  // Port 0 lets the system choose. The number has to be read before closing, as a closed server
  // has no address.
  const probe = createServer().listen(0, '127.0.0.1');
  await once(probe, 'listening');
  const { port } = probe.address() as { port: number };
  probe.close();
  return port;
}

before(async () => {
  // The first four answers go to the completion test, the next two to the chat that forgets, the
  // seven after them to the long chat and its fork, and the last two to the history test.
  model = await startModelServer([
    '{"answer":42}',
    { cutAfter: '{"answ' },
    streamed(piece({}, 'content_filter')),
    { status: 401, body: { error: { message: 'Wrong key' } } },
    'Noted.',
    'Forgotten.',
    ...['One.', 'Two.', 'Three.', 'Again three.', 'Ann wants three things.', 'Four.', 'Me too.'],
    ...['Noted, too.', 'Read.'],
  ]);
  const settings = { default: 'main-model', provider: 'custom', base_url: model.address, api_key: 'main-key-123' };
  // JSON is valid YAML too, so the settings need no writer of their own.
  writeFileSync(join(home, 'config.yaml'), JSON.stringify({ model: settings }));
  mkdirSync(folder);
  // Names with quotes must not break the scripts.
  const node = join(folder, 'node');
  symlinkSync(process.execPath, node);
  layOutAgent(folder, node);
  const port = await freePort();
  address = `http://127.0.0.1:${port}`;
  service = spawn(
    join(platformFolder, 'quorvane-yelvo-api', 'quorvane-yelvo-api'),
    ['--port', String(port), '--host', '127.0.0.1'],
    { env: { ...process.env, QUORVANE_HOME: home, QUORVANE_API_TOKEN: 'service-token' }, stdio: 'inherit' },
  );
  // The spawned process takes a while until it listens; a test that ran sooner would find the
  // connection refused.
  await until(() => ask('GET', '/v1/health'));
});

after(async () => {
  service.kill();
  // Disposed of by hand, because `await using` would have closed the server at the end of the
  // `before` hook.
  await model[Symbol.asyncDispose]();
});

test('the laid out scripts start the agent itself', () => {
  assert.match(execFileSync(join(folder, 'quorvane'), ['--version'], { encoding: 'utf8' }), /^\d+\.\d+\.\d+\n$/);
  // This is the process that was spawned. If the script ran node as a child, a shell would show up
  // here, and `kill` in the `after` hook would hit that shell instead of the agent.
  const command = execFileSync('ps', ['-o', 'command=', '-p', String(service.pid)], { encoding: 'utf8' });
  assert.match(command, /node.* quorvane-yelvo-api /);
});

test('tells its state to whoever has the token', async () => {
  const { body } = await ask('GET', '/v1/health');
  assert.ok(body.features.includes('history_restore'));
  assert.equal((await ask('GET', '/v1/pool/status')).body.pool_available, false);
  assert.equal((await ask('GET', '/v1/health', undefined, 'guess')).status, 401);
  assert.deepEqual(await ask('GET', '/v1/later'), { status: 404, body: { detail: 'Not Found' } });
});

test('lists providers without their keys', async () => {
  const { body } = await ask('GET', '/v1/models/providers');
  // The whole answer is compared, so a key would fail the test under whatever name it slipped in.
  assert.deepEqual(body, {
    active: { provider: 'custom', base_url: model.address },
    configured: { custom: { base_url: model.address, api_key_set: true } },
    catalog: [{ id: 'custom' }],
  });
});

test("answers a single completion, and a provider's refusal is not one of the service", async () => {
  const messages = [
    { role: 'system', content: 'Judge' },
    { role: 'user', content: 'Well?' },
  ];
  const json = { response_format: { type: 'json_object' }, temperature: 0, max_tokens: 400, stream: false };
  const { body } = await ask('POST', '/v1/chat/completions', { provider: 'custom', messages, ...json });
  assert.equal(body.choices[0].message.content, '{"answer":42}');
  assert.deepEqual([body.usage.prompt_tokens, body.usage.completion_tokens], [10, 5]);
  // The two stream fields are left out because the service may talk to the model in another way
  // than it was asked. `provider` must not be passed on. Index 0 is the first request of the whole
  // run, so no earlier test may reach the model.
  const { stream, stream_options, ...sent } = model.requests[0] ?? {};
  const { stream: _, ...asked } = json;
  assert.deepEqual(sent, { model: 'main-model', messages, ...asked });
  // The scripted answer breaks off after `{"answ`, which is told as a finish reason and not as an
  // error.
  const cut = await ask('POST', '/v1/chat/completions', { messages, max_tokens: 2 });
  assert.equal(cut.body.choices[0].finish_reason, 'length');
  // Here the model's stream ends with `content_filter`.
  assert.equal((await ask('POST', '/v1/chat/completions', { messages })).status, 422);
  // The provider's 401 becomes a 502, since a 401 from the service means that the caller's own
  // token is wrong.
  const refused = await ask('POST', '/v1/chat/completions', { messages });
  assert.deepEqual(refused, { status: 502, body: { detail: 'Wrong key', code: 'unauthorized' } });
  // This request and the one with a picture are refused before the model is asked; otherwise they
  // would use up answers meant for the next tests.
  assert.equal((await ask('POST', '/v1/chat/completions', { provider: 'nobody', messages })).status, 404);
  const picture = [{ role: 'user', content: [{ type: 'image_url', image_url: { url: 'data:,' } }] }];
  assert.equal((await ask('POST', '/v1/chat/completions', { messages: picture })).status, 400);
});

test('what the person takes back, a running chat forgets', async () => {
  await using agent = new AgentProcess({ address: model.address, home, sessionId: 'conv-1' });
  const { turn_id } = await agent.say('My number is 555');
  const remove = { turn_id, part: 'turn', expect_text: 'My number is 555' };
  const path = '/v1/chat/conversation/conv-1/messages/delete';
  // Two messages, the prompt and its answer, make up the one turn.
  const forgotten = { messages: 2, turn_ids: [turn_id] };
  assert.deepEqual(await ask('POST', path, remove), { status: 200, body: { ok: true, forgotten } });
  assert.equal((await ask('POST', path.replace('conv-1', 'conv-2'), remove)).status, 404);
  // The agent has been running since before the deletion and could still hold the number in
  // memory, so its next request is what counts.
  await agent.say('What do you know?');
  assert.doesNotMatch(JSON.stringify(model.requests.at(-1)), /555/);
  assert.equal((await ask('DELETE', '/v1/chat/conversation/conv-1')).status, 200);
  assert.equal((await ask('POST', path, remove)).status, 404);
});

test('a chat goes back, goes on elsewhere and is summed up, and its agent knows', async () => {
  await using agent = new AgentProcess({ address: model.address, home, sessionId: 'long' });
  // Reads the newest request at each call. The first message is skipped, as it is not one of the
  // chat's own.
  const known = () =>
    list(model.requests.at(-1)?.messages)
      .slice(1)
      .map((message) => text(record(message).content));
  const path = '/v1/chat/conversation/long';
  for (const message of ['First', 'Second', 'Third']) await agent.say(message);

  // Three turns are six messages; going back two removes four and leaves 'First' and 'One.'. The
  // prompt handed back is that of the earliest turn removed.
  const taken = await ask('POST', `${path}/rollback`, { turns: 2 });
  assert.deepEqual(taken.body, { ok: true, removed_messages: 4, restored_prompt: 'Second' });
  await agent.say('Third');
  assert.deepEqual(known(), ['First', 'One.', 'Third']);

  // Turns count from 0 here: turn 1 is 'Third', so the fork inherits just 'First' with its answer.
  const fork = await ask('POST', `${path}/fork`, { before_user_turn: 1, new_session_id: 'fork' });
  assert.deepEqual(fork.body, { ok: true, inherited_turns: 1 });
  const again = await ask('POST', `${path}/fork`, { before_user_turn: 1, new_session_id: 'fork' });
  assert.equal(again.body.reason, 'session_exists');

  const compacted = await ask('POST', `${path}/compact`, { when_busy: 'stop_first', focus: 'the number' });
  assert.equal(compacted.body.ok, true);
  // Summing up costs a model call of its own, and its tokens are reported to whoever asked for it.
  assert.deepEqual(compacted.body.spent, [{ model: 'main-model', input_tokens: 10, output_tokens: 5 }]);
  assert.match(JSON.stringify(model.requests.at(-1)?.messages), /the number/);
  await agent.say('Fourth');
  assert.match(known()[0] ?? '', /Ann wants three things/);

  await using other = new AgentProcess({ address: model.address, home, sessionId: 'fork' });
  const { turn_id } = await other.say('And you?');
  // The fork was made before the long chat was summed up, so it still has the original words.
  assert.deepEqual(known(), ['First', 'One.', 'And you?']);

  const earlier = { before_turn_id: turn_id, new_session_id: 'earlier' };
  assert.deepEqual((await ask('POST', `${path.replace('long', 'fork')}/fork`, earlier)).body.inherited_turns, 1);
  const unknown = { before_turn_id: 'unknown', new_session_id: 'nowhere' };
  assert.equal((await ask('POST', `${path}/fork`, unknown)).status, 404);
  const back = await ask('POST', `${path.replace('long', 'fork')}/rollback`, { turn_id });
  assert.equal(back.body.restored_prompt, 'And you?');
});

test('an agent told its history anew keeps its goal, and can still take back a turn', async () => {
  await using agent = new AgentProcess({ address: model.address, home, sessionId: 'told' });
  await agent.say('My number is 555');
  const path = '/v1/chat/conversation/told';
  await ask('POST', `${path}/goal`, { action: 'set', objective: 'A book' });
  // The last turn has no answer yet. Taking back 'turn-2' below works only if the ids told here
  // are kept with the history.
  const messages = [
    { role: 'user', content: 'First', turn_id: 'turn-1' },
    { role: 'assistant', content: 'One.', databases: ['db:crm'] },
    { role: 'user', content: 'Second', turn_id: 'turn-2' },
  ];
  assert.equal((await ask('POST', `${path}/history`, { messages })).body.ok, true);
  assert.equal((await ask('POST', `${path}/rollback`, { turn_id: 'turn-2' })).body.restored_prompt, 'Second');
  await agent.say('Third');
  const known = JSON.stringify(model.requests.at(-1)?.messages);
  // JSON text has no raw line breaks, so `.*` reaches across messages. The database has to be
  // named between the prompt and the answer it belongs to.
  assert.match(known, /First.*crm.*One\..*Third/);
  assert.doesNotMatch(known, /555|Second/);
  assert.equal(record((await ask('GET', `${path}/goal`)).body.goal).objective, 'A book');
});

test('whoever starts the agent of a session at the same time leaves one of them', async () => {
  // The computer's processes are looked at, and others may run this test as well.
  const id = `contested-${process.pid}`;
  const path = `/v1/chat/conversation/${id}`;
  const start = { args: ['chat', '--session-id', id], env: { PATH: process.env.PATH, QUORVANE_HOME: home } };
  await ask('POST', `${path}/agent`, start);
  await Promise.all([1, 2, 3].map(() => ask('POST', `${path}/agent`, start)));
  // The id stands once in an agent's arguments, so counting it counts processes. `-ww` keeps long
  // command lines from being cut off before it.
  const agents = () => execFileSync('ps', ['-A', '-ww', '-o', 'args='], { encoding: 'utf8' }).split(id).length - 1;
  assert.equal(agents(), 1);
  // The processes are counted right after the answer, so it may come only once the agent is gone.
  await ask('POST', `${path}/reload-agent`, {});
  assert.equal(agents(), 0);
});

test('combinations of models are kept as they are written, and allowed when somebody asks for that', async () => {
  const team = { strategy: 'moa', label: '写作', reference_models: [{ provider: 'custom', model: 'm' }] };
  const { body } = await ask('PUT', '/v1/models/combinations', { combinations: { team } });
  assert.deepEqual(body.combinations, [{ name: 'team', builtin: false, spec: team }]);
  assert.equal((await ask('GET', '/v1/models/moa')).body.dispatch_enabled, false);
  await ask('POST', '/v1/models/moa:settings', { enabled: true });
  assert.equal((await ask('GET', '/v1/models/moa')).body.dispatch_enabled, true);
  // `body` dates from before the switch was turned on, which must leave the combinations as they
  // were.
  assert.deepEqual((await ask('GET', '/v1/models/combinations')).body, body);
});
