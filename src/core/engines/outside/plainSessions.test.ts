/*
 * Runs the sessions of the Hermes and Claude Code engines from end to end, against small programs
 * and local servers made for each case. A test creates an engine, opens a session, sends messages
 * and then compares the events, the errors thrown and the state left behind. Tables hold the ways
 * in which a Hermes program or server can answer or fail, one test for each row. The rest checks
 * the stream of the model service, the conversation kept between turns, the health check and the
 * sentences people read.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { startModelServer, streamed } from '../../../../agent/testing/modelServer.ts';
import { silentLog } from '../../../base/log/log.ts';
import { ClaudeCodeEngine, HermesEngine } from './engines.ts';
import { pythonOf } from './hermesSession.ts';
import { humanizeClaudeFetchError } from './messagesStream.ts';
import { commandLine } from './testing/commandLine.ts';

/**
 * For the tests that start a program; those with a server run everywhere.
 */
const skip = process.platform === 'win32';

test('the Hermes program gets the turn on its command line, and what it prints is the reply', { skip }, async () => {
  const pythonPath = commandLine(`
    const { HERMES_API_KEY, PYTHONUTF8 } = process.env;
    console.log(JSON.stringify([...args, HERMES_API_KEY, PYTHONUTF8]));`);
  // Remote mode without an endpoint, on purpose: the turn must still go to the program.
  const engine = new HermesEngine({ pythonPath, serverMode: 'remote' }, silentLog);
  const session = engine.createSession({
    role: { id: 'r', systemPrompt: 'Be brief.' },
    brain: { model: 'm', apiKey: 'k' },
  });
  let reply = '';
  // Has to listen before the message is sent, because `complete` is emitted before sendMessage
  // resolves.
  session.on('complete', ({ finalMessage }) => {
    reply = finalMessage;
  });
  await session.sendMessage('你好');
  const turn = ['-m', 'hermes_agent', '--model', 'm', '--prompt', '你好', '--output-format', 'json'];
  // The last two values come from the environment: the key is handed over there and does not
  // appear among the arguments.
  assert.deepEqual(JSON.parse(reply), [...turn, '--system', 'Be brief.', 'k', '1']);
  assert.deepEqual([pythonOf({}, 'win32'), pythonOf({}, 'darwin')], ['python', 'python3']);
});

// `sent` is 'x' unless a row brings its own message, as the one with three million characters
// does.
for (const [what, body, code, message, sent = 'x'] of [
  ['ends with a code', 'process.exitCode = 2;', 'PROCESS_EXIT', 'hermes-agent 退出码: 2'],
  ['is killed', `process.kill(process.pid, 'SIGKILL');`, 'PROCESS_EXIT', 'hermes-agent 被信号终止: SIGKILL'],
  ['complains at length', `console.error('x'.repeat(1000)); process.exitCode = 1;`, 'PROCESS_EXIT', 'x'.repeat(1000)],
  ['only complains, and ends well', `console.error('No model');`, 'PROCESS_EXIT', 'No model'],
  ['is not there', undefined, 'SPAWN_ERROR', /^无法启动 hermes-agent: /],
  ['gets more than a command line holds', '', 'SPAWN_ERROR', /^这段对话太长/, 'x'.repeat(3_000_000)],
] as const) {
  test(`a Hermes program that ${what} fails the turn`, { skip }, async () => {
    // No body means a path where nothing is. An empty body is a program that would end well, so in
    // the last row the failure can come just from the length of the message.
    const pythonPath = body === undefined ? '/nowhere/python' : commandLine(body);
    const session = new HermesEngine({ pythonPath }, silentLog).createSession({});
    const shown: string[] = [];
    // Notes the length because the event cuts its message to 300 characters, while the error
    // thrown keeps all 1000 of the long complaint.
    session.on('error', (error) => shown.push(`${error.code} ${error.recoverable} ${error.message.length <= 300}`));
    await assert.rejects(session.sendMessage(sent), { code, message });
    // One event for each failure. An exit is recoverable and a failed start is not, and the
    // session is left in 'error', from which a next message is allowed.
    assert.deepEqual([shown, session.getState()], [[`${code} ${code === 'PROCESS_EXIT'} true`], 'error']);
  });
}

