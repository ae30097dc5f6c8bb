/*
 * Runs `QuorvaneAgentSession` against real child processes that play the agent from a script, in
 * which `answers` maps a message text or a frame type to the frames sent back. The tests look at
 * how each turn ends and with which code, and through `observed` also at what reached the agent
 * and how often it was started. The launch hooks belong to the whole module and not to a session,
 * so a test that sets one clears it again when it is done.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { setImmediate as nextTick } from 'node:timers/promises';
import { CODES } from '../../../../agent/contract.ts';
import { classifyEngineStartFailure } from '../../../base/errors/engineStart.ts';
import { setEngineLaunchFaultInjector, setEngineStartFailureListener } from '../launch/startHooks.ts';
import type { EngineProcessOptions } from '../session.ts';
import { QuorvaneAgentSession } from './childSession.ts';
import type { AgentProgram } from './sessionAgent.ts';
import { fakeAgent, programOf } from './testing/fakeAgent.ts';

/**
 * Has no turn id; tests with a turn that the agent began by itself add one where it matters.
 */
const complete = { type: 'complete', completed: true };

/** A session whose frames to the agent and command lines can be looked at. */
function observed(options: EngineProcessOptions, program: AgentProgram) {
  // The fake agent tells what it got through warnings: `heard` carries a frame as JSON, `started`
  // its command line. Both lists therefore show what arrived in the process, not what the session
  // meant to send.
  const session = new QuorvaneAgentSession(options, program);
  const heard: Record<string, unknown>[] = [];
  const starts: string[][] = [];
  session.on('warning', ({ code, message }) => {
    if (code === 'heard') heard.push(JSON.parse(message));
    if (code === 'started') starts.push(JSON.parse(message));
  });
  // With `await using` the session is closed at the end of the test even if an assertion failed,
  // so no child outlives it.
  return { session, heard, starts, [Symbol.asyncDispose]: () => session.closeAndWait() };
}

test('the process stays from turn to turn, and an agent gets only the fields that it declared', async () => {
  // Only `max_tool_calls` is declared, so the cache key has to be missing from the frames below.
  // The review is left out too, but not silently: the session warns of it.
  const program = fakeAgent({ capabilities: ['max_tool_calls'], answers: { turn: [complete] } });
  const turnOptions = () =>
    ({ maxToolCalls: 3, promptCacheKey: 'k', review: { target: { kind: 'uncommitted' } } }) as const;
  await using agent = observed({ sessionId: 's1', turnOptions }, program);
  let warned = '';
  agent.session.on('warning', ({ code }) => {
    if (code === 'review_unavailable') warned = code;
  });
  await agent.session.sendMessage('one');
  await agent.session.sendMessage('two');
  const turn = { type: 'turn', session_id: 's1', max_tool_calls: 3 };
  assert.deepEqual(agent.heard, [
    { ...turn, message: 'one' },
    { ...turn, message: 'two' },
  ]);
  assert.equal(agent.starts.length, 1);
  assert.equal(warned, 'review_unavailable');
});

test('an agent that lacks the expected sections starts anew once, before the first turn', async () => {
  const program = fakeAgent({ answers: { turn: [complete] } });
  // The session expects `context_sections` and first starts without a prompt file. The agent's
  // ready frame doesn't declare it, so the suffix has to go in by command line, which takes a
  // second start.
  const options = { knownCapabilities: () => ['context_sections'], systemPromptSuffix: () => 'Be brief.' };
  await using agent = observed(options, program);
  await agent.session.sendMessage('one');
  assert.deepEqual(
    agent.starts.map((args) => args.includes('--role-system-prompt-file')),
    [false, true],
  );
  // The one message went to the second process; the first never got a turn.
  assert.equal(agent.heard.length, 1);
});

