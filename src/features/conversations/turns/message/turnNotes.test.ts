/*
 * Tries out three decisions about what goes along with a message: whether it is mere small talk,
 * what the agent is told about deleted memories, and which earlier messages are repeated because
 * it may not have got them. The functions are called directly, on hand-made lines and a temporary
 * folder, without a running turn.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Utterance } from '../../transcripts/utterance.ts';
import { noReplyLine } from '../reply/cutOffLine.ts';
import { isLightTurnCandidate } from './lightTurn.ts';
import { MemoryDeletions, memoryDeletionNote } from './memoryDeletions.ts';
import { unreadNote } from './unreadAdditions.ts';

// A greeting in front isn't enough: a task, a mention, a file name, a line break or four greetings
// in a row make a message more than small talk.
for (const [message, isLight] of [
  ['你好呀！谢谢', true],
  ['Hi there! How’s it going?', true],
  ['谢谢啦 👍', true],
  ['مرحبًا، كيف حالك؟', true],
  ['你好，帮我写个周报', false],
  ['hello @bot', false],
  ['thanks, see report.pdf', false],
  ['hi hi hi hi', false],
  ['hi! hi! hi! hi!', false],
  ['hello\nhello', false],
] as const) {
  test(`"${message}" is ${isLight ? '' : 'more than '}small talk`, () => {
    assert.equal(isLightTurnCandidate(message), isLight);
  });
}

test('for two weeks an agent is told that memories were deleted', () => {
  const scope = { accountPath: (...names: string[]) => join(folder, ...names) };
  const folder = mkdtempSync(join(tmpdir(), 'memory-'));
  const day = 24 * 3_600_000;
  const deletions = new MemoryDeletions(scope);
  for (let count = 0; count < 51; count++) deletions.recordMemoryDeletion('memory', day);
  deletions.recordMemoryDeletion('memory', 2 * day);
  // A second instance reads what the first one recorded. Of the 52 deletions 50 are left: 49 of
  // day 1 and the one of day 2.
  const known = new MemoryDeletions(scope).readTombstones();
  assert.equal(known.length, 50);
  assert.match(memoryDeletionNote(known, 2 * day), / 50 /);
  // Day 16 is exactly 14 days after day 2, which still counts; a millisecond later nothing is left
  // to tell.
  assert.match(memoryDeletionNote(known, 16 * day), / 1 /);
  assert.equal(memoryDeletionNote(known, 16 * day + 1), '');
});

test('messages that a crash may have kept from the agent go along with the next one', () => {
  const asked = (content: string) => ({ speakerId: 'user', speakerName: '', kind: 'trigger', content }) as const;
  const answered = { ...asked('One.'), speakerId: 'writer', kind: 'node' } as const;
  const crash = noReplyLine('writer', 'crash');
  const noteAfter = (...lines: readonly object[]) => unreadNote(lines as Utterance[]);
  const note = noteAfter(asked('First'), answered, asked('Second'), crash, asked('Third'), crash);
  assert.match(note, /\nSecond\n\nThird\n$/);
  assert.doesNotMatch(note, /First/);
  // The search goes back from the newest turn and ends at the first that is settled, so the
  // answered second turn hides the crash before it. A stop settles a turn as well.
  assert.equal(noteAfter(asked('First'), crash, asked('Second'), answered), '');
  assert.equal(noteAfter(asked('First'), noReplyLine('writer', 'stop')), '');
});
