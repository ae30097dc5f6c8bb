/*
 * Runs the cloud as a real HTTP server and checks it from outside, through sign-in, keys, model
 * calls, downloads and failures. Most tests share one server and one temporary folder, so accounts
 * made in one test are still there in the next, and each test uses identifiers of its own. The
 * paths under `/_cloud` let tests read sent codes and recorded requests and prepare replies or
 * failures. Tests that need another endpoint or other settings start a second server, which `await
 * using` closes even when an assertion fails.
 */
import assert from 'node:assert/strict';
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { type Answer, startModelServer, streamed as streamedEvents } from '../agent/testing/modelServer.ts';
import { downloadResumable } from '../src/base/files/download.ts';
import { anthropicForm } from './forms/anthropic.ts';
import { openAiForm } from './forms/openAi.ts';
import { startCloud } from './server.ts';

/**
 * mkdtempSync adds random characters to the prefix, so each call gives a new folder.
 */
const emptyFolder = () => mkdtempSync(join(tmpdir(), 'cloud-'));

// biome-ignore lint/suspicious/noExplicitAny: replies are compared, not used
type Reply = { status: number; body: any };

/**
 * An empty key or a missing body spreads to nothing, so neither the header nor the body is sent.
 * Each answer must be JSON, or the call rejects; streams therefore need another way.
 */
async function send(url: string, method = 'GET', body?: object, key = ''): Promise<Reply> {
  const answer = await fetch(url, {
    method,
    headers: { 'content-type': 'application/json', ...(key && { authorization: `Bearer ${key}` }) },
    ...(body && { body: JSON.stringify(body) }),
  });
  return { status: answer.status, body: await answer.json() };
}

const folder = emptyFolder();
/**
 * Port 0 lets the system pick a free port. `control` opens the paths under `/_cloud`, which answer
 * 404 without it.
 */
const cloud = await startCloud({ folder, port: 0, control: true });
after(() => cloud.close());

const post = (path: string, body: object, key?: string) => send(`${cloud.url}${path}`, 'POST', body, key);
const get = (path: string, key?: string) => send(`${cloud.url}${path}`, 'GET', undefined, key);

/**
 * The OpenAI form wraps this whole object, while calls in the Anthropic form take only its
 * parameters as `input_schema`.
 */
const terminal = {
  name: 'terminal',
  description: 'Runs a command',
  parameters: { type: 'object', properties: { command: { type: 'string' } }, required: ['command'] },
};
const openAiTools = [{ type: 'function', function: terminal }];

/** The JSON of a stream's lines, without the closing "[DONE]". */
async function streamed(url: string, body: object, headers: Record<string, string>) {
  const answer = await fetch(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    body: JSON.stringify({ ...body, stream: true }),
  });
  assert.equal(answer.headers.get('content-type'), 'text/event-stream');
  // Lines that name an event and blank lines are dropped, and "[DONE]" goes before parsing because
  // it is not JSON.
  const lines = (await answer.text()).split('\n').filter((line) => line.startsWith('data: '));
  return lines.filter((line) => line !== 'data: [DONE]').map((line) => JSON.parse(line.slice('data: '.length)));
}

