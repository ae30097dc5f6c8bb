/*
 * Covers both ways back after an interruption: settling stale statuses at start, and taking up a
 * turn that a service restart broke. The first group appends a last line, sets a status and runs
 * the repair. The second interrupts a turn, then resumes it, reports a failed restart or forgets
 * it, while a claim decides how long the conversation counts as busy.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RestartedTurns, settleStaleWaitStatus } from './resume.ts';
import { openDesk } from './testing/desk.ts';

const say = (speakerId: string, kind: 'trigger' | 'node' | 'system') => ({
  speakerId,
  speakerName: speakerId,
  content: 'x',
  kind,
});

// Status before, last speaker, status after, lines after. An unanswered user line gets a line on
// the missing reply, so 1 becomes 2; a writer's line in wait_user may be a real question and stays
// as it is.
for (const [status, last, after, lines] of [
  ['wait_user', 'user', 'cooling', 2],
  ['wait_user', 'writer', 'wait_user', 1],
  ['active', 'user', 'cooling', 2],
  ['active', 'writer', 'cooling', 1],
] as const) {
  test(`after a crash a conversation that was "${status}" behind a line of ${last} is "${after}"`, async () => {
    const desk = await openDesk();
    desk.transcripts.appendUtterance(desk.id, say(last, last === 'user' ? 'trigger' : 'node'));
    await desk.conversations.setStatus(desk.id, status);
    await settleStaleWaitStatus(desk);
    assert.equal(await desk.status(), after);
    assert.equal(desk.lines().length, lines);
    // A second run settles nothing: cooling isn't looked at, and the writer's wait_user is passed
    // over again.
    assert.equal(await settleStaleWaitStatus(desk), 0);
  });
}

test('a reply that was cut short when the application quit keeps nobody waiting', async () => {
  const desk = await openDesk();
  // The stopped mark sets this apart from the second row above, where wait_user is kept.
  desk.transcripts.appendUtterance(desk.id, { ...say('writer', 'node'), meta: { stopped: true } });
  await desk.conversations.setStatus(desk.id, 'wait_user');
  await settleStaleWaitStatus(desk);
  assert.deepEqual([await desk.status(), desk.lines().length], ['cooling', 1]);
});

test('a turn that a restart of the service broke keeps its text and goes on once', async () => {
  const desk = await openDesk();
  const { id, turns } = desk;
  const messages: string[] = [];
  const runTurn = async (_conversation: unknown, message: string) => void messages.push(message);
  const restarts = new RestartedTurns({ ...desk, runTurn });
  const release = turns.claim(id);
  desk.beginTurn().state.text = 'Half a';
  await restarts.interruptTurn(id);
  // Not awaited yet: it polls while the claim is held, and would give up with false after 30
  // seconds.
  const resumed = restarts.resumeInterruptedTurn(id);
  release?.();
  assert.equal(await resumed, true);
  assert.equal(await restarts.resumeInterruptedTurn(id), false);
  // The transcript shows the short word, while runTurn is given the longer text for the agent.
  assert.deepEqual(desk.lines(), ['writer: Half a', 'user: 继续']);
  assert.equal(messages.length, 1);

  desk.beginTurn();
  await restarts.interruptTurn(id);
  // Takes the conversation off the interrupted ones, so the resume that follows has nothing to
  // take up.
  await restarts.notifyRestartFailed(id);
  assert.equal(await restarts.resumeInterruptedTurn(id), false);
  assert.match(desk.lines().at(-1) ?? '', /^agent-restart: /);
});

test('a broken turn does not go on once the user has written again', async () => {
  const desk = await openDesk();
  const { id, turns } = desk;
  const restarts = new RestartedTurns({ ...desk, runTurn: async () => assert.fail('It went on') });
  desk.beginTurn();
  await restarts.interruptTurn(id);
  const release = turns.claim(id);
  const resumed = restarts.resumeInterruptedTurn(id);
  // Lets resume get beyond its first check and into the polling, so that forget must be noticed by
  // the second check, after the wait.
  await new Promise(setImmediate);
  restarts.forget(id);
  release?.();
  assert.equal(await resumed, false);
  // The turn had no text to keep, and resume gave up before it wrote its own line.
  assert.deepEqual(desk.lines(), []);
});
