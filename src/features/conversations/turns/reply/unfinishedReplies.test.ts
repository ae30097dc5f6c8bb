/*
 * Checks that a reply survives a crash through the copy kept beside its transcript. A turn is
 * followed, its copy is written at once and again by the timer, and then another UnfinishedReplies
 * over the same desk plays the next start. That second instance matters: the first one still holds
 * the path among its followed files and would skip it.
 */
import assert from 'node:assert/strict';
import { existsSync, rmSync } from 'node:fs';
import { mock, test } from 'node:test';
import { settleStaleWaitStatus } from '../resume.ts';
import { openDesk } from '../testing/desk.ts';
import { UnfinishedReplies } from './unfinishedReplies.ts';

const question = { speakerId: 'user', speakerName: 'Ann', content: 'Tell me', kind: 'trigger' } as const;

async function openCrashed() {
  const desk = await openDesk();
  const { id, conversations, steering, transcripts, turns, unfinishedReplies } = desk;
  transcripts.appendUtterance(id, question);
  await conversations.setStatus(id, 'active');
  // Mocked before follow, which would otherwise start a real interval that the tick below can't
  // fire.
  mock.timers.enable({ apis: ['setInterval'] });
  const turn = desk.beginTurn();
  unfinishedReplies.follow(id, turn);
  turn.state.text = 'Once upon a';
  await steering.steer(id, 'a short one');
  mock.timers.tick(1000);
  mock.timers.reset();
  // Dropping the running turns without calling the function that follow gave leaves the copy on
  // disk, as a killed process would.
  return { ...desk, turn, crash: () => turns.user.clear() };
}

test('what a crash cuts off stands in the conversation after the next start, once', async () => {
  const desk = await openCrashed();
  // A turn that runs is nobody's to finish.
  await desk.unfinishedReplies.recoverAll();
  // The question and the addition; the reply is still being followed, so recoverAll leaves its
  // copy alone.
  assert.equal(desk.lines().length, 2);

  desk.crash();
  const unfinishedReplies = new UnfinishedReplies(desk);
  // The first start appends the reply and removes the copy, so the second finds nothing to add.
  for (const start of ['first', 'second']) {
    await settleStaleWaitStatus({ ...desk, unfinishedReplies });
    assert.deepEqual(desk.lines(), ['user: Tell me', 'user: a short one', 'writer: Once upon a'], start);
  }
  const [, addition, reply] = desk.transcripts.getTranscript(desk.id);
  // The addition was still waiting when the copy was made, so the reply names it as unread.
  assert.deepEqual([reply?.meta?.stopReason, reply?.meta?.unreadAdditions], ['crash', [addition?.id]]);
  assert.equal(await desk.status(), 'cooling');
});

test('a turn that is killed as it begins still tells why there is no reply', async () => {
  const desk = await openDesk();
  desk.transcripts.appendUtterance(desk.id, question);
  // No tick is needed: follow saves once before its timer starts.
  desk.unfinishedReplies.follow(desk.id, desk.beginTurn());
  await new UnfinishedReplies(desk).recover(desk.id);
  assert.deepEqual([desk.lines().length, desk.transcripts.getTranscript(desk.id)[1]?.meta?.stopReason], [2, 'crash']);
});

test('a reply that stands in its transcript is not told again', async () => {
  const desk = await openCrashed();
  const { state } = desk.turn;
  // Bears the id of the copied line, which is how recover sees that the reply stands already and
  // drops the copy.
  desk.transcripts.appendUtterance(desk.id, { ...question, id: state.lineId, speakerId: 'writer', kind: 'node' });
  await new UnfinishedReplies(desk).recover(desk.id);
  assert.equal(desk.lines().length, 3);
});

test('a turn that was stopped makes no copy any more: its chat may be deleted by then', async () => {
  const desk = await openDesk();
  mock.timers.enable({ apis: ['setInterval'] });
  const turn = desk.beginTurn();
  desk.unfinishedReplies.follow(desk.id, turn);
  turn.state.text = 'A secret';
  turn.state.stopping.abort();
  const copy = `${desk.transcripts.transcriptFilePath(desk.id)}.reply`;
  // Without force this throws if there is no file, so it also proves that a first copy was made.
  rmSync(copy);
  // The text has changed since that copy, so this tick would write it anew if the stopped turn
  // didn't hold save back.
  mock.timers.tick(1000);
  mock.timers.reset();
  assert.equal(existsSync(copy), false);
});
