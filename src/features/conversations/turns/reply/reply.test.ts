/*
 * Runs collectReply against a session that plays scripts, and checks the resolved reply as well as
 * what the listeners heard on the way. Scripts emit the session's events by hand: streamed text,
 * tool calls, retries, the end or an error. The cases cover how a final text is matched with the
 * stream, how call records change, and when a refused request is sent again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../../../base/log/log.ts';
import type { EngineSession } from '../../../../core/engines/session.ts';
import type { RuntimeEvent } from '../../../../core/engines/sessionEvents.ts';
import { OutputCaps } from '../../settings/outputCap.ts';
import type { ToolCallRecord } from '../../transcripts/utterance.ts';
import { type Script, ScriptedSession } from '../testing/scriptedSession.ts';
import type { ReplyOutcome } from './recorder.ts';
import { collectReply } from './reply.ts';

const scripted = (...scripts: Script[]) => new ScriptedSession(scripts);

/**
 * Records what the checks need and ignores the other listeners. The promise is handed out
 * unawaited, so that a test can also expect it to reject.
 */
function collect(session: EngineSession, canResend = () => true) {
  const heard = {
    deltas: [] as string[],
    calls: [] as (readonly ToolCallRecord[])[],
    events: [] as RuntimeEvent[],
    progress: [] as unknown[],
    outcome: undefined as ReplyOutcome | undefined,
  };
  const reply = collectReply({ outputCaps: new OutputCaps(), log: silentLog }, session, 'Hello', {
    onDelta: (text) => heard.deltas.push(text),
    onToolUpdate: (calls) => heard.calls.push(calls),
    onPermissionRequest: () => {},
    onProgress: (...progress) => heard.progress.push(progress),
    onWarning: () => {},
    onRuntimeEvent: (event) => heard.events.push(event),
    onSubagent: () => {},
    onOutcome: (outcome) => {
      heard.outcome = outcome;
    },
    onToolStarted: () => {},
    onToolExecuted: () => {},
    canResend,
    onResend: () => {},
  });
  return { reply, heard };
}

// A final text wins over the stream unless it is blank. The first case shows nothing more, because
// both sides are compared without trailing blanks, yet the reply keeps its own ' \n'. 'Bye' is set
// off by an empty line, since text stands before it.
for (const [what, final, reply, shown] of [
  ['that the stream has shown already', 'world \n', 'world \n', ['Hello ', 'world']],
  ['that differs from the stream', 'Bye', 'Bye', ['Hello ', 'world', '\n\nBye']],
  ['that is blank', ' ', 'Hello world', ['Hello ', 'world']],
] as const) {
  test(`the reply with a final text ${what}`, async () => {
    const session = scripted((agent) => {
      agent.say('Hello ');
      // Belongs to a turn that the agent began by itself, so it must reach neither the reply nor
      // the deltas.
      agent.emit('token', { text: 'elsewhere', autonomous: true });
      agent.say('world');
      agent.end(final);
      // The collection has unsubscribed by now, so this must not show up as a delta.
      agent.say('too late');
    });
    const { reply: collected, heard } = collect(session);
    assert.equal(await collected, reply);
    assert.deepEqual(heard.deltas, shown);
  });
}

test('a call that changed is a new record, the others stay', async () => {
  const session = scripted((agent) => {
    agent.emit('toolUse', { toolUseId: 'a', toolName: 'read_file', toolInput: {} });
    agent.emit('toolUse', { toolUseId: 'b', toolName: 'terminal', toolInput: {} });
    // The same id again, now with its input: the record is replaced and the list stays at two.
    agent.emit('toolUse', { toolUseId: 'b', toolName: 'terminal', toolInput: { command: 'ls' } });
    agent.emit('toolResult', { toolUseId: 'b', output: 'x', isError: false });
    // No call with this id was announced. The result still gets a record, under the tool name
    // 'unknown'.
    agent.emit('toolResult', { toolUseId: 'lost', output: 'y', isError: true });
    // Only the first two colons separate, so the tool's text may contain one itself.
    agent.emit('stateChange', { state: 'thinking', detail: 'working:12:run: all' });
    agent.end('Done');
  });
  const { reply, heard } = collect(session);
  await reply;
  const last = heard.calls.at(-1) ?? [];
  assert.deepEqual(
    last.map(({ toolName, status, output }) => [toolName, status, output]),
    [
      ['read_file', 'pending', undefined],
      ['terminal', 'success', 'x'],
      ['unknown', 'error', 'y'],
    ],
  );
  // Identity counts here, not equal content: 'a' is the same object in the first and the last
  // update, while 'b' became a new one when its input came.
  assert.equal(last[0], heard.calls[0]?.[0]);
  assert.notEqual(heard.calls[1]?.[1], heard.calls[2]?.[1]);
  assert.deepEqual(heard.progress, [[12, 'run: all']]);
});

