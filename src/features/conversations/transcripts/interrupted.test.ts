/*
 * Checks the notes that tell an agent about stopped replies and unfinished tool calls, and the
 * test for an interrupted previous turn. Stored utterances and loose chat messages are covered
 * apart, since each has its own function with its own way of finding a call's result.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  annotateUtterancesForPrefill,
  interruptedToolNames,
  normalizeChatMessagesForPrefill,
  previousTurnWasInterrupted,
} from './interrupted.ts';
import type { Utterance } from './utterance.ts';

const said = (speakerId: string, more: Partial<Utterance> = {}): Utterance => ({
  id: 'u1',
  speakerId,
  speakerName: speakerId,
  content: 'Half a reply',
  kind: 'node',
  timestamp: 1,
  ...more,
});

test('calls without a result are interrupted', () => {
  // A missing status counts as unfinished, an 'error' as a result. The empty call has neither
  // status nor name and is reported as 'tool'.
  const calls = [
    { id: 'a', name: 'one' },
    { toolUseId: 'b', toolName: 'two', status: 'pending' },
    { toolName: 'three', status: 'running' },
    { toolName: 'four', status: 'error' },
    {},
  ];
  assert.deepEqual(interruptedToolNames(calls), ['one', 'two', 'three', 'tool']);
});

test('notes stand behind the replies that they are about', () => {
  // A user's line stays as it is even when marked as stopped.
  const user = said('user', { meta: { stopped: true } });
  const whole = said('writer');
  const stopped = said('writer', {
    meta: { stopped: true },
    toolCalls: [{ toolUseId: 'a', toolName: 'terminal', status: 'running' }],
  });
  const [first, second, third] = annotateUtterancesForPrefill([user, whole, stopped]);
  assert.deepEqual([first, second], [user, whole]);
  assert.match(third?.content ?? '', /^Half a reply\n\[interrupted\].*terminal.*\n\[stopped\]/);
});

test('plain messages lose everything but role and content', () => {
  // The 'tool' entry answers call 'a', so the assistant's message gets no note although its call
  // has no status. That entry itself goes, as does 'noise', which has no role.
  const messages = [
    { role: 'user', content: 'Hello', id: 1 },
    { role: 'assistant', content: 'Looking', toolCalls: [{ id: 'a', name: 'read_file' }] },
    { role: 'tool', toolCallId: 'a', content: 'text' },
    { role: 'assistant', content: null, stopped: true },
    'noise',
  ];
  const [hello, looking, stopped, ...others] = normalizeChatMessagesForPrefill(messages);
  assert.deepEqual(
    [hello, looking],
    [
      { role: 'user', content: 'Hello' },
      { role: 'assistant', content: 'Looking' },
    ],
  );
  // The null content becomes empty text, so the note comes first.
  assert.match(String(stopped?.content), /^\[stopped\]/);
  assert.equal(others.length, 0);
});

const cutOff = said('writer', { meta: { turnInterrupted: true } });
// The user's latest lines are skipped, and so is a system line without a mark of its own. The last
// reply before them decides, which is why a whole reply after the cut-off one gives false.
for (const [what, transcript, expected] of [
  ['a stopped reply', [said('writer', { meta: { stopped: true } }), said('user'), said('user')], true],
  ['a note behind a cut-off reply', [cutOff, said('system'), said('user')], true],
  ['a reply after the cut-off one', [cutOff, said('writer'), said('user')], false],
  ['nothing', [said('user')], false],
] as const) {
  test(`${what} ${expected ? 'is' : 'is no'} interrupted turn`, () => {
    assert.equal(previousTurnWasInterrupted(transcript), expected);
  });
}