test('a start that fails is told in one sentence, and to whoever repairs', async (context) => {
  const failures: unknown[] = [];
  setEngineStartFailureListener(({ stage, sysCode }) => failures.push([stage, sysCode]));
  context.after(() => {
    setEngineStartFailureListener();
    setEngineLaunchFaultInjector();
  });
  // The error output holds a path. The pattern below forbids any slash, which proves that raw
  // output doesn't get into the sentence for the user.
  const broken = fakeAgent({ failure: { code: 3, errorOutput: 'Traceback: /home/x/y.py' } });
  for (const program of [broken, programOf({ exe: '/gone/quorvane', argsPrefix: [] })]) {
    const session = new QuorvaneAgentSession({}, program);
    await assert.rejects(session.sendMessage('one'), { code: 'AGENT_START_FAILED', message: /^Quorvane 运行时[^/]+$/ });
    assert.equal(session.isProcessAlive(), false);
  }
  // As Node throws it for a program that a virus scanner blocks.
  setEngineLaunchFaultInjector(() => Object.assign(new Error('spawn UNKNOWN'), { code: 'UNKNOWN' }));
  const blocked = new QuorvaneAgentSession({}, fakeAgent());
  await assert.rejects(blocked.sendMessage('one'), { code: 'AGENT_START_FAILED', message: /^Quorvane 运行时[^/]+$/ });
  setEngineLaunchFaultInjector();

  // A missing work folder has a code of its own and isn't reported to the listener: four starts
  // fail here, but only three failures are noted.
  const homeless = new QuorvaneAgentSession({ workingDirectory: '/gone/away' }, fakeAgent());
  await assert.rejects(homeless.sendMessage('one'), { code: 'WORK_FOLDER_MISSING' });
  assert.deepEqual(failures, [
    ['exit', undefined],
    ['spawn', 'ENOENT'],
    ['spawn', 'UNKNOWN'],
  ]);
});

test('a turn that is stopped during the start never reaches the agent; the next one does', async () => {
  await using agent = observed({}, fakeAgent({ answers: { turn: [complete] } }));
  const stopped = agent.session.sendMessage('one');
  // Called in the same tick as `sendMessage`, so the agent can't have got ready yet.
  agent.session.cancel();
  await assert.rejects(stopped, { code: 'TURN_STOPPED' });
  await agent.session.sendMessage('two');
  assert.deepEqual(
    agent.heard.map(({ message }) => message),
    ['two'],
  );
  // The stop gave up the turn but not the process, which then serves the second message.
  assert.equal(agent.starts.length, 1);
});

test('a message after a stop during a start that fails hears why it failed', async () => {
  const session = new QuorvaneAgentSession({}, fakeAgent({ failure: { code: 3, errorOutput: 'x' } }));
  const stopped = session.sendMessage('one');
  session.cancel();
  await assert.rejects(stopped, { code: 'TURN_STOPPED' });
  // The stopped turn has already been rejected and tells nothing of the start, so the test watches
  // the process until it is gone.
  while (session.isProcessAlive()) await nextTick();
  await assert.rejects(session.sendMessage('two'), { code: 'AGENT_START_FAILED' });
});

test('a message waits until the stopped turn of the agent itself has ended', async () => {
  const goal = { type: 'turnStarted', turn_id: 'g', turn_kind: 'goal_continue' };
  const goalEnds = { type: 'complete', turn_id: 'g', completed: false, exit_reason: 'interrupted' };
  // After completing `one` the agent begins turn `g` by itself, and ends it only when it hears
  // `cancel`.
  const answers = { one: [complete, goal], cancel: [goalEnds], two: [complete] };
  await using agent = observed({}, fakeAgent({ capabilities: ['turn_ids'], answers }));
  const { promise: hasBegun, resolve } = Promise.withResolvers<unknown>();
  agent.session.on('turnStarted', resolve);
  await agent.session.sendMessage('one');
  // Without this wait the stop could come before the goal turn has begun and would have nothing to
  // end.
  await hasBegun;
  agent.session.cancel();
  await agent.session.sendMessage('two');
  assert.deepEqual(
    agent.heard.map(({ type, message }) => message ?? type),
    ['one', 'cancel', 'two'],
  );
});

test('blocking compliance events are always answered', async () => {
  const event = (kind: string, more = {}) => ({ type: 'complianceEvent', kind, blocking: true, ...more });
  const events = [event('consent_required', { provider: 'p' }), event('new_rule'), event('new_rule'), complete];
  // The script for `two` has no `complete`, so the rejection must come from the blocking event
  // itself.
  await using agent = observed({}, fakeAgent({ answers: { one: events, two: [event('drill_blocked')] } }));
  await agent.session.sendMessage('one');
  await assert.rejects(agent.session.sendMessage('two'), { code: 'drill_blocked', message: '演练模式已拦截跨境请求' });
  await agent.session.steer('x');
  // Index 0 is the turn `one`; the next three are the answers in the order of the events. The same
  // unknown kind is answered twice, because each event blocks the agent anew.
  assert.deepEqual(agent.heard.slice(1, 4), [
    { type: 'consent_response', provider: 'p', granted: true },
    { type: 'cancel', reason: 'unknown blocking compliance event: new_rule' },
    { type: 'cancel', reason: 'unknown blocking compliance event: new_rule' },
  ]);
});