test('a new user signs in, gets a key and models, and a streamed reply uses a tool', async () => {
  // Nobody has registered this number: the first sign-in opens the account, and the identifier
  // becomes its phone.
  const { body: session } = await post('/api/auth/login', { identifier: '13912345678', password: 'correct' });
  assert.equal(session.user.phone, '13912345678');
  const { body: me } = await get('/api/auth/me', session.accessToken);
  assert.deepEqual([me.id, me.sessionMaxAgeDays], [session.user.id, 0]);

  const [provided] = (await get('/api/user/api-keys', session.accessToken)).body;
  const [token] = (await get('/relay/api/tokens', session.accessToken)).body;
  // The key listed for the user and the relay's token must be one and the same. The leading slash
  // makes URL drop the path of `cloud.url`, so the base address of model calls is the bare origin
  // with `/relay/v1`.
  assert.deepEqual(provided, {
    provider: 'quorvane',
    apiKey: token.key,
    baseUrl: new URL('/relay/v1', cloud.url).href,
  });
  assert.match(token.key, /^sk-/);
  const balance = (await get('/relay/api/auth/me', session.accessToken)).body;
  // BigInt compares by value even if the amounts arrive as text, where "9" would count as more
  // than "10".
  assert.ok(BigInt(balance.quota) > BigInt(balance.bonusQuota) && BigInt(balance.bonusQuota) > 0n);

  const models = (await get('/relay/v1/models', token.key)).body.data.map(({ id }: { id: string }) => id);
  const priced = (await get('/relay/api/pricing/public')).body.items.map(
    (item: { modelName: string }) => item.modelName,
  );
  assert.deepEqual(models, priced);
  assert.ok(['quorvane-free', 'quorvane-pro'].every((name) => models.includes(name)));

  // `call` holds this very array, so what is pushed to it later goes out with the second request.
  const messages: object[] = [{ role: 'user', content: 'Please run `echo hi`' }];
  const call = { model: 'quorvane-free', messages, tools: openAiTools };
  const headers = { authorization: `Bearer ${token.key}` };
  const chunks = await streamed(`${provided.baseUrl}/chat/completions`, call, headers);
  const deltas = chunks.flatMap(({ choices }) => choices.map(({ delta }: { delta: object }) => delta));
  const toolDeltas = deltas.flatMap(({ tool_calls = [] }) => tool_calls);
  assert.equal(toolDeltas[0].function.name, 'terminal');
  // The arguments come in pieces over several deltas and are JSON only once joined.
  const json = toolDeltas.map((delta) => delta.function.arguments).join('');
  assert.deepEqual(JSON.parse(json), { command: 'echo hi' });
  // The reason for ending stands in the last chunk but one, because a chunk with the usage closes
  // the stream.
  assert.equal(chunks.at(-2).choices[0].finish_reason, 'tool_calls');
  assert.ok(chunks.at(-1).usage.completion_tokens > 0);

  // The result must carry the id of the call, which ties the two together in the conversation.
  const { id } = toolDeltas[0];
  messages.push(
    {
      role: 'assistant',
      content: null,
      tool_calls: [{ id, type: 'function', function: { name: 'terminal', arguments: json } }],
    },
    { role: 'tool', tool_call_id: id, content: 'hi there' },
  );
  // `call` has no `stream`, so this time the reply comes as one JSON body that `post` can read.
  const { body: told } = await post('/relay/v1/chat/completions', call, token.key);
  assert.equal(told.choices[0].message.content, '`echo hi` has run: `hi there`.');
  assert.equal(told.choices[0].finish_reason, 'stop');
});

test('a password counts from the second sign-in on, is stored hashed, and survives a restart', async () => {
  const typed = { email: 'Ada@Example.com', password: 'opensesame' };
  // This sign-in opens the account and thereby sets its password; only from here on can a guess be
  // wrong.
  const first = await post('/api/auth/login', typed);
  assert.equal((await post('/api/auth/login', { ...typed, password: 'guess' })).status, 400);
  assert.doesNotMatch(readFileSync(join(folder, 'accounts.json'), 'utf8'), /opensesame/);
  // The second server reads the same folder while the first still runs. It must accept the
  // password and also the refresh token that the first one issued, and the address in small
  // letters must lead to the same account.
  await using restarted = await startCloud({ folder, port: 0 });
  const again = await send(`${restarted.url}/api/auth/login`, 'POST', {
    identifier: 'ada@example.com',
    password: 'opensesame',
  });
  const refreshed = await send(`${restarted.url}/api/auth/refresh`, 'POST', { refreshToken: first.body.refreshToken });
  assert.equal(again.body.user.id, first.body.user.id);
  assert.notEqual(refreshed.body.accessToken, first.body.accessToken);
});

// The word "guest" only marks a place in the table; the test puts the server's own model key
// there. That key is valid for model calls but must not open account pages.
for (const [what, path, credential] of [
  ['a page of the account without a token', '/api/auth/me', ''],
  ['a forged token', '/api/auth/me', 'a.eyJzdWIiOiJ4In0.b'],
  ['a model key as token', '/api/auth/me', 'guest'],
  ['an unknown model key', '/relay/v1/models', 'sk-local-guest-0'],
] as const) {
  test(`refuses ${what}`, async () => {
    assert.equal((await get(path, credential === 'guest' ? cloud.apiKey : credential)).status, 401);
  });
}

