/*
 * Calls the resume and the cancel of a remote turn against a local HTTP server that notes down
 * each request. A test first puts its reply into `answer`, then makes its call and looks at what
 * came back, what was asked or what was logged. Server, lists and `answer` are shared, so the
 * tests count on running one after another.
 */
import assert from 'node:assert/strict';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { after, beforeEach, mock, test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { cancelRemoteTurn, openRemoteTurnResume, type RemoteTurn } from './remoteTurn.ts';

/**
 * One row for each request: path, parsed body, then the three headers. It is emptied before each
 * test, so a test sees its own requests alone.
 */
const requests: unknown[][] = [];
let answer: (response: ServerResponse) => void;
const server = createServer(async (request, response) => {
  const { authorization, 'x-quorvane-session': session, 'x-quorvane-protocol': protocol } = request.headers;
  requests.push([request.url, await json(request), authorization, session, protocol]);
  // The row is added before the reply goes out, so a caller that has its answer can already find
  // the request in the list.
  answer(response);
});
await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
after(() => {
  // A stream that was never ended would keep `close` from finishing.
  server.closeAllConnections();
  server.close();
});
beforeEach(() => {
  requests.length = 0;
});

/**
 * Not emptied between tests: the one that compares it expects a single entry, so a warning from an
 * earlier test would fail it too.
 */
const warnings: unknown[] = [];
const service = {
  getBaseUrl: () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
  getBearerToken: () => 'token',
  log: { ...silentLog, warn: (...entry: unknown[]) => warnings.push(entry) },
};

// In the second row nothing was read yet: -1 is raised to 0, and without a `turnId` the body names
// no turn, although a `runId` is known.
for (const [turn, seq, asked] of [
  [{ turnId: 't1', runId: 'r1' }, 7, { turn_id: 't1', after_seq: 7 }],
  [{ runId: 'r1' }, -1, { after_seq: 0 }],
] as const) {
  test(`takes a stream up again with ${JSON.stringify(asked)}, until it is given up`, async () => {
    // The line that starts with a colon is an SSE comment and yields no frame. The response stays
    // open, so the second read has to wait.
    answer = (response) => response.write(': alive\n\ndata: {"type":"token","stream_seq":8}\n\n');
    const stop = new AbortController();
    let activity = 0;
    const session = { sessionId: 's1', agentSessionId: 'a:1', service, onActivity: () => activity++ };
    const stream = openRemoteTurnResume(session, turn, stop.signal, { seq });
    const { value } = await stream.next();
    assert.deepEqual(value, { data: { type: 'token', stream_seq: 8 }, raw: '{"type":"token","stream_seq":8}' });
    assert.deepEqual(requests, [['/v1/chat/conversation/a%3A1/resume', asked, 'Bearer token', 's1', '1']]);
    assert.ok(activity > 0);
    // The read is under way before the abort, which must therefore reach a read that is already
    // waiting.
    const next = stream.next();
    stop.abort();
    await assert.rejects(next, { name: 'AbortError' });
  });
}

test('a turn that is given up is stopped once, and not at all when it has ended', async () => {
  answer = (response) => response.end('{"cancelled":true}');
  const turn: RemoteTurn = { turnId: 't1', runId: 'r1' };
  // The second call finds `cancelling` on the same object and waits for that promise, so one
  // request goes out.
  await Promise.all([cancelRemoteTurn(service, 's1', turn), cancelRemoteTurn(service, 's1', turn)]);
  await cancelRemoteTurn(service, 's1', { turnId: 't2', ended: true });
  assert.deepEqual(
    requests.map(([path, body]) => [path, body]),
    [['/v1/chat/conversation/s1/cancel', { turnId: 't1', runId: 'r1' }]],
  );
});

test('a refused stop is only logged', async () => {
  answer = (response) => response.writeHead(409).end('{"detail":"locked"}');
  await cancelRemoteTurn(service, 's1', {});
  const told = { sessionId: 's1', reason: 'busy', message: 'locked' };
  assert.deepEqual(warnings, [['worker-session', '[worker-session] 停止运行时这一轮失败', told]]);
});

test('a silent service holds nobody up', async () => {
  const asked = Promise.withResolvers<void>();
  answer = () => asked.resolve();
  // The clock is replaced before the call, so the 3000 ms limit is set on it. It moves on only
  // once the server has the request, which stays unanswered.
  mock.timers.enable({ apis: ['setTimeout'] });
  const cancelled = cancelRemoteTurn(service, 's1', {});
  await asked.promise;
  mock.timers.tick(3000);
  await cancelled;
  mock.timers.reset();
});
