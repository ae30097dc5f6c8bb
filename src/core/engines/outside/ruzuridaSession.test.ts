import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startModelServer } from '../../../../agent/testing/modelServer.ts';
import { silentLog } from '../../../base/log/log.ts';
import type { EngineSession } from '../session.ts';
import { RUZURIDA_EXCLUDED_EXEC_PATH, RuzuRidaAdapter } from './engines.ts';
import { commandLine } from './testing/commandLine.ts';
import { runTurnProgram } from './turnProcess.ts';

const skip = process.platform === 'win32';
const brain = { provider: 'anthropic', model: 'm-1', apiKey: 'key-1' };

const adapterFor = (executablePath: string, answersQuestions = true) =>
  new RuzuRidaAdapter({
    executablePath: () => executablePath,
    scriptRuntime: async () => process.execPath,
    answersQuestions,
    lingerMs: 500,
    usualBrain: () => brain,
    log: silentLog,
  });

/** What a listener hears of a session, in order. */
function heardOf(session: EngineSession): string[] {
  const heard: string[] = [];
  session.on('token', ({ text }) => heard.push(`token ${text}`));
  session.on('toolUse', ({ toolName }) => heard.push(`tool ${toolName}`));
  session.on('warning', ({ code }) => heard.push(`warning ${code}`));
  session.on('error', ({ code }) => heard.push(`error ${code}`));
  session.on('complete', ({ finalMessage }) => heard.push(`complete ${finalMessage}`));
  return heard;
}

for (const [what, body, expected, direct] of [
  ['a clean end', `text('Hel'); text('lo'); say({ type: 'result' });`, ['token Hel', 'token lo', 'complete Hello']],
  [
    'a result, and stays',
    `text('Hello'); say({ type: 'result' }); setInterval(() => {}, 1000);`,
    ['token Hello', 'complete Hello'],
  ],
  ['a reply that only the result has', `say({ type: 'result', result: 'Hello' });`, ['token Hello', 'complete Hello']],
  [
    'an error behind a text, and a good end',
    `text('Hello'); say({ type: 'result', is_error: true, result: 'overloaded' });`,
    ['token Hello', 'complete Hello'],
  ],
  [
    'an error without a text, and a good end',
    `say({ type: 'result', is_error: true, result: 'overloaded' });`,
    ['error CLI_STREAM_ERROR'],
  ],
  [
    'an invalid key',
    `say({ type: 'error', message: 'invalid api key' }); process.exitCode = 1;`,
    ['error CLI_STREAM_ERROR'],
  ],
  ['a crash', `process.kill(process.pid, 'SIGKILL');`, ['error PROCESS_SIGNALLED']],
  ['an end with a complaint', `console.error('No such option'); process.exitCode = 2;`, ['error PROCESS_EXIT']],
  [
    'an end without a word but those of a debugger',
    `console.error('Debugger attached.'); process.exitCode = 1;`,
    ['warning CLI_SILENT_EXIT_FALLBACK_HTTP', 'token Straight', 'complete Straight'],
    true,
  ],
  [
    'a broken sandbox',
    `console.error('\\u001b[31m[SandBox]  request   BLOCKED'); process.exitCode = 1;`,
    ['warning CLI_SANDBOX_BRIDGE_FALLBACK_HTTP', 'token Straight', 'complete Straight'],
    true,
  ],
] as const) {
  test(`the program of a turn comes to ${what}`, { skip }, async () => {
    await using models = await startModelServer(['Straight', 'Straight']);
    const session = adapterFor(commandLine(`await next(); ${body} process.stdin.destroy();`)).createSession({
      brain: { ...brain, baseUrl: models.address },
    });
    const heard = heardOf(session);
    const sent = session.sendMessage('Say it');
    if (expected.at(-1)?.startsWith('error')) await assert.rejects(sent);
    else await sent;
    assert.deepEqual(heard, expected);
    if (!direct) return;
    // From then on the session does without the program.
    await session.sendMessage('Again');
    assert.equal(heard.filter((entry) => entry.startsWith('warning')).length, 1);
    assert.equal(models.requests.length, 2);
  });
}

