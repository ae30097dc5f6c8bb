/*
 * Drives a fake session by hand and checks what the agent's own turns leave behind: transcript
 * lines, previews, pushes, token use and the status of the conversation. The helper wires the
 * session before a test tells it anything, since a turn exists from its 'turnStarted' on and ends
 * with 'complete'. What a turn writes comes asynchronously after 'complete', so the tests wait for
 * the finished event before they look.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TokenUse } from '../../../bridge/requests/usage.ts';
import { autonomousTurns } from './engineTurn.ts';
import { openDesk, TestSession } from './testing/desk.ts';

const stats = { tokensIn: 1, tokensOut: 1, durationMs: 1, toolsUsed: [] };
const completed = { completed: true, partial: false };

/**
 * A 'task' conversation skips the settling of the status and gets the speaker's name in its
 * preview; 'single' is an ordinary chat.
 */
async function openWired(kind: 'single' | 'task' = 'single') {
  const desk = await openDesk();
  const session = new TestSession();
  const context = { conversationId: desk.id, transcriptRef: desk.id, roleId: 'writer', speakerName: 'Writer', kind };
  const uses: TokenUse[] = [];
  const wire = autonomousTurns({ ...desk, tokenTracker: { record: (use) => uses.push(use) } });
  wire(session, context);
  // The second wiring may replace the context but must not add listeners; otherwise each event
  // would start or feed two turns, and the counts below would double.
  wire(session, context);
  // Subscribed before any event is told. It resolves once, with the first turn that finishes.
  const finished = new Promise<boolean>((resolve) => {
    desk.events.onTurnFinished((_id, { interrupted }) => resolve(interrupted));
  });
  return { ...desk, session, finished, uses };
}

test('a turn that the agent starts by itself stands in the conversation like any reply', async () => {
  const desk = await openWired('task');
  const { id, session } = desk;
  session.tell('own', 'turnStarted', { turnId: 'own', kind: 'goal_continue' });
  session.tell('own', 'token', { text: 'Next ' });
  // Neither this token, which has another turn's id, nor the next, which is emitted without one,
  // may get into the reply.
  session.tell('another', 'token', { text: 'NO' });
  session.emit('token', { text: 'NO' });
  session.tell('own', 'toolUse', { toolUseId: 't1', toolName: 'bash', toolInput: {} });
  // This call never gets a result. The turn completes as a whole, so the pending call is dropped
  // from the line and t1 alone remains.
  session.tell('own', 'toolUse', { toolUseId: 't2', toolName: 'bash', toolInput: {} });
  session.tell('own', 'toolResult', { toolUseId: 't1', output: 'ok', isError: false });
  session.tell('own', 'token', { text: 'step.' });
  // With an empty final message the reply is what was streamed: 'Next ' and 'step.' make 'Next
  // step.'
  session.tell('own', 'complete', { finalMessage: '', stats, outcome: completed });
  assert.equal(await desk.finished, false);
  const [line, ...others] = desk.transcripts.getTranscript(id);
  assert.deepEqual(others, []);
  assert.equal(line?.content, 'Next step.');
  assert.deepEqual(
    line?.toolCalls?.map(({ toolUseId }) => toolUseId),
    ['t1'],
  );
  const { turnKind, turnId, autonomous, stopped } = line?.meta ?? {};
  assert.deepEqual([turnKind, turnId, autonomous, stopped], ['goal_continue', 'own', true, undefined]);
  assert.equal((await desk.conversations.get(id))?.lastMessagePreview, 'Writer: Next step.');
  assert.deepEqual(
    desk.pushesOn('conversation:typing').map(({ typing }) => typing),
    [true, false],
  );
});

