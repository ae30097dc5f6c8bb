/*
 * Sends the conversation controls through the real client to an HTTP server on the loopback
 * interface, so paths, bodies and status codes are checked as they travel. Tables of cases drive
 * most tests: one set for requests and how replies are read, one for how failures are classified.
 * The tests share one `service` object, which holds the next answer and the requests received.
 * `ask` resets both before it calls a control, so calls must not overlap.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text as textOf } from 'node:stream/consumers';
import { after, test } from 'node:test';
import type { TokenUse } from '../../../bridge/requests/usage.ts';
import {
  type ControlEndpoint,
  type ControlResult,
  cancelSessionTurn,
  compactSession,
  controlSessionSubagent,
  deleteSessionMessage,
  forkSession,
  getSessionGoal,
  replaceSessionHistory,
  respondSessionClarify,
  respondSessionElicitation,
  rollbackSession,
  steerSession,
} from './controls.ts';

/** Answers every request the same and keeps what it was asked. */
const service = { answer: { status: 200, body: {} as unknown }, requests: [] as unknown[][] };
const server = createServer(async (request, response) => {
  const body = await textOf(request);
  // A GET has no body, and parsing an empty string would throw, so its entry has two items where a
  // POST has three.
  service.requests.push([request.method, request.url, ...(body ? [JSON.parse(body)] : [])]);
  response.writeHead(service.answer.status, { 'content-type': 'application/json' });
  response.end(JSON.stringify(service.answer.body));
});
// Port 0 lets the system pick a free one. It is known only once the server listens, and `endpoint`
// reads it from there.
await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
// A server left open would keep the test process from ending.
after(() => server.close());

const endpoint = (status = 'ready'): ControlEndpoint => ({
  yelvoApiProc: {
    getStatus: () => status,
    getBaseUrl: () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    getBearerToken: () => 'token',
  },
});

async function ask<Reply>(
  body: unknown,
  control: (endpoint: ControlEndpoint) => Promise<ControlResult<Reply>>,
  status = 200,
) {
  service.answer = { status, body };
  service.requests = [];
  return { result: await control(endpoint()), requests: service.requests };
}

// Each row holds the path, the call, the body sent, the raw reply and the data read from it.
// Replies are read strictly: `accepted: 1` is not `true` and becomes false, and the unknown mode
// "queued" becomes "no_active_turn". Zero and empty text are real values, so `userTurn: 0` and
// `expectText: ''` are still sent, while a blank `focus` is left out. An empty answer to a
// clarification accepts; a missing one cancels.
for (const [path, control, sent, reply, data] of [
  [
    '/steer',
    (to) => steerSession(to, 's', 'x'.repeat(9000)),
    { text: 'x'.repeat(8000) },
    { accepted: 1, mode: 'queued' },
    { accepted: false, mode: 'no_active_turn' },
  ],
  ['/cancel', (to) => cancelSessionTurn(to, 's', 't1'), { turnId: 't1' }, { cancelled: true }, { cancelled: true }],
  [
    '/rollback',
    (to) => rollbackSession(to, 's', 2),
    { turns: 2 },
    { ok: true, removed_messages: 4, restored_prompt: '' },
    { ok: true, removedMessages: 4, restoredPrompt: '' },
  ],
  [
    '/fork',
    (to) => forkSession(to, 's', 3, 'new'),
    { before_user_turn: 3, new_session_id: 'new' },
    { ok: true, inherited_turns: 2 },
    { ok: true, inheritedTurns: 2 },
  ],
  [
    '/compact',
    (to) => compactSession({ ...to, tokenTracker: undefined }, 's', { model: ' m ', focus: ' ' }),
    { when_busy: 'stop_first', model: 'm' },
    { ok: false, reason: 'busy', deferred: true, stopped_turn: 'no' },
    { ok: false, reason: 'busy', deferred: true },
  ],
  [
    '/messages/delete',
    (to) => deleteSessionMessage(to, 's', { userTurn: 0, part: 'assistant', expectText: '' }),
    { user_turn: 0, part: 'assistant', expect_text: '' },
    { ok: true },
    { ok: true },
  ],
  [
    '/elicitation',
    (to) => respondSessionElicitation(to, 's', { requestId: 'r', action: 'decline', content: { a: 1 } }),
    { request_id: 'r', action: 'decline' },
    [],
    { ok: false },
  ],
  [
    '/clarify',
    (to) => respondSessionClarify(to, 's', { requestId: 'r' }),
    { request_id: 'r', action: 'cancel' },
    { ok: true },
    { ok: true },
  ],
  [
    '/clarify',
    (to) => respondSessionClarify(to, 's', { requestId: 'r', answer: '' }),
    { request_id: 'r', action: 'accept', answer: '' },
    { ok: true },
    { ok: true },
  ],
  [
    '/subagents/control',
    (to) => controlSessionSubagent(to, 's', { action: 'list', message: 'x' }),
    { action: 'list' },
    { ok: true, subagents: [{ id: 'a' }] },
    { ok: true, subagents: [{ id: 'a' }] },
  ],
  [
    '/history',
    (to) => replaceSessionHistory(to, 's', [{ role: 'user', content: 'Hi' }]),
    { messages: [{ role: 'user', content: 'Hi' }] },
    { ok: true },
    { ok: true },
  ],
] satisfies [string, (to: ControlEndpoint) => Promise<ControlResult<object>>, object, unknown, object][]) {
  test(`asks ${path} with ${JSON.stringify(sent).slice(0, 60)}`, async () => {
    const { result, requests } = await ask<object>(reply, control);
    assert.deepEqual(requests, [['POST', `/v1/chat/conversation/s${path}`, sent]]);
    // The outer `ok` says only that a readable reply came; the service's own refusal stays in
    // `data`, as in the compact row. The strict comparison also fails on a key that is present but
    // undefined.
    assert.deepEqual(result, { ok: true, data });
  });
}

