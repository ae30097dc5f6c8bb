/*
 * Runs whole sessions against a real runtime service and a scripted model server. Some tests
 * compare a worker of the service with an agent in a process of its own; others kill, restart or
 * cut off the service in the middle of a turn and check that the reply still stands once. The one
 * service is shared by the whole run, so a test that changes its behaviour has to set it back.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { ENVIRONMENT, UNKNOWN_TOOL_RESULT_TEXT } from '../../../../agent/contract.ts';
import { type Answer, startModelServer } from '../../../../agent/testing/modelServer.ts';
import { until } from '../../../../tests/until.ts';
import { QuorvaneAgentSession } from '../child/childSession.ts';
import type { EngineProcessOptions } from '../session.ts';
import type { SessionEvent } from '../sessionEvents.ts';
import { postSessionGoal } from './controls.ts';
import { startRealService } from './testing/realService.ts';
import { WorkerSession } from './workerSession.ts';

/**
 * The tests read the process list with `ps` and run POSIX shell commands.
 */
const skip = process.platform === 'win32';
const service = await startRealService();
after(() => service[Symbol.asyncDispose]());

/**
 * The model's answers in order: the first one calls a tool, the second follows on its result.
 */
const script: readonly Answer[] = [
  { say: 'I look first. ', call: 'terminal', input: { command: 'echo one; echo two' } },
  'All of it is there.',
];
/**
 * These are compared between the roads. Payloads with a `text` are joined, the others are kept one
 * by one.
 */
const told = ['token', 'toolUse', 'toolResult', 'permissionRequest', 'warning', 'error', 'complete'] as const;

/**
 * Both take the same options, so one conversation can be held on either.
 */
const roads = {
  worker: (options: EngineProcessOptions) => new WorkerSession(options, service.program, service),
  child: (options: EngineProcessOptions) => new QuorvaneAgentSession(options, service.program),
};

interface Heard {
  readonly event: SessionEvent;
  /** All of the reply so far. */
  readonly text: string;
}

/** One turn, as its listeners hear it. */
async function converse(road: keyof typeof roads, answers = script, hear: (heard: Heard) => void = () => {}) {
  // The server is closed when the function is left, also by a failure.
  await using model = await startModelServer(answers);
  const options = {
    brain: { model: 'test-model', provider: 'custom', baseUrl: model.address, apiKey: 'key-1234567890' },
    workingDirectory: mkdtempSync(join(tmpdir(), 'work-')),
    turnOptions: () => ({ approvalPolicy: { mode: 'rule_based' } }) as const,
  };
  const session = roads[road](options);
  const events: unknown[] = [];
  let text = '';
  for (const event of told) {
    session.on(event, (payload) => {
      // Pieces of the reply are joined because the same text may arrive cut up differently, which
      // is no difference worth a failure.
      if ('text' in payload) text += payload.text;
      else events.push([event, payload]);
      hear({ event, text });
    });
  }
  const outputs: string[] = [];
  session.on('toolResult', ({ output }) => outputs.push(output));
  session.on('permissionRequest', ({ requestId }) => session.respondToPermission(requestId, true));
  await session.sendMessage('Look');
  await session.closeAndWait();
  return { text, outputs, events: stable(events) };
}

/** Without ids, times and folders, which differ each time. */
const stable = (events: unknown) =>
  JSON.parse(
    JSON.stringify(events, (name, value) =>
      /id$|At$|ms$|^cwd$|^tokens|^usage/i.test(name) && typeof value !== 'object' ? undefined : value,
    ),
  );

test('a turn is the same on both roads', { skip }, async () => {
  // The second conversation begins when the first is over, each with a model server and a folder
  // of its own.
  const [worker, child] = [await converse('worker'), await converse('child')];
  // Fixes the text as well, so two roads that fail in the same way don't pass as equal.
  assert.equal(worker.text, 'I look first. All of it is there.');
  assert.deepEqual(worker.events, child.events);
});