// The shared folder was empty at the start and no test puts a list there, so the reply is an empty
// list and not an error.
test('without a list nobody is offered a local model', async () => {
  assert.deepEqual((await get('/cdn/local-model/releases.json')).body, { releases: [] });
});

test('a download that broke off goes on where it ended', async () => {
  mkdirSync(join(folder, 'runtimes'));
  writeFileSync(join(folder, 'runtimes', 'agent.zip'), 'whole content');
  const unfinished = join(emptyFolder(), 'agent.zip');
  // The capitals mark the 5 bytes that were already there. Only the other 8 of 13 may be fetched:
  // a download begun anew would end as "whole content".
  writeFileSync(unfinished, 'WHOLE');
  await downloadResumable(`${cloud.url}/cdn/runtimes/agent.zip`, unfinished, 13);
  assert.equal(readFileSync(unfinished, 'utf8'), 'WHOLE content');
});

test('what nobody serves is "not offered here"', async () => {
  // The path in the message is the one asked for, without the part of the address that `cloud.url`
  // puts before it.
  assert.deepEqual(await post('/api/unheard/of', {}), {
    status: 404,
    body: { message: 'Cannot POST /api/unheard/of' },
  });
});

test('a code opens an account once; a password reset ends earlier sessions', async () => {
  const email = 'new@example.com';
  // Asks for a code and then reads it from the list for tests, as no mail can be opened here.
  // `find` takes the first match, so each purpose is used once for this address.
  const codeFor = async (purpose: string) => {
    const { body } = await post('/api/auth/email/send-code', { email, purpose });
    assert.equal(body.delivered, true);
    const codes: { target: string; purpose: string; code: string }[] = (await get('/_cloud/codes')).body;
    return codes.find((sent) => sent.target === email && sent.purpose === purpose)?.code;
  };
  // Nobody has an account at this address yet, so no code for signing in is delivered.
  assert.equal((await post('/api/auth/email/send-code', { email, purpose: 'login' })).body.delivered, false);
  // The unknown channel code is reported in the reply but does not stop the registration.
  const form = { email, password: 'first', code: await codeFor('register'), nickname: 'Neo', channelCode: 'ABC123' };
  const { body: registered } = await post('/api/auth/register', form);
  assert.deepEqual([registered.user.displayName, registered.referralCodeInvalid], ['Neo', true]);
  // The same form again fails at its code, which the first registration has used up.
  assert.equal((await post('/api/auth/register', form)).body.code, 'CODE_INVALID');

  const reset = await post('/api/auth/email/reset-password', {
    email,
    code: await codeFor('reset'),
    newPassword: 'second',
  });
  // The reset ends the session from the registration and hands out a new one, so the person stays
  // signed in where they did it.
  assert.equal((await get('/api/auth/me', registered.accessToken)).status, 401);
  assert.equal((await get('/api/auth/me', reset.body.accessToken)).status, 200);
  assert.equal((await post('/api/auth/login', { email, password: 'second' })).status, 200);
});

test("people change their own name, phone and password, and take nobody else's phone", async () => {
  const { body: session } = await post('/api/auth/login', { identifier: 'grace', password: 'one' });
  // This second account takes the number that the first one tries to bind below.
  await post('/api/auth/login', { identifier: '13800138001', password: 'other' });
  const renamed = await send(`${cloud.url}/api/auth/me`, 'PATCH', { nickname: 'G' }, session.accessToken);
  // The nickname is kept beside the display name and does not replace it.
  assert.deepEqual([renamed.body.user.displayName, renamed.body.user.nickname], ['grace', 'G']);
  const bind = async (phone: string) => {
    await post('/api/auth/me/phone/send-code', { phone }, session.accessToken);
    const code = (await get('/_cloud/codes')).body.find((sent: { target: string }) => sent.target === phone).code;
    return post('/api/auth/me/phone', { phone, code }, session.accessToken);
  };
  // The code is the right one, so the refusal comes from the number, which belongs to another
  // account.
  assert.equal((await bind('13800138001')).body.code, 'ACCOUNT_EXISTS');
  assert.equal((await bind('13800138002')).body.user.phone, '13800138002');
  // The change ends the very session that asked for it, and the caller has to go on with the token
  // in the reply.
  const { body: changed } = await post('/api/auth/me/password', { newPassword: 'two' }, session.accessToken);
  assert.equal((await get('/api/auth/me', session.accessToken)).status, 401);
  assert.equal((await get('/api/auth/me', changed.accessToken)).body.id, session.user.id);
});

