/*
 * Plays whole turns against Steering: each test opens a desk of its own, and most begin a turn
 * whose session answers the offers, then let a receipt, a refusal, a stop or the turn's end decide
 * what becomes of the texts. What session.answerSteer returns picks the path: 'delivered' leaves a
 * text waiting for a receipt, while 'failed' and 'unsupported' put it into the queue at once.
 * Sending happens later and only in an idle conversation, so tests take the nextSend promise
 * first, then remove the turn and end it, and await the promise last.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDesk } from '../testing/desk.ts';

/**
 * Leaves out the message, which holds a translated sentence around a clipped text; the pair tells
 * which text was announced as late.
 */
const warnings = (desk: Awaited<ReturnType<typeof openDesk>>) =>
  desk.pushesOn('conversation:warning').map(({ code, text }) => [code, text]);

test('a text that the turn takes stands in the transcript and is not sent again', async () => {
  const desk = await openDesk();
  const { id, steering, turns } = desk;
  const { session, state } = desk.beginTurn();
  assert.deepEqual(await steering.steer(id, ' shorter, please '), { accepted: true });
  assert.deepEqual(await steering.steer(id, 'and in blue'), { accepted: true });
  assert.deepEqual(session.steered, ['shorter, please', 'and in blue']);
  // One receipt for both.
  steering.hearReceipt(id, { kind: 'steer-applied', text: 'shorter, please\nand in blue' });
  turns.remove(id, state);
  steering.endTurn(id, state);
  // The receipt ended both offers as merged, so endTurn found nothing unconfirmed to requeue.
  assert.equal(steering.hasQueuedSteers(id), false);
  assert.deepEqual(desk.lines(), ['user: shorter, please', 'user: and in blue']);
});

test('what the turn does not take goes out as one message in the order of writing, in place of its lines', async () => {
  const desk = await openDesk();
  const { id, steering, turns } = desk;
  const { session, state } = desk.beginTurn();
  await steering.steer(id, 'first');
  // The first text stays an open offer with the lowest seq; the next two fail and are queued at
  // once, ahead of it for now.
  session.answerSteer = () => 'failed';
  await steering.steer(id, 'second');
  await steering.steer(id, 'first');
  const next = desk.nextSend();
  turns.remove(id, state);
  steering.endTurn(id, state);
  await next;
  const [{ text, options } = { text: '', options: {} }] = desk.sent;
  // At the turn's end the first text comes back with seq 1 and is inserted before 2 and 3. The two
  // equal texts both survive, since lines are told apart by id.
  assert.equal(text, 'first\n\nsecond\n\nfirst');
  assert.deepEqual(
    options.replaces,
    desk.transcripts.getTranscript(id).map((line) => line.id),
  );
  // Only a text that the turn had been given and that came back is announced; one whose offer
  // failed is queued without a warning.
  assert.deepEqual(warnings(desk), [['steer_requeued', 'first']]);
});

test('a receipt that comes after the wait for it withdraws the copy that was to be sent', async () => {
  const desk = await openDesk();
  const { id, steering } = desk;
  // This answer queues the text and also remembers it as uncertain, which is what lets a late
  // receipt find the queued copy when no offer is left.
  desk.beginTurn().session.answerSteer = () => 'unsupported';
  await steering.steer(id, 'late');
  assert.equal(steering.hasQueuedSteers(id), true);
  steering.hearReceipt(id, { kind: 'steer-applied', text: 'late' });
  assert.equal(steering.hasQueuedSteers(id), false);
});

for (const [when, answer] of [
  ['while the offer is under way', 'delivered'],
  ['after the offer', undefined],
] as const) {
  test(`a refusal ${when} brings the text back once`, async () => {
    const desk = await openDesk();
    const { id, steering } = desk;
    const { session, state } = desk.beginTurn();
    const refuse = () =>
      steering.hearReceipt(id, { kind: 'steer-not-applied', text: 'too late', code: 'steer_not_applied' });
    // A refusal in here meets an offer that is not yet delivered, so it only notes the fate
    // 'retry'. That fate then outweighs the 'delivered' returned below, and steer queues the text
    // itself.
    session.answerSteer = () => {
      if (answer) refuse();
      return 'delivered';
    };
    await steering.steer(id, 'too late');
    // Now the offer counts as delivered, so the refusal ends it and hearReceipt requeues it;
    // endTurn must not find it a second time.
    if (!answer) refuse();
    const next = desk.nextSend();
    desk.turns.remove(id, state);
    steering.endTurn(id, state);
    await next;
    assert.deepEqual(
      desk.sent.map(({ text }) => text),
      ['too late'],
    );
  });
}

test('a text for which the agent starts a turn of its own is not sent again', async () => {
  const desk = await openDesk();
  const { id, steering } = desk;
  const { session, state } = desk.beginTurn();
  await steering.steer(id, 'one');
  session.answerSteer = () => 'failed';
  await steering.steer(id, 'two\nlines');
  // The joined text is matched line by line: taking out 'one' leaves 'two\nlines', which matches
  // the queued text as a whole. One text comes from the open offers, the other from the queue.
  steering.onKernelRequeuedSteer(id, 'one\ntwo\nlines');
  steering.endTurn(id, state);
  assert.equal(steering.hasQueuedSteers(id), false);
  assert.deepEqual(warnings(desk), [['steer_requeued', 'one']]);
  assert.equal(steering.takeFollowUp(id)?.text, 'one\ntwo\nlines');
  // The first call used up the entry, so the same texts can't be answered twice.
  assert.equal(steering.takeFollowUp(id), undefined);
});