test('its questions about tools are answered, and its input ends with the result', { skip }, async () => {
  const program = commandLine(`
    const { message } = JSON.parse(await next());
    say({ type: 'control_request', request_id: 'q1', request: { tool_name: 'Bash', input: { command: 'ls' } } });
    const { response } = JSON.parse(await next());
    text(JSON.stringify([message.content, response.response]));
    const usage = { input_tokens: 3, cache_read_input_tokens: 20, cache_creation_input_tokens: 5, output_tokens: 4 };
    say({ type: 'result', duration_ms: 7, usage });
    if ((await next()) === undefined) text('!');`);
  const session = adapterFor(program).createSession({ brain });
  const answers: boolean[] = [];
  session.on('permissionRequest', ({ requestId, toolName }) => {
    assert.equal(`${toolName} ${session.getState()}`, 'Bash waiting_for_permission');
    for (const id of [requestId, requestId]) answers.push(session.respondToPermission(id, true));
  });
  const heard = heardOf(session);
  await session.sendMessage('List');
  const decision = { behavior: 'allow', updatedInput: { command: 'ls' } };
  assert.equal(heard.at(-1), `complete ${JSON.stringify(['List', decision])}!`);
  assert.deepEqual(answers, [true, false]);
  const counts = { tokensIn: 28, cacheReadTokens: 20, tokensOut: 4 };
  assert.deepEqual(session.getCompletionStats(), { ...counts, durationMs: 7, toolsUsed: [] });
});

test('a stopped turn that still speaks leaves the next one alone', { skip }, async () => {
  const program = commandLine(`
    const message = await next();
    if (message !== 'one') { text(message); say({ type: 'result' }); return; }
    process.on('SIGTERM', () => { text('late'); setTimeout(() => process.exit(1), 300); });
    text('begun');
    setInterval(() => {}, 1000);`);
  const session = adapterFor(program, false).createSession({ brain });
  const heard = heardOf(session);
  const first = session.sendMessage('one');
  await new Promise((resolve) => session.on('token', resolve));
  await assert.rejects(session.sendMessage('too early'), { code: 'TURN_RUNNING' });
  session.cancel();
  assert.equal(session.getState(), 'idle');
  await Promise.all([assert.rejects(first, { code: 'TURN_STOPPED' }), session.sendMessage('two')]);
  assert.deepEqual(heard, ['token begun', 'token two', 'complete two']);
});

test('the end of a stopped turn leaves the questions of the next one open', { skip }, async () => {
  const program = commandLine(`
    const { message } = JSON.parse(await next());
    if (message.content === 'one') {
      process.on('SIGTERM', () => setTimeout(() => process.exit(1), 300));
      text('begun');
      setInterval(() => {}, 1000);
      return;
    }
    say({ type: 'control_request', request_id: 'q1', request: { tool_name: 'Bash', input: {} } });
    text(JSON.parse(await next()).response.response.behavior);
    say({ type: 'result' });`);
  const session = adapterFor(program).createSession({ brain });
  const first = assert.rejects(session.sendMessage('one'), { code: 'TURN_STOPPED' });
  await new Promise((resolve) => session.on('token', resolve));
  session.cancel();
  const heard = heardOf(session);
  session.on('permissionRequest', async ({ requestId }) => {
    await first;
    session.respondToPermission(requestId, true);
  });
  await session.sendMessage('two');
  assert.deepEqual(heard, ['token allow', 'complete allow']);
});

test('a program that says nothing for too long is ended', { skip }, async () => {
  const silent = runTurnProgram({
    command: commandLine('setInterval(() => {}, 1000);'),
    args: [],
    signal: new AbortController().signal,
    silenceMs: 500,
    onOutput: () => {},
  });
  await assert.rejects(silent, { code: 'TURN_SILENT' });
});

test('without a program every turn goes to the model, and a model of others is refused in one sentence', async () => {
  await using models = await startModelServer(['Straight', { breakAfter: 'Half' }]);
  const adapter = adapterFor(RUZURIDA_EXCLUDED_EXEC_PATH);
  const options = { sessionId: 's', role: { id: 'r', systemPrompt: 'Be brief.' } };
  const session = adapter.createSession({ ...options, brain: { ...brain, baseUrl: models.address } });
  const heard = heardOf(session);
  await session.sendMessage('Say it');
  await assert.rejects(session.sendMessage('And again'), { code: 'MODEL_UNREACHABLE' });
  assert.deepEqual(heard, ['token Straight', 'complete Straight', 'token Half', 'error MODEL_UNREACHABLE']);
  assert.equal(models.requests[0]?.system, 'Be brief.');
  assert.throws(() => adapter.createSession(options), { code: 'SESSION_EXISTS' });
  const other = adapter.createSession({ brain: { provider: 'deepseek', model: 'd', apiKey: 'k' } });
  await assert.rejects(other.sendMessage('Say it'), { code: 'MODEL_UNSUITABLE' });
});
