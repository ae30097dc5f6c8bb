/*
 * Plays whole chats with a scripted agent and checks which statuses their messages get in the task
 * records. Each test opens records of its own in a new temporary directory, so no task of another
 * test can show up in its list. A chat doesn't wait for its recording, which is why the statuses
 * are polled for after a message has been sent. The scripts handed to a chat stand for the agent's
 * turns and make them end, fail or break off.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openTelemetryClient } from '../../../core/telemetry/tasks/client.ts';
import { openChatWith } from './testing/chat.ts';
import type { Script } from './testing/scriptedSession.ts';

const openRecords = () =>
  openTelemetryClient({
    directory: mkdtempSync(join(tmpdir(), 'chat-tasks-')),
    source: { environment: 'test', appVersion: '', os: '', edition: '' },
    baseUrl: () => '',
    identity: () => ({ userId: 'ann', orgId: null, token: 'x' }),
  });

/** The ends of a chat's tasks, the newest first. */
async function statusesOf({ list }: ReturnType<typeof openRecords>, count = 1) {
  // A task that is merely 'accepted' has no end yet, so it doesn't count here.
  const ended = () => list().filter(({ status }) => status !== 'accepted');
  // setImmediate lets pending promises and I/O run between two looks; a plain loop would keep the
  // end from ever being written.
  while (ended().length < count) await new Promise(setImmediate);
  // Tasks that are still open are listed too, so a task too many makes the comparison fail.
  return list().map(({ status }) => status);
}

const turns: Readonly<Record<string, readonly [Script, string]>> = {
  'that is answered has succeeded': [(agent) => agent.end('Fine.'), 'success'],
  'whose agent fails has failed': [(agent) => agent.fail('BROKEN', 'It broke'), 'failed'],
  'whose agent is too slow has run out of time': [(agent) => agent.fail('SLOW', 'Request timed out'), 'timeout'],
};
for (const [what, [script, status]] of Object.entries(turns)) {
  test(`a message ${what}`, async () => {
    const taskRecords = openRecords();
    const chat = await openChatWith({ taskRecords }, script);
    await chat.send('Hello');
    assert.deepEqual(await statusesOf(taskRecords), [status]);
  });
}

test('a message that the user stops is cancelled, and the same message is one task', async () => {
  const taskRecords = openRecords();
  const chat = await openChatWith(
    { taskRecords },
    () => void chat.orchestrator.stop(chat.id),
    (agent) => agent.end('Fine.'),
  );
  await chat.orchestrator.sendUserMessage(chat.id, 'Hello', { requestId: 'one' });
  assert.deepEqual(await statusesOf(taskRecords), ['cancelled']);
  assert.equal(taskRecords.findRequest(chat.id, 'one')?.scope, chat.id);
});

test('what a restart of the service breaks off is the same task when it goes on', async () => {
  const taskRecords = openRecords();
  const chat = await openChatWith(
    { taskRecords },
    () => void chat.restartedTurns.interruptTurn(chat.id),
    (agent) => agent.end('Done.'),
    () => void chat.restartedTurns.interruptTurn(chat.id),
  );
  await chat.send('Hello');
  // The resumed turn takes over the task that was kept at the break, hence a single 'success'
  // below and no second entry.
  assert.equal(await chat.restartedTurns.resumeInterruptedTurn(chat.id), true);
  assert.deepEqual(await statusesOf(taskRecords), ['success']);
  await chat.send('Again');
  // Now nothing goes on with the second message, so its task fails. It is the newer one and comes
  // first.
  await chat.restartedTurns.notifyRestartFailed(chat.id);
  assert.deepEqual(await statusesOf(taskRecords, 2), ['failed', 'success']);
});

test('the chat goes on when nothing can be recorded', async () => {
  const taskRecords = openRecords();
  taskRecords.stop();
  const chat = await openChatWith({ taskRecords }, (agent) => agent.end('Fine.'));
  await chat.send('Hello');
  assert.deepEqual(chat.lines(), ['user: Hello', 'general_assistant: Fine.']);
});