test('what such a turn took counts once, with what the provider still had', async () => {
  const { finished, id, session, uses } = await openWired('task');
  session.tell('own', 'turnStarted', { turnId: 'own', kind: 'goal_continue' });
  const end = { finalMessage: 'Done.', stats: { ...stats, tokensIn: 9, cacheReadTokens: 7 }, outcome: completed };
  session.tell('own', 'complete', end);
  // The turn has given up its subscriptions by now, so a repeated end is neither counted nor
  // written again.
  session.tell('own', 'complete', end);
  await finished;
  // Spending is heard for the session, not for a turn, so it still counts once the turn is over.
  // It names no cached tokens, hence undefined in the second row.
  session.emit('spent', { model: 'judge', tokensIn: 3, tokensOut: 1 });
  assert.deepEqual(
    uses.map(({ conversationId, roleId, tokensIn, cachedTokens }) => [conversationId, roleId, tokensIn, cachedTokens]),
    [
      [id, 'writer', 9, 7],
      [id, 'writer', 3, undefined],
    ],
  );
});

test('a late addition of the user moves in front of the reply that answers it', async () => {
  const desk = await openWired();
  const { id, session, steering, turns, transcripts } = desk;
  const { state } = desk.beginTurn();
  await steering.steer(id, 'and the summary?');
  // Stands for the reply of the user's turn, which ended without having taken the addition in.
  transcripts.appendUtterance(id, { speakerId: 'writer', speakerName: 'Writer', content: 'Done.', kind: 'node' });
  // Has to come before the follow-up turn ends, for that turn takes the text from the steering
  // when it writes its reply.
  session.emit('runtimeEvent', { kind: 'steer-requeued', text: 'and the summary?' });
  turns.remove(id, state);
  session.tell('own', 'turnStarted', { turnId: 'own', kind: 'steer_followup' });
  session.tell('own', 'complete', { finalMessage: 'Here.', stats, outcome: completed });
  await desk.finished;
  // The addition was made before 'Done.' but stands behind it now, and it's there once.
  assert.deepEqual(desk.lines(), ['writer: Done.', 'user: and the summary?', 'writer: Here.']);
});

test('a chat whose last turn was the agent’s own is at rest after it, unless the reply asks something', async () => {
  const desk = await openWired();
  const { id, session, conversations } = desk;
  for (const [finalMessage, status] of [
    ['Done.', 'cooling'],
    ['Red or blue?\n[[WAIT_FOR_HUMAN]]', 'wait_user'],
  ] as const) {
    // Set back in each round, so that the status of the round before can't pass for the new one.
    await conversations.setStatus(id, 'active');
    session.tell(finalMessage, 'turnStarted', { turnId: finalMessage, kind: 'goal_continue' });
    // The helper's promise is already resolved after the first round, so each round needs its own,
    // made before 'complete' is told.
    const finished = new Promise((resolve) => desk.events.onTurnFinished(resolve));
    session.tell(finalMessage, 'complete', { finalMessage, stats, outcome: completed });
    await finished;
    assert.equal(await desk.status(), status);
  }
});

test('while the user has a turn only that one streams, and a stopped turn writes nothing more', async () => {
  const desk = await openWired();
  const { id, session, turns } = desk;
  // From here on the conversation has a turn of the user, which hides the agent's own one.
  desk.beginTurn();
  session.tell('own', 'turnStarted', { turnId: 'own', kind: 'goal_continue' });
  session.tell('own', 'token', { text: 'unseen' });
  const state = turns.autonomous.get(id)?.state;
  // Hidden text is still gathered, as the transcript line would need it.
  assert.equal(state?.text, 'unseen');
  assert.deepEqual(desk.pushesOn('conversation:stream-token'), []);
  // After the abort the 'complete' still ends the turn and removes it, but as interrupted and
  // without a line.
  state?.stopping.abort();
  session.tell('own', 'complete', { finalMessage: 'unseen', stats, outcome: completed });
  assert.equal(await desk.finished, true);
  assert.deepEqual(desk.lines(), []);
  assert.equal(turns.autonomous.size, 0);
});