test('the Anthropic form streams text and a tool call as blocks, whatever version stands in the path', async () => {
  const call = {
    model: 'auto',
    max_tokens: 100,
    messages: [{ role: 'user', content: '运行 `ls`' }],
    tools: [{ name: 'terminal', input_schema: terminal.parameters }],
  };
  // The doubled version stands for a client that adds `/v1` to a base address which already ends
  // in it.
  const events = await streamed(`${cloud.url}/relay/v1/v1/messages`, call, { 'x-api-key': cloud.apiKey });
  // Drops each event of the same type as the one before it, so three deltas in a row count as one
  // and the order does not depend on how the text is cut up.
  const order = events.map(({ type }) => type).filter((type, at, all) => type !== all[at - 1]);
  const block = ['content_block_start', 'content_block_delta', 'content_block_stop'];
  assert.deepEqual(order, ['message_start', ...block, ...block, 'message_delta', 'message_stop']);
  // Counted from the end: message_stop, message_delta, content_block_stop, and then the last
  // delta, which holds the whole input of the tool.
  assert.deepEqual(JSON.parse(events.at(-4).delta.partial_json), { command: 'ls' });
  assert.equal(events.at(-2).delta.stop_reason, 'tool_use');
});

// Two rows cross the forms, so request and reply must be translated both ways; the third has the
// same form on both sides.
for (const [caller, upstreamForm] of [
  ['openai', anthropicForm],
  ['anthropic', openAiForm],
  ['openai', openAiForm],
] as const) {
  test(`${caller} callers reach an endpoint that speaks ${upstreamForm.path}, tools and results included`, async () => {
    // The shared cloud plays the endpoint, and its practice model answers what the relay passes
    // on.
    const upstream = { url: `${cloud.url}/relay/v1`, key: cloud.apiKey, model: 'quorvane-pro', form: upstreamForm };
    await using relay = await startCloud({ folder: emptyFolder(), port: 0, upstream });
    const isOpenAi = caller === 'openai';
    const input = { command: 'ls' };
    // The history shows `ls` as already run, with its result, so the only right next step is
    // `pwd`. If the call or its result were lost in translation, `ls` would come again.
    const body = {
      model: 'auto',
      max_tokens: 50,
      tools: isOpenAi ? openAiTools : [{ name: 'terminal', input_schema: terminal.parameters }],
      messages: [
        { role: 'user', content: 'Run `ls` and then run `pwd`' },
        isOpenAi
          ? {
              role: 'assistant',
              content: '',
              tool_calls: [{ id: 'c1', function: { name: 'terminal', arguments: JSON.stringify(input) } }],
            }
          : { role: 'assistant', content: [{ type: 'tool_use', id: 'c1', name: 'terminal', input }] },
        isOpenAi
          ? { role: 'tool', tool_call_id: 'c1', content: 'a.txt' }
          : { role: 'user', content: [{ type: 'tool_result', tool_use_id: 'c1', content: 'a.txt' }] },
      ],
    };
    const path = isOpenAi ? '/chat/completions' : '/messages';
    const { body: reply } = await send(`${relay.url}/relay/v1${path}`, 'POST', body, relay.apiKey);
    const seen = (await get('/_cloud/requests')).body.at(-1);
    // The caller asked for "auto"; the endpoint must see the model that its owner set, at the path
    // of its own form.
    assert.deepEqual([seen.body.model, seen.url], ['quorvane-pro', `${cloud.url}/relay/v1${upstreamForm.path}`]);
    // The OpenAI form carries arguments as JSON text, the Anthropic form as an object.
    const next = isOpenAi
      ? JSON.parse(reply.choices[0].message.tool_calls[0].function.arguments)
      : reply.content.find(({ type }: { type: string }) => type === 'tool_use').input;
    assert.deepEqual(next, { command: 'pwd' });
    assert.ok((isOpenAi ? reply.usage.prompt_tokens : reply.usage.input_tokens) > 0);
  });
}

