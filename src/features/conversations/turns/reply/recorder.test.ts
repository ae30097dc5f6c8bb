/*
 * Feeds recorders by hand, in the order in which a turn would, and checks what they give back:
 * segment numbers, text to take back, and the structure that goes into the transcript. No engine
 * is involved, and a fake clock stands in where times matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MAX_REASONING_CHARS, MAX_SEGMENT_TEXT_CHARS, TurnRecorder } from './recorder.ts';

test('text and tool calls keep their order, under the numbers that the pieces were given', () => {
  const recorder = new TurnRecorder();
  // The second 'a' is a known call, so it gets its old number and opens nothing. 'b' joins the
  // tools segment that 'a' opened, as no text came between them.
  const numbers = [
    recorder.onText('Let me '),
    recorder.onText('look.'),
    recorder.onTool('a'),
    recorder.onTool('b'),
    recorder.onTool('a'),
    recorder.onText('Done.'),
  ];
  assert.deepEqual(numbers, [0, 0, 1, 1, 1, 2]);
  assert.deepEqual(recorder.replyMeta(), {
    segments: [
      { type: 'text', text: 'Let me look.' },
      { type: 'tools', toolUseIds: ['a', 'b'] },
      { type: 'text', text: 'Done.' },
    ],
  });
});

// Segments are kept from two upwards, and only if one of them holds tools.
test('a reply of one kind only needs no segments', () => {
  const text = new TurnRecorder();
  text.onText('Hello');
  const tools = new TurnRecorder();
  tools.onTool('a');
  assert.deepEqual([text.replyMeta(), tools.replyMeta()], [{}, {}]);
});

test('a voided attempt takes back what it said since the last tool call, and nothing else', () => {
  const recorder = new TurnRecorder();
  recorder.onText('Kept.');
  recorder.onTool('a');
  recorder.onText('Void');
  recorder.onOutcome({ completed: true, partial: false });
  assert.equal(recorder.dropAttempt(), 'Void');
  // The first drop has emptied the tail, so a second one must not eat into 'Kept.'.
  assert.equal(recorder.dropAttempt(), '');
  assert.equal(recorder.outcome, undefined);
  assert.deepEqual(recorder.textSegments(), [{ segment: 0, text: 'Kept.' }]);
  assert.equal(recorder.onText('Again'), 2);
});

test('a very long reply loses its segments for good, but no other fact', () => {
  const recorder = new TurnRecorder();
  recorder.onText('a');
  recorder.onTool('a');
  // With the earlier 'a' this makes 200,001 characters, one above the limit. The number freezes at
  // 1, the tools segment.
  const frozen = recorder.onText('x'.repeat(MAX_SEGMENT_TEXT_CHARS));
  assert.deepEqual([recorder.onText('b'), recorder.onTool('b'), recorder.onTool('a')], [frozen, frozen, 1]);
  recorder.onTurnDiff([{ path: 'a.txt', added: 1, removed: 0, change: 'add' }]);
  assert.deepEqual(Object.keys(recorder.replyMeta()), ['turnDiff']);
});

test('long reasoning keeps its beginning and its end, blank reasoning is none', () => {
  const half = MAX_REASONING_CHARS / 2;
  let now = 0;
  const recorder = new TurnRecorder(() => ++now);
  // The head is full after 10,000 characters, so 'b' starts the tail, and the 10,000 'c' then push
  // it out.
  recorder.onReasoning(`${'a'.repeat(half)}b`);
  recorder.onReasoning('c'.repeat(half));
  const { text = '', ...times } = recorder.reasoningRecord() ?? {};
  assert.equal(text, `${'a'.repeat(half)}\n…\n${'c'.repeat(half)}`);
  assert.deepEqual(times, { startedAt: 1, endedAt: 2, truncated: true });

  const blank = new TurnRecorder();
  blank.onReasoning(' \n');
  assert.deepEqual(blank.replyMeta(), {});
});

test("a channel's error notice is no part of the reply", () => {
  const recorder = new TurnRecorder();
  recorder.onText('Kept.');
  recorder.onTool('a');
  recorder.onText('Answer.');
  recorder.onTool('b');
  recorder.onText('Raw error');
  const failure = { kind: 'other', message: 'The model is away.', channelReply: 'error' } as const;
  recorder.onOutcome({ completed: false, partial: false, failure });
  assert.equal(recorder.keptText('Kept.Answer.Raw error'), 'Kept.Answer.');
  const { segments, failure: told } = recorder.replyMeta();
  // Five segments were opened; the last, with the notice, is left out.
  assert.equal(segments?.length, 4);
  assert.deepEqual(told, failure);
});