test('a line of an earlier turn stays, whatever its text has in common with what goes out', async () => {
  const desk = await openDesk();
  const { id, steering, transcripts, turns } = desk;
  const { state } = desk.beginTurn();
  await steering.steer(id, 'yes');
  steering.hearReceipt(id, { kind: 'steer-applied', text: 'yes' });
  await steering.steer(id, 'Answer\nyes\nplease');
  await steering.steer(id, 'yes');
  const next = desk.nextSend();
  turns.remove(id, state);
  steering.endTurn(id, state);
  await next;
  // The first line was merged by its receipt. It must stay although a later text equals it and
  // another contains it, which holds because replaced lines are found by id.
  const [, ...unread] = transcripts.getTranscript(id).map((line) => line.id);
  assert.deepEqual(desk.sent[0]?.options.replaces, unread);
});

test('what nobody has read is shown as waiting, and goes nowhere once its line is deleted', async () => {
  const desk = await openDesk();
  const { id, steering, transcripts, turns } = desk;
  const { session, state } = desk.beginTurn();
  await steering.steer(id, 'offered');
  await steering.steer(id, 'read meanwhile');
  session.answerSteer = () => 'failed';
  await steering.steer(id, 'queued');
  await steering.steer(id, 'kept');
  const lines = transcripts.getTranscript(id).map((line) => line.id);
  assert.deepEqual(desk.pushesOn('conversation:waiting').at(-1)?.messageIds, lines);
  session.unread.add('offered');
  const takenBack = await Promise.all(lines.slice(0, 3).map((line) => steering.takeBack(id, line)));
  // The first two were open offers, so the session's answer decides: true when it gave the text
  // back, false when the agent has it. The third was still queued and is removed without asking
  // the session.
  assert.deepEqual(takenBack, [true, false, true]);
  assert.equal(await steering.takeBack(id, 'another'), undefined);
  assert.deepEqual(steering.waitingLines(id), lines.slice(3));
  const next = desk.nextSend();
  turns.remove(id, state);
  steering.endTurn(id, state);
  await next;
  assert.deepEqual(
    desk.sent.map(({ text }) => text),
    ['kept'],
  );
});

test('code to review waits for a turn of its own', async () => {
  const desk = await openDesk();
  const { id, steering, turns } = desk;
  const { session, state } = desk.beginTurn();
  const review = { target: { kind: 'uncommitted' } } as const;
  session.answerSteer = () => 'failed';
  await steering.steer(id, 'one');
  await steering.steer(id, 'Please review', { review });
  await steering.steer(id, 'two');
  assert.deepEqual(session.steered, ['one', 'two']);
  turns.remove(id, state);
  // Each flush sends one message and a review cuts the queue: of one, review, two the first pass
  // takes 'one', the second the review alone, the third 'two'. Hence a new call for each pass.
  for (let message = 0; message < 3; message++) {
    const next = desk.nextSend();
    steering.scheduleSteerFlush(id);
    await next;
  }
  assert.deepEqual(
    desk.sent.map(({ text, options }) => [text, options.review]),
    [
      ['one', undefined],
      ['Please review', review],
      ['two', undefined],
    ],
  );
});

test('after a stop nothing goes out, not even what was being offered', async () => {
  const desk = await openDesk();
  const { id, steering } = desk;
  const { session } = desk.beginTurn();
  // The stop arrives before the offer is answered and marks it as dropped, so 'delivered' no
  // longer counts and steer refuses before it writes a line.
  session.answerSteer = () => {
    steering.drop(id);
    return 'delivered';
  };
  const answer = await steering.steer(id, 'wait');
  assert.equal(answer.accepted, false);
  assert.equal(steering.hasQueuedSteers(id), false);
});

test('refuses what it cannot keep, so that the page does', async () => {
  const desk = await openDesk();
  const { id, steering, turns } = desk;
  turns.claim(id);
  // Nothing takes offers here, so all twenty go into the queue and fill it up to MAX_STEER_QUEUE.
  for (let count = 0; count < 20; count++) assert.ok((await steering.steer(id, `${count}`)).accepted);
  for (const [conversation, text] of [
    [id, 'the 21st'],
    [id, ' '],
    [id, 'x'.repeat(8001)],
    ['gone', 'hello'],
  ] as const) {
    const { accepted, reason } = await steering.steer(conversation, text);
    assert.ok(!accepted && reason, text);
  }
  assert.equal(desk.lines().length, 20);
});

test('however many additions wait for a receipt, none is lost', async () => {
  const desk = await openDesk();
  const { id, steering, turns } = desk;
  const { state } = desk.beginTurn();
  // The first 50 become open offers and the other 10 are queued. At the turn's end the 50 join
  // them, beyond the limit of 20, because only new texts are checked against it.
  for (let count = 0; count < 60; count++) assert.ok((await steering.steer(id, `${count}`)).accepted);
  const next = desk.nextSend();
  turns.remove(id, state);
  steering.endTurn(id, state);
  await next;
  assert.equal(desk.sent[0]?.text.split('\n\n').length, 60);
});

test('in an idle conversation the text is sent at once, with the context and the id that came with it', async () => {
  const desk = await openDesk();
  const next = desk.nextSend();
  await desk.steering.steer(desk.id, 'hello', { meta: { modelContext: 'page 3', requestId: 'r1' } });
  await next;
  // Context and request id are read back from the transcript line when the queue is flushed. The
  // ids form a list because one message may join several lines.
  assert.deepEqual(
    desk.sent.map(({ text, options }) => [text, options.modelContext, options.requestId]),
    [['hello', 'page 3', ['r1']]],
  );
});