test('commands find the same variables and folder on both roads, and no agent outlives its session', {
  skip,
}, async () => {
  const workingDirectory = mkdtempSync(join(tmpdir(), 'work-'));
  // With the process number in it, the name is found in the process list only for agents of this
  // run.
  const sessionId = `surroundings-${process.pid}`;
  // What a command says may be shortened.
  const command = 'env | sort > $OF_THE_SESSION';
  const found: string[] = [];
  for (const road of ['worker', 'child'] as const) {
    await using model = await startModelServer([{ call: 'terminal', input: { command } }, 'Seen.']);
    const brain = { model: 'test-model', provider: 'custom', baseUrl: model.address, apiKey: 'key-1234567890' };
    // The variable's value is also the name of the file the command writes, so the two roads share
    // a folder without overwriting each other.
    const session = roads[road]({ sessionId, brain, workingDirectory, dynamicEnv: () => ({ OF_THE_SESSION: road }) });
    session.on('permissionRequest', ({ requestId }) => session.respondToPermission(requestId, true));
    await session.sendMessage('Look');
    await session.closeAndWait();
    // Looked at after `closeAndWait`, by which time no process may still carry the session's id in
    // its arguments.
    assert.doesNotMatch(execFileSync('ps', ['-A', '-ww', '-o', 'args='], { encoding: 'utf8' }), RegExp(sessionId));
    // The variable that differs on purpose is taken out; what remains must be equal.
    found.push(readFileSync(join(workingDirectory, road), 'utf8').replace(`OF_THE_SESSION=${road}`, ''));
  }
  assert.equal(found[0], found[1]);
});

// Nobody answers the request here. The listeners must hear that it is void, under the same id, or
// a dialog for it would stay open, and the message must still come to its end.
test('what an agent asked is withdrawn when the service dies', { skip }, async () => {
  await using model = await startModelServer(script);
  const brain = { model: 'test-model', provider: 'custom', baseUrl: model.address, apiKey: 'key-1234567890' };
  const session = roads.worker({ brain });
  const asked: string[] = [];
  const withdrawn: unknown[] = [];
  session.on('permissionRequest', ({ requestId }) => {
    asked.push(requestId);
    service.kill();
  });
  session.on('runtimeEvent', (event) => {
    if (event.kind === 'approval-timeout') withdrawn.push(event.requestId);
  });
  await session.sendMessage('Look');
  await session.closeAndWait();
  assert.equal(asked.length, 1);
  assert.deepEqual(withdrawn, asked);
});

test('no frame is missed and none comes twice when the connection breaks at every one', { skip }, async () => {
  // The same conversation without cuts is the measure for the one with them.
  const whole = await converse('worker');
  const cuts = service.cuts();
  service.cutAtEveryFrame = true;
  // Set back even after a failure, since the later tests use the same service.
  const cut = await converse('worker').finally(() => {
    service.cutAtEveryFrame = false;
  });
  // Proves that the connection really broke many times; without cuts the comparison below would
  // hold trivially.
  assert.ok(service.cuts() - cuts > 10);
  assert.deepEqual([cut.text, cut.events], [whole.text, whole.events]);
});

const look = { call: 'terminal', input: { command: 'echo one; echo two' } };
/**
 * The process number makes the duration unique: process 123 runs `sleep 60123`, which can be told
 * from the commands of other runs.
 */
const LONG_LOOK = `sleep 60${process.pid}`;
const longLook = { say: 'I look first. ', call: 'terminal', input: { command: LONG_LOOK } };
/**
 * The line feed in front asks for a process that is the command itself. A shell that only has it
 * among its arguments doesn't count.
 */
const looksLong = () =>
  execFileSync('ps', ['-A', '-ww', '-o', 'args='], { encoding: 'utf8' }).includes(`\n${LONG_LOOK}`);
// Each row gives the blow, the model's answers, the moment to strike and the first line of each
// tool result. A model that hangs after 'I look ' is asked again and goes on with 'first. ', so
// the joined text is whole. A tool that was running at the time isn't run again: its result is the
// text for an unknown outcome. In the last row the tool had finished, and its result comes once.
for (const [when, blow, answers, isNow, results] of [
  [
    'killed in mid-sentence',
    service.kill,
    [{ hangAfter: 'I look ' }, { say: 'first. ', ...look }, 'All of it is there.'],
    ({ text }: Heard) => text === 'I look ',
    ['one'],
  ],
  [
    'killed while a tool runs',
    service.kill,
    [longLook, 'All of it is there.'],
    ({ event }: Heard) => event === 'permissionRequest',
    [UNKNOWN_TOOL_RESULT_TEXT],
  ],
  [
    'restarted in the last answer',
    service.restart,
    [{ say: 'I look first. ', ...look }, { hangAfter: 'All of ' }, 'it is there.'],
    ({ text }: Heard) => text.endsWith('All of '),
    ['one'],
  ],
] as const) {
  test(`a reply goes on and stands once when the service is ${when}`, { skip }, async () => {
    let isStruck = false;
    const { text, outputs } = await converse('worker', answers, (heard) => {
      // The condition can hold for several events, but the service is struck once.
      if (isStruck || !isNow(heard)) return;
      isStruck = true;
      // A tool has begun by then.
      until(() => heard.event !== 'permissionRequest' || looksLong()).then(blow);
    });
    // Without this, a turn in which the moment never came would pass as well.
    assert.ok(isStruck);
    assert.equal(text, 'I look first. All of it is there.');
    assert.deepEqual(
      outputs.map((output) => output.split('\n')[0]),
      results,
    );
  });
}

