/*
 * Drives sessions against the agent's real program in a process of its own, with a local model
 * server giving prepared answers. withModel builds the pair and takes it down again. The tests
 * then look from outside, at the requests the server got and at the computer's process list, to
 * see what survives a renewed key, a cancel, a kill or a close. Commands carry a mark in their
 * arguments by which they are found again.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { type Answer, startModelServer } from '../../../../agent/testing/modelServer.ts';
import { until } from '../../../../tests/until.ts';
import type { EngineSession } from '../session.ts';
import type { SessionEvent } from '../sessionEvents.ts';
import { QuorvaneAgentSession } from './childSession.ts';
import { programOf } from './testing/fakeAgent.ts';

/**
 * The tests rely on ps, pgrep, shell commands and SIGKILL, which Windows doesn't offer in this
 * form.
 */
const skip = process.platform === 'win32';
const main = join(import.meta.dirname, '../../../../agent/start.mjs');

async function withModel(...answers: Answer[]) {
  const model = await startModelServer(answers);
  const program = programOf({ exe: process.execPath, argsPrefix: [main] });
  const brain = { model: 'test-model', provider: 'custom', baseUrl: model.address, apiKey: 'key-1234567890' };
  const turnOptions = () => ({ approvalPolicy: { mode: 'full_auto' } }) as const;
  const session = new QuorvaneAgentSession({ brain, turnOptions }, program);
  session.on('permissionRequest', ({ requestId }) => session.respondToPermission(requestId, true));
  return {
    model,
    session,
    // The session goes first, so that no agent is still talking to a server that has closed.
    async [Symbol.asyncDispose]() {
      await session.closeAndWait();
      await model[Symbol.asyncDispose]();
    },
  };
}

/**
 * Hears only what comes after the call, so it must be set up before or together with the act that
 * causes the event.
 */
const next = (session: EngineSession, event: SessionEvent) =>
  new Promise((resolve) => {
    const off = session.on(event, (payload) => {
      off();
      resolve(payload);
    });
  });

/** Command lines of everything that runs on the computer. */
const running = () => execFileSync('ps', ['-A', '-ww', '-o', 'stat=,command='], { encoding: 'utf8' });

/**
 * Each line begins with the process state. 'S sleep 64321' still counts as running, while a line
 * that begins with Z is a zombie and doesn't.
 */
const untilGone = (mark: string) => until(() => !new RegExp(`^[^Z].*${mark}`, 'm').test(running()));

test('a turn goes on with the key that took the place of its first one', { skip }, async () => {
  await using agent = await withModel(
    { call: 'terminal', input: { command: 'sleep 0.1; printf renewed-; printf key-12' } },
    'Done.',
  );
  const { model, session } = agent;
  const replaces = 'key-1234567890';
  // The renewal comes between the two model requests. The first call names a wrong key and the
  // second another server, so only the third may take effect.
  session.on('permissionRequest', () => {
    session.renewModelKey({ replaces: 'another key', apiKey: 'not-ours', baseUrl: model.address });
    session.renewModelKey({ replaces, apiKey: 'not-here', baseUrl: 'https://elsewhere.example/v1' });
    session.renewModelKey({ replaces, apiKey: 'renewed-key-12', baseUrl: model.address });
  });
  await Promise.all([next(session, 'complete'), session.sendMessage('Work')]);
  const keys = model.headers.map(({ authorization }) => authorization);
  assert.deepEqual(keys, [`Bearer ${replaces}`, 'Bearer renewed-key-12']);
  // The command prints the new key in two halves, so its own text doesn't contain it. Found whole
  // in a request, it would have come from the command's output.
  assert.doesNotMatch(JSON.stringify(model.requests), /renewed-key-12/);
});

test('two agents at work are stopped, go on, and leave nothing behind', { skip }, async () => {
  // With process id 4321 this is 'sleep 64321'. The leading digit differs from test to test, so
  // they don't find each other's commands.
  const mark = `sleep 6${process.pid}`;
  await using talker = await withModel({ hangAfter: 'A long story. '.repeat(200) }, 'The end.');
  await using worker = await withModel({ call: 'terminal', input: { command: `${mark} & ${mark}` } }, 'Done.');
  const turns = [talker.session.sendMessage('Tell me'), worker.session.sendMessage('Work')];
  // Attached before the cancel, or the rejections could come with nobody handling them.
  const stopped = turns.map((turn) => assert.rejects(turn, { code: 'TURN_STOPPED' }));
  await Promise.all([next(talker.session, 'token'), next(worker.session, 'toolUse')]);
  // The toolUse event may come before the shell has started its commands.
  while (!running().includes(mark)) await wait(50);
  for (const { session } of [talker, worker]) session.cancel();
  await Promise.all(stopped);
  await untilGone(mark);

  for (const [{ session }, reply] of [
    [talker, 'The end.'],
    [worker, 'Done.'],
  ] as const) {
    const [completion] = await Promise.all([next(session, 'complete'), session.sendMessage('Go on')]);
    assert.equal((completion as { finalMessage: string }).finalMessage, reply);
    await session.closeAndWait();
    await untilGone(session.sessionId);
  }
});

test('an agent killed from outside takes its commands along, and the next message works', { skip }, async () => {
  const mark = `sleep 7${process.pid}`;
  await using agent = await withModel({ call: 'terminal', input: { command: mark } }, 'Here I am.');
  const { session } = agent;
  const turn = session.sendMessage('Work');
  const ended = assert.rejects(turn, { code: 'PROCESS_EXIT', message: 'Quorvane 运行时在回合途中意外退出，请重试' });
  await next(session, 'toolUse');
  while (!running().includes(mark)) await wait(50);
  // The session id stands in the agent's command line. This needs exactly one match, as two lines
  // wouldn't make a number.
  const pid = execFileSync('pgrep', ['-f', session.sessionId], { encoding: 'utf8' }).trim();
  process.kill(Number(pid), 'SIGKILL');
  await ended;
  await untilGone(mark);
  await session.sendMessage('Are you there?');
});

test('what a command leaves in the background outlives the agent, also one that is killed', { skip }, async () => {
  const mark = `sleep 8${process.pid}`;
  const command = `(${mark}; true) > /dev/null 2>&1 & echo on`;
  await using agent = await withModel({ call: 'terminal', input: { command } }, 'It runs.');
  const { session } = agent;
  await session.sendMessage('Start the server');
  const pid = execFileSync('pgrep', ['-f', session.sessionId], { encoding: 'utf8' }).trim();
  process.kill(Number(pid), 'SIGKILL');
  // Until the exit is noticed, the next message could still go to the dead process.
  while (session.isProcessAlive()) await wait(20);
  await session.sendMessage('Are you there?');
  await session.closeAndWait();
  const left = execFileSync('pgrep', ['-f', mark], { encoding: 'utf8' }).trim().split('\n');
  // Two processes carry the mark: the subshell, which '; true' keeps alive as the parent, and the
  // sleep itself.
  assert.equal(left.length, 2);
  for (const pid of left) process.kill(Number(pid), 'SIGKILL');
});
