/*
 * Runs the assembly of a turn's text over a table of turns, each giving the segments before tool
 * calls, the streamed tail and the final message. Every table entry becomes a test of its own that
 * calls assembleTurnText directly. Two more tests stand apart: one drives TurnTextCollector
 * through a retry, the other bounds the time spent on placeholders.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workedTime } from '../../../base/testing/workedTime.ts';
import { assembleTurnText, TurnTextCollector } from './turnText.ts';

interface Case {
  readonly earlier: readonly string[];
  /**
   * The final message as streamed, with its placeholders; their values are learned by holding it
   * against the final one.
   */
  readonly tail?: string;
  readonly final: string;
  readonly text: string;
  /**
   * Counts placeholders left in the kept segments, not in the final message; 0 when omitted.
   */
  readonly unresolved?: number;
}

/**
 * Containment drops a segment of any length, but sharing 70% of the character pairs counts only
 * from 8 characters on, so 第一步 stays. "Calling 555 0100 now" stays too: 5 of its 15 distinct pairs
 * recur, and 10.5 are needed.
 */
const cases: Readonly<Record<string, Case>> = {
  'no tool call: the final message as it is': { earlier: [' \n'], final: ' Done. ', text: ' Done. ' },
  'what the final message repeats is dropped': {
    earlier: ['The report has three parts.', 'Done'],
    final: 'The report has 3 parts, the report has three parts: done!',
    text: 'The report has 3 parts, the report has three parts: done!',
  },
  'what is said twice before stays once': {
    earlier: ['First I read the folder.', 'First, I read the folder'],
    final: 'Nothing found',
    text: 'First I read the folder.\n\nNothing found',
  },
  'a short text that the final message lacks stays': { earlier: ['第一步'], final: '第二步', text: '第一步\n\n第二步' },
  'nothing after the last tool call': { earlier: ['All is in the file.'], final: ' ', text: 'All is in the file.' },
  'a masked name is learned from the final message': {
    earlier: ['I write to [NAME_1] at [PHONE_2].'],
    tail: 'Dear [NAME_1],\nwelcome!',
    final: 'Dear Lin Mei,\nwelcome!',
    text: 'I write to Lin Mei at [PHONE_2].\n\nDear Lin Mei,\nwelcome!',
    unresolved: 1,
  },
  'also when the rest of the message differs': {
    earlier: ['Calling [PHONE_1] now'],
    tail: 'It rang. The number [PHONE_1] is right, says [NAME_1]',
    final: 'The number 555 0100 is right, says Bo',
    text: 'Calling 555 0100 now\n\nThe number 555 0100 is right, says Bo',
  },
  'names that touch are not torn apart': {
    earlier: ['Both [NAME_1] and [NAME_2] agree'],
    tail: 'Hello [NAME_1][NAME_2]!',
    final: 'Hello LinBo!',
    text: 'Both [NAME_1] and [NAME_2] agree\n\nHello LinBo!',
    unresolved: 2,
  },
};

for (const [what, { earlier, tail = '', final, text, unresolved = 0 }] of Object.entries(cases)) {
  test(what, () => {
    const turn = assembleTurnText(earlier, tail, final);
    assert.deepEqual([turn.text, turn.unresolvedPlaceholders], [text, unresolved]);
  });
}

test('a model call that is written again appears once', () => {
  const turn = new TurnTextCollector();
  turn.onToken('Let me look at the');
  // Without this reset the kept segment would begin "Let me look at theLet me look".
  turn.onRetry();
  turn.onToken('Let me look at the sales figures.');
  turn.onToolUse();
  assert.equal(turn.assemble('Sold out').text, 'Let me look at the sales figures.\n\nSold out');
});

test('many placeholders in a text that does not match take no time', () => {
  const far = 'b'.repeat(70);
  const started = workedTime();
  // The earlier segment is needed, since without one the tail is ignored and nothing is searched.
  assembleTurnText(['To [NAME_1]'], 'aa[NAME_1]zz'.repeat(1000), `aa${far}zz${far}`.repeat(1000));
  assert.ok(workedTime() - started < 2000);
});