test('a message that goes out as the service dies is answered', { skip }, async () => {
  // The signal is sent before the conversation begins, so its start or its first request meets a
  // service that is going down.
  service.kill();
  assert.equal((await converse('worker')).text, 'I look first. All of it is there.');
});

test('a turn that is stopped as the service dies does not go on', { skip }, async () => {
  // The second answer is there to be taken: a turn that wrongly went on would fetch it and make a
  // second request.
  await using model = await startModelServer([{ hangAfter: 'I look ' }, 'first.']);
  const session = roads.worker({
    brain: { model: 'test-model', provider: 'custom', baseUrl: model.address, apiKey: 'key-1234567890' },
  });
  session.on('token', () => {
    // Killed first, so the cancel can't count on a service that hears it. The session itself has
    // to remember that the turn is over.
    service.kill();
    session.cancel();
  });
  await assert.rejects(session.sendMessage('Look'), { code: 'TURN_STOPPED' });
  await session.closeAndWait();
  assert.equal(model.requests.length, 1);
});

for (const road of ['worker', 'child'] as const) {
  test(`a ${road} waits for a permission as long as the settings say`, { skip }, async () => {
    await using model = await startModelServer(script);
    const options = {
      brain: { model: 'test-model', provider: 'custom', baseUrl: model.address, apiKey: 'key-1234567890' },
      turnOptions: () => ({ approvalPolicy: { mode: 'rule_based' } }) as const,
      // No one listens for the permission request in this test, so the turn can only go on when
      // the wait set here runs out.
      dynamicEnv: () => ({ [ENVIRONMENT.approvalTimeout]: '1' }),
    };
    const session = roads[road](options);
    const outputs: string[] = [];
    session.on('toolResult', ({ output }) => outputs.push(output));
    await session.sendMessage('Look');
    await session.closeAndWait();
    assert.match(outputs.join(), /Nobody answered in time/);
  });
}

test('what the agent goes on with by itself is told as its own, once', { skip }, async () => {
  // Replies and verdicts on the goal take turns: after 'Begun.' the goal is still open, so the
  // agent goes on by itself with 'Further.', and then it is reached.
  const answers = ['Begun.', '{"state":"open"}', 'Further.', '{"state":"reached"}'];
  await using model = await startModelServer(answers);
  const options = {
    sessionId: 'with-a-goal',
    brain: { model: 'test-model', provider: 'custom', baseUrl: model.address, apiKey: 'key-1234567890' },
    turnOptions: () => ({ clientCapabilities: ['goal_turns'] }),
  };
  const endpoint = { yelvoApiProc: service };
  // Set under the session's id before the session object exists, so the goal is in place when the
  // first turn ends.
  await postSessionGoal(endpoint, options.sessionId, { action: 'set', objective: 'A full list' });
  const session = new WorkerSession(options, service.program, service);
  const told: unknown[] = [];
  // `sendMessage` settles with the user's turn, so the end of the agent's own turn needs a promise
  // of its own.
  const over = new Promise<void>((resolve) => {
    session.on('complete', ({ finalMessage, autonomous }) => {
      told.push([finalMessage, autonomous]);
      if (autonomous) resolve();
    });
  });
  const judged: number[] = [];
  session.on('spent', ({ tokensIn }) => judged.push(tokensIn));
  service.cutAtEveryFrame = true;
  await session.sendMessage('Begin');
  // The agent still has work, but nobody's message waits for an answer.
  assert.equal(session.hasPendingTurn(), false);
  await over;
  // One entry although the connection broke at each frame: a frame that was read twice would have
  // added another.
  assert.deepEqual(judged, [10]);
  service.cutAtEveryFrame = false;
  assert.deepEqual(told, [
    ['Begun.', undefined],
    ['Further.', true],
  ]);
  await session.closeAndWait();
});
