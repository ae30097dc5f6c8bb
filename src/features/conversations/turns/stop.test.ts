/*
 * Checks what a stop leaves behind: the line in the transcript, the status, the open approvals and
 * the workflow run. Each test opens a fresh desk, puts turns straight into its running turns
 * without sending a message, then calls the stop and reads the result back through the desk. The
 * first block runs one test body over a table of turn states. The last test looks before it
 * awaits, because there the moment of saving matters as much as the text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { saveRunningReplies, stopConversation } from './stop.ts';
import { openDesk } from './testing/desk.ts';

const call = (toolUseId: string, status: 'success' | 'pending', toolName = 'bash') => ({ toolUseId, toolName, status });

// Text wins over tool calls: with "Half a" and a pending call, only the text becomes the line.
// Without text, the line depends on whether the calls had finished, had begun, or still waited for
// leave.
for (const [what, text, calls, line] of [
  ['the reply so far', 'Half a', [call('a', 'pending')], 'writer: Half a'],
  ['finished tool calls', '', [call('a', 'success')], 'writer: （本回合被打断，以下是已完成的操作）'],
  [
    'tool calls that had begun',
    '',
    [call('a', 'success'), call('b', 'pending')],
    'writer: （本回合被打断，以下操作可能没有全部完成）',
  ],
  ['a word that nothing came', '', [call('a', 'pending', 'not allowed yet')], 'system: 已停止，本轮没有产生回复'],
] as const) {
  test(`a stop keeps ${what}`, async () => {
    const desk = await openDesk();
    const { id, conversations, turns, steering } = desk;
    await conversations.setStatus(id, 'active');
    const { session, state } = desk.beginTurn();
    Object.assign(state, { text, toolCalls: calls });
    state.recorder.onToolOutput('b', 'so far');
    state.recorder.openRequests.set('q1', 'clarify');
    // Has the same tool name as the call in the last row. That pending call therefore counts as
    // not begun, and the stop writes the system line instead of a note about unfinished work.
    state.pendingApprovals.set('r1', { toolName: 'not allowed yet' });
    // The desk has no cancelTaskRun, so the workflow part of the result is null here.
    assert.deepEqual(await stopConversation(desk, id), { stoppedTurn: true, stoppedWorkflowRun: null });
    assert.deepEqual(desk.lines(), [line]);
    assert.deepEqual([session.cancelled, state.flushed, turns.of(id)], [1, true, undefined]);
    assert.equal(await desk.status(), 'cooling');
    const [closed] = desk.pushesOn('conversation:runtime-event');
    assert.equal(closed?.reason, 'stopped');
    const kept = desk.transcripts.getTranscript(id)[0]?.toolCalls ?? [];
    const [, cutOff] = kept;
    // Only the row with two calls has a second one; the other rows pass through the first half.
    // Call "b" was pending, so it must be marked as interrupted and carry the output recorded
    // above.
    assert.ok(!cutOff || (cutOff.interrupted && cutOff.output === 'so far'));
    assert.equal(steering.hasQueuedSteers(id), false);
  });
}

test('without a turn a stop still withdraws approvals and cancels the workflow, unless that is to go on', async () => {
  const desk = await openDesk();
  const { id, conversations, gate } = desk;
  const conversation = await conversations.get(id);
  assert.ok(conversation);
  await conversations.upsert({ ...conversation, taskId: 'task-1', status: 'wait_user' });
  const ask = { toolName: 'bash', subject: 'rm -rf /srv', level: 'elevated', reason: 'cleaning' } as const;
  // Not awaited yet, since it settles only when the stop below withdraws the request, and then
  // with false.
  const asked = gate.requestApproval({ ...ask, conversationId: id });
  const needs = { ...desk, cancelTaskRun: async (taskId: string) => `run of ${taskId}` };
  assert.deepEqual(await stopConversation(needs, id, { keepWorkflowRun: true }), {
    stoppedTurn: false,
    stoppedWorkflowRun: null,
  });
  assert.equal(await asked, false);
  assert.equal((await stopConversation(needs, id)).stoppedWorkflowRun, 'run of task-1');
  // The status cools down only if a turn was stopped, so wait_user survives both calls.
  assert.equal(await desk.status(), 'wait_user');
  assert.deepEqual(desk.lines(), []);
});

test('at the end of the application every reply is in its transcript when the call returns', async () => {
  const desk = await openDesk();
  desk.beginTurn().state.text = 'mine';
  desk.beginTurn(true).state.text = 'its own';
  // Held back on purpose: the lines must be there before the promise settles. The turn that the
  // engine started comes first, though it began second, because those turns are saved before the
  // user's.
  const saved = saveRunningReplies(desk);
  assert.deepEqual(desk.lines(), ['writer: its own', 'writer: mine']);
  await saved;
});