// The use is recorded while the reply is read, whatever its `ok` says.
test('a summary of the older turns is paid, also when nothing came of it', async () => {
  const paid: unknown[] = [];
  const tokenTracker = {
    record: ({ model, tokensIn, tokensOut, sessionId }: TokenUse) => paid.push([sessionId, model, tokensIn, tokensOut]),
  };
  const spent = [{ model: 'm', input_tokens: 10, cache_write_tokens: 2, output_tokens: 5 }];
  const reply = { ok: false, reason: 'nothing_to_compact', spent };
  await ask(reply, (to) => compactSession({ ...to, tokenTracker }, 's'));
  // 10 input tokens and 2 written to the cache count as 12 tokens in.
  assert.deepEqual(paid, [['s', 'm', 12, 5]]);
});

test('reads the goal as the runtime holds it', async () => {
  const { result, requests } = await ask({ goal: { turns_used: 1 } }, (to) => getSessionGoal(to, 'wfrun_1:a'));
  // The colon is allowed in a session id but is escaped in the path. Without a body the request
  // goes out as a GET.
  assert.deepEqual(requests, [['GET', '/v1/chat/conversation/wfrun_1%3Aa/goal']]);
  assert.deepEqual(result, { ok: true, data: { goal: { turns_used: 1 } } });
});

// A 404 has two meanings: the bare "Not Found" is an unknown route, any other detail a missing
// session. Blank details are trimmed away, so the fallback sentence appears.
for (const [status, detail, reason, message] of [
  [404, 'Not Found', 'unsupported', undefined],
  [405, 'x', 'unsupported', undefined],
  [404, 'session not found', 'not-found', 'session not found'],
  [404, '  ', 'not-found', '运行时里找不到这个会话'],
  [409, 'There is No Active Goal', 'error', '还没有进行中的目标，先设定一个目标再添加子目标'],
  [409, 'turn running', 'busy', 'turn running'],
  [423, ' ', 'busy', '会话正在进行中，请稍后再试'],
  [400, 'bad turns', 'error', 'bad turns'],
] as const) {
  test(`an answer ${status} "${detail}" means "${reason}"`, async () => {
    const { result, requests } = await ask({ detail }, (to) => rollbackSession(to, 's', 1), status);
    assert.ok(!result.ok);
    // For rows without a message this yields undefined on both sides, so the wording is not
    // compared.
    assert.deepEqual([result.reason, result.status, message && result.message], [reason, status, message]);
    // Changes are sent once even when they fail, since a repeated rollback could take back further
    // turns.
    assert.equal(requests.length, 1);
  });
}

// A JSON string parses well but is no object. The failure carries no status, because the HTTP
// answer itself was a 200.
test('an answer that is no record is an error', async () => {
  const { result } = await ask('ok', (to) => rollbackSession(to, 's', 1));
  assert.deepEqual(result, { ok: false, reason: 'error', message: '运行时返回了无法识别的结果' });
});

test('nothing is sent for an invalid session or to a service that is not ready', async () => {
  service.requests = [];
  // ".." passes the character pattern and needs its own check, as it would change the path; 257
  // characters is one over the limit.
  for (const id of ['', '..', 'a/b', 'x'.repeat(257)]) {
    const results = [await steerSession(endpoint(), id, 'x'), await forkSession(endpoint(), 's', 1, id)];
    assert.deepEqual(
      results.map((result) => !result.ok && result.message),
      ['会话 id 不合法', '会话 id 不合法'],
    );
  }
  // Throws from `getStatus`, which must come back as a result and not as an exception.
  const stopped = () => assert.fail('The service was stopped');
  const broken = { getStatus: stopped, getBaseUrl: stopped, getBearerToken: stopped };
  for (const to of [endpoint('crashed'), { yelvoApiProc: null }, {}, { yelvoApiProc: broken }]) {
    const result = await steerSession(to, 's', 'x');
    assert.equal(!result.ok && result.reason, 'unavailable');
  }
  assert.deepEqual(service.requests, []);
});

test('a service that is gone is unavailable', async () => {
  // Nothing is expected to listen on port 1, so the connection fails after the client was built.
  // Status 0 marks that case; a service that is not ready gives no status at all.
  const gone = { getStatus: () => 'ready', getBaseUrl: () => 'http://127.0.0.1:1', getBearerToken: () => '' };
  const result = await steerSession({ yelvoApiProc: gone }, 's', 'x');
  assert.deepEqual(result, {
    ok: false,
    reason: 'unavailable',
    message: '运行时服务暂时连不上，请稍后再试',
    status: 0,
  });
});