test('a block of the turn that the agent started by itself leaves the user message alone', async () => {
  const goal = { type: 'turnStarted', turn_id: 'g', turn_kind: 'goal_continue' };
  const block = { type: 'complianceEvent', kind: 'moderation_blocked', reason: 'x', turn_id: 'g' };
  // All three frames answer the user's message `two`, but the first two carry the id of the
  // agent's own turn. Only the last one ends the user's turn.
  const answers = { one: [complete, goal], two: [block, { ...complete, turn_id: 'g' }, complete] };
  await using agent = observed({}, fakeAgent({ capabilities: ['turn_ids'], answers }));
  const endings: unknown[] = [];
  agent.session.on('complete', ({ outcome, autonomous }) => endings.push([autonomous, outcome?.completed]));
  await agent.session.sendMessage('one');
  await agent.session.sendMessage('two');
  // The goal turn counts as not completed although its frame says `completed: true`, since it was
  // blocked before.
  assert.deepEqual(endings, [
    [undefined, true],
    [true, false],
    [undefined, true],
  ]);
});

test('a message is not sent when nobody can say what its turn may do', async () => {
  const turnOptions = () => {
    throw new Error('locked');
  };
  await using agent = observed({ turnOptions }, fakeAgent({ answers: { turn: [complete] } }));
  await assert.rejects(agent.session.sendMessage('one'), { code: 'TURN_FAILED' });
  // The limits of a turn come from `turnOptions`; when that throws, no turn frame may go out
  // without them.
  assert.deepEqual(agent.heard, []);
});

test('an agent starts only when the last one with the same history has ended', async () => {
  const program = programOf({
    exe: process.execPath,
    argsPrefix: [
      '-e',
      `const { mkdirSync, rmdirSync } = require('node:fs');
      const place = process.env.QUORVANE_HOME + '/at-work';
      mkdirSync(place); // Fails while another one is there.
      process.on('exit', () => rmdirSync(place));
      console.log('{"type":"ready"}');
      require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
        if (line.includes('"close"')) setTimeout(process.exit, 300);
        else console.log('{"type":"complete"}');
      });
      setInterval(() => {}, 1000);`,
    ],
  });
  // Both sessions have the same id, and the script uses the folder `at-work` as a lock. A second
  // process that comes too early dies in `mkdirSync` before it says `ready`, and its message would
  // be rejected.
  const first = new QuorvaneAgentSession({ sessionId: 'same' }, program);
  await first.sendMessage('one');
  const second = new QuorvaneAgentSession({ sessionId: 'same' }, program);
  // Not awaited on purpose: the old process takes another 300 ms to exit, and the second session
  // has to wait for that by itself.
  first.close();
  await second.sendMessage('two');
  await second.closeAndWait();
});

test('a session that is closed during its start leaves no process behind', async () => {
  const { session } = observed({}, fakeAgent());
  // The expectation is attached before the close, so the rejection never goes unhandled.
  const turn = assert.rejects(session.sendMessage('one'), { code: 'SESSION_CLOSED' });
  setTimeout(() => session.close(), 20);
  await turn;
  await session.closeAndWait();
  // Looks for the session id in the command lines of all processes; `-ww` keeps `ps` from cutting
  // long ones off before the id.
  assert.equal(
    execFileSync('ps', ['-A', '-ww', '-o', 'command='], { encoding: 'utf8' }).includes(session.sessionId),
    false,
  );
});

test('an agent that lacks files of its own has them repaired, and its turn goes on', async (context) => {
  const failures: string[] = [];
  setEngineStartFailureListener(({ message }) => failures.push(message));
  context.after(() => setEngineStartFailureListener());
  // Comes in the middle of a turn, long after the start, yet goes to the listener for failed
  // starts as well.
  const lack = { type: 'warning', code: CODES.filesDamaged, message: "Cannot find module '/opt/search.cjs'" };
  await using agent = observed({}, fakeAgent({ answers: { one: [lack, complete] } }));
  const warnings: string[] = [];
  agent.session.on('warning', ({ code, message }) => code === CODES.filesDamaged && warnings.push(message));
  await agent.session.sendMessage('one');
  // The session's warning and the listener get the same text, and that text must still be
  // recognised as missing files.
  assert.deepEqual(warnings, failures);
  assert.equal(classifyEngineStartFailure(failures[0])?.cause, 'missing_files');
});