test('a call that writes a file keeps what it was to change', async () => {
  const toolInput = { path: 'a.txt', content: 'new' };
  const fileChanges = [{ path: '/w/a.txt', diff: '-old\n+new' }];
  const session = scripted((agent) => {
    for (const toolUseId of ['a', 'b']) {
      agent.emit('toolUse', {
        toolUseId,
        toolName: 'write_file',
        toolInput: { ...toolInput, path: `${toolUseId}.txt` },
      });
    }
    // The request does not carry the id of a call. Of the two calls only 'a' has this very input,
    // so only 'a' may get the changes, and it must keep them when its result arrives.
    const request = { requestId: 'r', toolName: 'write_file', toolInput, description: '', riskLevel: 'low' };
    agent.emit('permissionRequest', { ...request, fileChanges });
    agent.emit('toolResult', { toolUseId: 'a', output: 'Wrote it.', isError: false });
    agent.end('Done');
  });
  const { reply, heard } = collect(session);
  await reply;
  assert.deepEqual(
    heard.calls.at(-1)?.map((call) => call.fileChanges),
    [fileChanges, undefined],
  );
});

test('an attempt that the engine starts over leaves nothing in the reply', async () => {
  const session = scripted((agent) => {
    agent.say('First. ');
    agent.emit('toolUse', { toolUseId: 'a', toolName: 'read_file', toolInput: {} });
    agent.say('Void');
    const retry = { kind: 'retry-status', attempt: 1, maxAttempts: 3, waitSeconds: 0 } as const;
    // The call fixed the start of the attempt at 7, the length of 'First. ', so 'Void' is cut off
    // again. The later rate_limit retry takes nothing back, and 'second' stays.
    agent.emit('runtimeEvent', { ...retry, reasonKind: 'invalid_tool_args' });
    agent.say('second');
    agent.emit('runtimeEvent', { ...retry, reasonKind: 'rate_limit' });
    agent.end();
  });
  assert.equal(await collect(session).reply, 'First. second');
});

const refused = '大模型服务返回了无法自动恢复的错误：thinking.budget_tokens must be less than max_tokens';
/**
 * The refusal comes as the final text of a normal end, not as an error event.
 */
const refuse = (agent: ScriptedSession) => agent.end(refused);

test('a refused request goes out again, three times at most', async () => {
  const answered = scripted(refuse, (agent) => agent.end('Hi'));
  assert.equal(await collect(answered).reply, 'Hi');
  assert.deepEqual(answered.sent, ['Hello', 'Hello']);

  const hopeless = scripted(refuse, refuse, refuse, refuse, refuse);
  const { reply, heard } = collect(hopeless);
  assert.notEqual(await reply, refused);
  // The first message and three repeats; the fifth script is never reached. The refusal of the
  // last one becomes a failure with a message for people.
  assert.equal(hopeless.sent.length, 4);
  assert.equal(heard.outcome?.failure?.channelReply, 'rejected');
});

test('a turn that is stopped while a refused request waits is not sent again', async () => {
  const session = scripted(refuse);
  let asked = 0;
  // The first question comes when the refusal arrives and is answered with yes, the second right
  // before sending and is answered with no.
  await assert.rejects(collect(session, () => ++asked === 1).reply, { code: 'TURN_CANCELLED' });
  assert.equal(session.sent.length, 1);
});

test("the agent's error ends the collection with its code", async () => {
  const session = scripted((agent) => {
    agent.fail('history_restore_required');
  });
  await assert.rejects(collect(session).reply, { code: 'history_restore_required' });
});