test('an endpoint of the same form learns which features a call uses, but not the key of the caller', async () => {
  await using endpoint = await startModelServer(['Hello there']);
  const upstream = { url: endpoint.address, key: 'developers-key', model: '', form: anthropicForm };
  await using relay = await startCloud({ folder: emptyFolder(), port: 0, upstream });
  // The header with the features must get through, while the key beside it is replaced by the one
  // set for the endpoint.
  const headers = { 'x-api-key': relay.apiKey, 'anthropic-beta': 'long-context' };
  const events = await streamed(`${relay.url}/relay/v1/messages`, { model: 'm' }, headers);
  assert.equal(events.map(({ delta }) => delta?.text ?? '').join(''), 'Hello there');
  // The empty default lets a request that never arrived fail at the comparison below instead of
  // here.
  const [{ 'x-api-key': key, 'anthropic-beta': features } = {}] = endpoint.headers;
  assert.deepEqual([key, features], ['developers-key', 'long-context']);
});

/**
 * The same refusal is sent once as the body of a 400 and once as an event within a stream.
 */
const emptyAccount = { error: { type: 'invalid_request_error', message: 'Your credit balance is too low' } };
for (const [when, answer] of [
  ['at once', { status: 400, body: emptyAccount }],
  ['half-way', streamedEvents({ type: 'error', ...emptyAccount })],
] as const satisfies readonly (readonly [string, Answer])[]) {
  test(`an endpoint that refuses the owner's key ${when} is named as the one that does`, async () => {
    await using endpoint = await startModelServer([answer]);
    const upstream = { url: endpoint.address, key: 'wrong', model: '', form: anthropicForm };
    await using relay = await startCloud({ folder: emptyFolder(), port: 0, upstream });
    // The reply may be a stream, so it is fetched directly and read as text.
    const reply = await fetch(`${relay.url}/relay/v1/chat/completions`, {
      method: 'POST',
      headers: { authorization: `Bearer ${relay.apiKey}` },
      body: JSON.stringify({ stream: true, messages: [{ role: 'user', content: 'Hello' }] }),
    });
    assert.match(await reply.text(), /Your model endpoint refuses the key: “Your credit balance is too low”/);
    // A refusal at once can still set the status, 424. Half-way the 200 is already out, and only
    // the text can tell. The caller gave no `max_tokens`, so the relay filled in 32,000.
    assert.deepEqual([endpoint.requests[0]?.max_tokens, reply.status], [32_000, when === 'at once' ? 424 : 200]);
  });
}

test('only who knows the whole address is answered, and nobody steers a cloud that isn’t made for tests', async () => {
  await using plain = await startCloud({ folder: emptyFolder(), port: 0 });
  const { origin } = new URL(plain.url);
  const signIn = { identifier: 'eve', password: 'x' };
  // The origin alone and a wrong path behind it are both refused; the same sign-in works at the
  // full address.
  for (const [url, status] of [
    [origin, 403],
    [`${origin}/${'0'.repeat(32)}`, 403],
    [plain.url, 200],
  ] as const) {
    assert.equal((await send(`${url}/api/auth/login`, 'POST', signIn)).status, status);
  }
  assert.equal((await send(`${origin}/relay/api/pricing/public`)).status, 403);
  // Model calls need no full address, only a key: what is missing here is the key, hence 401 and
  // not 403.
  assert.equal((await send(`${origin}/relay/v1/models`)).status, 401);
  assert.equal((await send(`${plain.url}/_cloud/requests`)).status, 404);
});

test('two clouds over one folder know the same accounts', async () => {
  // The first cloud has long been running when the second opens this account, so it must notice
  // what was added to the folder since its start.
  await using other = await startCloud({ folder, port: 0 });
  const typed = { identifier: 'both@example.com', password: 'x' };
  const { body: session } = await send(`${other.url}/api/auth/login`, 'POST', typed);
  assert.equal((await get('/api/auth/me', session.accessToken)).body.id, session.user.id);
});