for (const [what, answer, expected] of [
  ['sends text as it comes', 'Hello', 'Hello'],
  ['sends a record', { output: 'Hello' }, 'Hello'],
  ['has only a complaint', { error: 'No credits' }, 'No credits'],
  ['breaks off', undefined, '连接模型服务失败，请检查网络连接或代理设置后重试'],
] as const) {
  test(`a Hermes server that ${what} is understood`, async (t) => {
    const server = createServer((_, response) => {
      // Destroyed only after the first piece is written, so the connection breaks in the middle of
      // a reply that has begun.
      if (answer === undefined) response.write('Hel', () => response.destroy());
      else if (typeof answer === 'string') response.end(answer);
      else response.setHeader('content-type', 'application/json').end(JSON.stringify(answer));
    }).listen(0, '127.0.0.1');
    t.after(() => server.close());
    await once(server, 'listening');
    const endpoint = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const session = new HermesEngine({ serverMode: 'remote', endpoint }, silentLog).createSession({});
    // Takes the final message or the error's, whichever comes. For the server that breaks off it
    // must be the error, though 'Hel' was already said.
    let end = '';
    session.on('complete', ({ finalMessage }) => {
      end = finalMessage;
    });
    await session.sendMessage('x').catch((error) => {
      end = error.message;
    });
    assert.equal(end, expected);
  });
}

test('a reply is whole when the model has said so, even when the connection stays open', async (t) => {
  // The response is never ended, so sendMessage can resolve only by way of message_stop; no
  // assertion is needed.
  const server = createServer((_, response) => response.write('data: {"type":"message_stop"}\n\n'));
  t.after(() => server.close());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const brain = { provider: 'anthropic', model: 'm', apiKey: 'k', baseUrl };
  await new ClaudeCodeEngine(() => brain, silentLog).createSession({ brain }).sendMessage('x');
});

test('a session with the model itself keeps the conversation', async () => {
  // The answers are used up in order, one for each request: a reply, an error inside the stream, a
  // refusal by status, and a reply again.
  await using models = await startModelServer([
    'Two words',
    streamed({ type: 'error', error: {} }),
    { status: 401, body: { error: { message: 'invalid x-api-key' } } },
    'Three',
  ]);
  const brain = { provider: 'anthropic', model: 'm', apiKey: 'k', baseUrl: models.address };
  const session = new ClaudeCodeEngine(() => brain, silentLog).createSession({ brain });
  assert.equal(session.isProcessAlive(), false);
  await session.sendMessage('one');
  assert.equal(session.isProcessAlive(), true);
  // The error in the stream is empty, so the general sentence has to appear.
  await assert.rejects(session.sendMessage('two'), { message: 'Claude 流式响应返回错误' });
  await assert.rejects(session.sendMessage('two'), { code: 'MODEL_REFUSED', message: /Key|密钥/ });
  await session.sendMessage('three');
  // Both failed attempts at 'two' are gone from the conversation, so the roles still alternate.
  assert.deepEqual(models.requests.at(-1)?.messages, [
    { role: 'user', content: 'one' },
    { role: 'assistant', content: 'Two words' },
    { role: 'user', content: 'three' },
  ]);
  // Four messages were sent, and the count includes the two that failed.
  assert.deepEqual(session.getContextInfo(), { messageCount: 4, usedTokens: 10, persistentContext: false });
});

test('an engine that the chosen model is no use for says so', async () => {
  const healthWith = (provider: string) =>
    new ClaudeCodeEngine(() => ({ provider, apiKey: 'k' }), silentLog).healthCheck();
  // Promise.all keeps the order of the providers, whichever check ends first.
  const [fitting, other] = await Promise.all(['anthropic', 'deepseek'].map(healthWith));
  // An unfit model makes healthCheck answer 'not healthy' with a sentence; it does not reject.
  assert.deepEqual([fitting?.healthy, other?.healthy], [true, false]);
  assert.match(other?.message ?? '', /只能用 Anthropic/);
});

test('people never read the failure of a request itself', () => {
  assert.match(humanizeClaudeFetchError(new TypeError('fetch failed')), /网络连接或代理/);
  // The word 'boom' must not show up: an error that is not about the network gets the general
  // advice.
  assert.equal(humanizeClaudeFetchError(new Error('boom')), '连接模型服务失败，请稍后重试');
});