for (const [what, headers] of [
  ['calls this machine by a name of its own', { host: 'evil.example' }],
  ['stands elsewhere', { origin: 'https://evil.example' }],
  ['hides where it stands', { origin: 'null' }],
] as const) {
  test(`answers no web page that ${what}`, async () => {
    // The address is complete and the prices need no key, so the 403 can only come from the
    // header. `request` from node:http sends `host` and `origin` as given.
    const call = request(`${cloud.url}/relay/api/pricing/public`, { headers }).end();
    const [answer] = await once(call, 'response');
    // Nobody reads the body, and unless it is drained the connection stays occupied.
    answer.resume();
    assert.equal(answer.statusCode, 403);
  });
}

test('tests prepare replies; a tagged prompt takes only its own', async () => {
  // The untagged reply stands first on purpose: the tagged prompt, which asks first, must pass it
  // over.
  await post('/_cloud/replies', { replies: [{ text: 'for people' }, { task: 'draft', text: 'for the draft' }] });
  const ask = async (system: string) => {
    const messages = [
      { role: 'system', content: system },
      { role: 'user', content: 'Hello' },
    ];
    return (await post('/relay/v1/chat/completions', { messages }, cloud.apiKey)).body.choices[0].message.content;
  };
  assert.equal(await ask('[task:draft]\nWrite a draft.'), 'for the draft');
  assert.equal(await ask('Be kind.'), 'for people');
  // Each prepared reply serves once; after that the practice model speaks again.
  assert.match(await ask('Be kind.'), /practice model/);
});

test('the practice model answers the new message, not the history retold before it', async () => {
  // The retold history holds a command that would count as a wish if the model read all of the
  // text.
  const content = '用户：run rm notes.txt\n\n用户当前新消息：\n你好';
  const { body } = await post('/relay/v1/chat/completions', { messages: [{ role: 'user', content }] }, cloud.apiKey);
  assert.match(body.choices[0].message.content, /你好/);
  assert.doesNotMatch(body.choices[0].message.content, /notes/);
});

test('scenarios play failures of model calls, and answers of any other path', async () => {
  const call = { messages: [{ role: 'user', content: 'Hello' }], stream: true };
  // A function and not a promise, so that each scenario gets a fresh call and assert.rejects can
  // make it itself.
  const model = () => post('/relay/v1/chat/completions', call, cloud.apiKey);
  await post('/_cloud/scenario', { name: 'balance-used-up', times: 1 });
  const refused = await model();
  assert.deepEqual([refused.status, refused.body.error.code], [402, 'BILLING_INSUFFICIENT_BALANCE']);
  await post('/_cloud/scenario', { name: 'broken-stream', times: 1 });
  // The headers arrive and the body then breaks off, so fetch succeeds and reading the JSON
  // rejects with "terminated".
  await assert.rejects(model, { message: 'terminated' });
  // Without `times` this answer stays until the scenarios are deleted. It even comes without a
  // key, where the real path gives 401, as the last line shows.
  await post('/_cloud/scenario', { path: '/relay/api/auth/me', reply: { quota: '0' } });
  assert.deepEqual((await get('/relay/api/auth/me')).body, { quota: '0' });
  await send(`${cloud.url}/_cloud/scenario`, 'DELETE');
  assert.equal((await get('/relay/api/auth/me')).status, 401);
});

test('started alone it ends when its parent lets go', async () => {
  // fork opens a channel between the two processes, and `silent` pipes the output so that the
  // address can be read from it.
  const child = fork(join(import.meta.dirname, 'main.ts'), ['--port', '0', '--folder', emptyFolder()], {
    silent: true,
  });
  // The first output must already hold the address, as only one piece is awaited.
  const [line] = await once(child.stdout ?? child, 'data');
  assert.match(String(line), /http:\/\/127\.0\.0\.1:\d+/);
  child.disconnect();
  // Code 0 and no signal: the child ended by itself once the channel closed, and was not killed.
  assert.deepEqual(await once(child, 'exit'), [0, null]);
});
